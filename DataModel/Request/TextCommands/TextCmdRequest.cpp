/*
 * Sets a countdown in Request that makes a later request fail, with a bad status or an exception,
 * and tells the user where that will be. The place is worked out here from the same count, so the
 * message holds only while Request makes six checks per request in this order.
 */
#include "DataModel/Request/TextCommands/TextCmdRequest.h"

#include "DataModel/Request/Request.h"
#include "Platform/Base/Text.h"

namespace Qv {
TextCommandSubjectAreaRequest::TextCommandSubjectAreaRequest()
    : TextCommandSubjectArea(L"Request", L"Text commands for request", true) {}

TextCmdRequestError::TextCmdRequestError()
    : TextCommand(L"Request", L"Error",
                  L"[/Exception] <countdown> Either returns an error or throws an exception after <countdown> cycles "
                  L"through requests. Each request execution has 6 cycles - start + end of preExecute, Execute and "
                  L"postExecute so 10 gives an error at the end of Execute of the 2nd request to run") {}

TextCommandResult TextCmdRequestError::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0)
    return {1, L"You need to specify a count - e.g. 3 will fail at the start of Execute of the 1st request"};
  const int count = parameters.parameterAsInt(0);
  if (count <= 0)
    return {1,
            L"The countdown parameter needs to be > 0; e.g. 1 will fail at the start of preExecute in the next "
            L"executed request."};
  const bool throws = parameters.hasFlag(L"Exception");
  if (throws)
    Request::countdownToException(count);
  else
    Request::countdownToBadStatus(count);

  constexpr int checksPerRequest = 6;
  constexpr const wchar_t* steps[] = {L"preExecute", L"Execute", L"postExecute"};
  // Subtracting one makes the checks start at zero, so even ones are starts and odd ones are ends.
  // For 10, 9 % 6 is 3, which is odd and gives the end of steps[1], Execute, and 9 / 6 + 1 gives
  // request 2.
  const int check = (count - 1) % checksPerRequest;
  const std::wstring place = std::wstring(check % 2 ? L"the end of " : L"the start of ") + steps[check / 2];
  return {0, formatText(L"%1% at %2% in request %3% to run",
                        throws ? L"An exception will be thrown" : L"A bad Status will be returned ", place,
                        (count - 1) / checksPerRequest + 1)};
}
}
