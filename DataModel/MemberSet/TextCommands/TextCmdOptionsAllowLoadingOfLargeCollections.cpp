/*
 * Sets or reports the process-wide switch that lets designs with very large collections load.
 * Without an argument the command leaves the switch alone and just reports it.
 */
#include "DataModel/MemberSet/TextCommands/TextCmdOptionsAllowLoadingOfLargeCollections.h"

#include "DataModel/MemberSet/CollectionMetaTypes.h"

namespace Qv {
TextCmdOptionsAllowLoadingOfLargeCollections::TextCmdOptionsAllowLoadingOfLargeCollections()
    : TextCommand(L"Options", L"AllowLoadingOfLargeCollections",
                  L" [/true] [/false] Allow loading a file even it exceeds expected collection size i.e. 33 Millions ",
                  "", true, true) {}

TextCommandResult TextCmdOptionsAllowLoadingOfLargeCollections::onExecute(const TextCommandParameters& parameters) {
  const bool hasParameter = parameters.parameters() == 1;
  // True wins if both flags are given. A single argument other than true, such as 1, switches the
  // option off.
  const bool allow = parameters.hasFlag(L"true") || (hasParameter && parameters[0] == L"true");
  if (allow || hasParameter || parameters.hasFlag(L"false"))
    CollectionMetaTypeBase::allowLoadingOfLargeCollections(allow);
  const bool allowed = CollectionMetaTypeBase::allowLoadingOfLargeCollections();
  return {0, std::wstring(L"Allow loading of designs, which has collection size beyond 33M ") +
                 (allowed ? L"Enabled" : L"Disabled")};
}
}
