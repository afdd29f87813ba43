/*
 * Lets a user print or empty the compute cache database through text commands. Both commands first
 * ask whether the cache is enabled and then work on the one ComputeCacheDBHandler, so they hold no
 * state themselves. The third command takes no part in this and answers with a fixed text.
 */
#include "DataModel/RelationshipGraph/TextCommands/TextCmdComputeCacheMgr.h"

#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "Platform/Events/FeatureFlags.h"

namespace Qv {
namespace {
constexpr const wchar_t* cacheIsDisabled = L"BUCompute Cache is disabled";
}

TextCmdComputeCacheMgrdump::TextCmdComputeCacheMgrdump()
    : TextCommand(L"ComputeCacheMgr", L"dump",
                  L"Dumps about the database that holds BUCompute Cache related file infos") {}

TextCommandResult TextCmdComputeCacheMgrdump::onExecute(const TextCommandParameters&) {
  // The test comes before get(), so a disabled cache leaves the handler untouched. The code is 0
  // here too, so only the text tells a caller that nothing was dumped.
  if (!Utility::isComputeCacheEnabled()) return {0, cacheIsDisabled};
  return {0, ComputeCacheDBHandler::get()->toString()};
}

TextCmdComputeCacheMgrreset::TextCmdComputeCacheMgrreset()
    : TextCommand(L"ComputeCacheMgr", L"reset", L"Resets BUCompute Cache database") {}

TextCommandResult TextCmdComputeCacheMgrreset::onExecute(const TextCommandParameters&) {
  if (!Utility::isComputeCacheEnabled()) return {0, cacheIsDisabled};
  ComputeCacheDBHandler::get()->reset();
  return {0, L"Cache reset finished."};
}

TextCmdComputeCacheMgrsaveInBackground::TextCmdComputeCacheMgrsaveInBackground()
    : TextCommand(L"ComputeCacheMgr", L"saveInBackground",
                  L"[/on] [/off] Makes BUCompute Cache save in background thread") {}

TextCommandResult TextCmdComputeCacheMgrsaveInBackground::onExecute(const TextCommandParameters&) {
  return {0, L"This text command is inactive right now, Compute Cache save is in UI thread by default"};
}
}
