/*
 * Resets the metrics kept for references or returns them as text. Both commands work on the static
 * state of RefMetrics, so a reset affects what later dumps show.
 */
#include "DataModel/MemberSet/TextCommands/TextCmdRefs.h"

#include "DataModel/MemberSet/RefMetaTypes.h"

namespace Qv {
TextCmdRefsResetMetrics::TextCmdRefsResetMetrics()
    : TextCommand(L"Refs", L"ResetMetrics", L"Reset the internal metrics", "", true, true) {}

TextCommandResult TextCmdRefsResetMetrics::onExecute(const TextCommandParameters&) {
  RefMetrics::reset();
  return {0, L""};
}

TextCmdRefsDumpMetrics::TextCmdRefsDumpMetrics()
    : TextCommand(L"Refs", L"DumpMetrics", L"Dump the current state of the internal metrics", "", true, true) {}

TextCommandResult TextCmdRefsDumpMetrics::onExecute(const TextCommandParameters&) { return {0, RefMetrics::text()}; }
}
