/*
 * Two process-wide atomic flags decide whether log() hands a line to Utility::outputMessage, and a
 * suppressed line costs no formatting because the flags are tested first.
 */
#include "DataModel/RelationshipGraph/RelationshipGraphLogger.h"

#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/Text.h"

namespace Qv {
constinit std::atomic<bool> RelationshipGraphLogger::m_bEnableLogging = false;
constinit std::atomic<bool> RelationshipGraphLogger::m_bEnableVerboseLog = false;

void RelationshipGraphLogger::enableLogging(bool verbose) {
  m_bEnableLogging = true;
  m_bEnableVerboseLog = verbose;
}

void RelationshipGraphLogger::disableLogging() {
  m_bEnableLogging = false;
  m_bEnableVerboseLog = false;
}

void RelationshipGraphLogger::log(const std::wstring& text) { log(text, std::nullopt, /*verbose*/ false); }

void RelationshipGraphLogger::log(const std::wstring& text, std::optional<Utility::timer> timer, bool verbose) {
  // A verbose line needs both flags, an ordinary one just the first.
  if (!m_bEnableLogging || (verbose && !m_bEnableVerboseLog)) return;
  Utility::outputMessage(/*title*/ {}, timer ? formatText(L"%1% : %2%", text, timer->elapsed()) : text);
}
}
