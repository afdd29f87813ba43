/*
 * Answers questions about open documents, their versions and their read-only reasons, moves a
 * document to its x-ref copy, and writes log lines and analytics events. Two pairs of functions
 * depend on each other. setOpenDocumentTime leaves a time that logTotalTimeInOpenWithGraphics uses
 * up, and forwardCompatibilityMessage composes the text that isDocumentCompatibilityError takes
 * apart.
 */
#include "DataModel/Utility/DataModelUtil.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/RelationshipGraphLogger.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/GraphServices.h"
#include "Platform/Streams/Json.h"

#include <boost/lexical_cast.hpp>

namespace Qv::Utility {
namespace {
// The time of an open that has not been logged yet; 0 means that there is none. It has no lock, so
// both functions that use it must run on one thread.
constinit double openDocumentSeconds = 0;
}

std::wstring ChangeTypeToString(EChangeType type) {
  switch (type) {
    case EChangeType::eDirty: return L"Dirty";
    case EChangeType::eSmudge: return L"Smudge";
    default: return L"Clean";
  }
}

std::wstring semiColon() { return L";"; }

std::vector<ROType> filteredReadOnlyReasons(const std::map<ROType, bool>& reasons) {
  std::vector<ROType> holding;
  // A std::map is walked by ascending key, which gives the result its order.
  for (const auto& [reason, holds] : reasons)
    if (holds) holding.push_back(reason);
  return holding;
}

std::vector<std::wstring> toStringReadOnlyReasons(const std::vector<ROType>& reasons) {
  // The number of a reason is its index here, so the rows must keep the order of ROType. A reason
  // numbered 4 or more is skipped, and the result is then shorter than the input.
  static constexpr std::pair<const char*, const char*> keysAndTexts[] = {
      {"ro_onDisk", "ReadOnlyOnDisk"},
      {"ro_onCloud", "ReadOnlyDueToFolderPermission"},
      {"ro_sampleFile", "SampleFile"},
      {"ro_DRS", "ReservationDisabledByUser"}};
  std::vector<std::wstring> texts;
  for (const ROType reason : reasons)
    if (const auto index = static_cast<std::size_t>(reason); index < std::size(keysAndTexts))
      texts.push_back(
          StringTable::getLocalizedString("QvDataModel", keysAndTexts[index].first, keysAndTexts[index].second));
  return texts;
}

eComposition getCompositionFromStr(const std::wstring& name) {
  for (const eComposition composition : {eComposition::eAsSaved, eComposition::eWorking, eComposition::eLatest})
    if (name == GDXUtility::getCompositionStr(composition)) return composition;
  return getDefaultComposition();
}

eComposition getDefaultComposition() { return openAsLatestEnabled() ? eComposition::eWorking : eComposition::eAsSaved; }

namespace {
// Gives 0 for a URL without a version. hasNewerVersion then counts any known version from 1 up as
// newer.
std::uint32_t versionInUrl(const Document* document) {
  try {
    return LinkUtility::versionNumFromVersionURI(ToHString(document->url()));
  } catch (const std::invalid_argument&) {
    return 0;  // the URL names no version
  }
}
}

bool hasNewerVersion(const Document* document) {
  try {
    std::uint32_t latest = 0;
    // The service must fill in latest before the comparison, which the order of the && ensures.
    // With version 3 in the URL and 5 known, the result is true; with 5 and 5 it is false. A
    // lineage that the service doesn't know gives false, as does an exception.
    return VersionPluginsService::get()->getLatestKnownCloudNum(ToHString(document->lineageId()), latest) &&
           versionInUrl(document) < latest;
  } catch (...) {
    return false;
  }
}

bool hasOldVersionUris(Document* document) {
  const JSONNode& properties = document->getPropertiesData();
  return properties.exists("OldVersionUri") || properties.exists("OldVersionUris");
}

// Documents that are still being opened are included, whether they are found by lineage or by URL.
std::vector<Document*> getListOfDocsOpenedAsTopLevel(const std::string& id) {
  const std::wstring text = ToIString(id);
  if (!isValidUUID(text))
    return DocumentMgr::get()->documentsByUrl(text, /*includeOpening*/ true, /*skipOpenedForReference*/ true);
  std::vector<Document*> documents;
  DocumentMgr::get()->documentsByLineage(text, &documents, /*includeOpening*/ true, /*skipOpenedForReference*/ true);
  return documents;
}

Document* getDocumentOpenAtGivenTimeAsTopLevel(const std::wstring& version, const std::wstring& time) {
  const Document* const document = DocumentMgr::get()->documentByVersionAndTime(version, time);
  return document && !document->openedForReference() ? const_cast<Document*>(document) : nullptr;
}

Document* getLastDocument() {
  const unsigned count = DocumentMgr::get()->documents();
  // The count is unsigned, so without the test for 0 the index would wrap round to a huge number.
  return count == 0 ? nullptr : DocumentMgr::get()->document(count - 1);
}

bool getDesignName(const std::string& urn, std::wstring& name) {
  return VersionPluginsService::get()->getDesignName(urn, name);
}

// All checks and the copying of the file come before the first change to the document, so an early
// return leaves it untouched.
void convertToXRefDocument(Document* document) {
  // The null test must stand first, as the other conditions use the pointer. When Occupation
  // doesn't permit the relink, the function returns without raising an alert here.
  if (!QV_CHECK(document && document->isOnDisk() && !document->isDirty(/*askAdapters*/ false),
                "Null document pointer or document is not saved") ||
      !Occupation::permits(Occupation::eRelink, document))
    return;
  const std::wstring original = document->absolutePath();
  // If a document has the copy's path already, that may be this very document.
  const bool isPathFree =
      !DocumentMgr::get()->impl()->document(LinkUtility::expectedFileForReference(original), /*asSpelled*/ true);
  std::wstring copy;
  if (!QV_CHECK(
          isPathFree && LinkUtility::redirectFileForReference(original, copy, LinkUtility::contextFolderNameDefault),
          formatText(L"Failed to copy design file to XRef folder: %1%", original)))
    return;
  DocumentImpl* const impl = document->impl();
  impl->contextDocumentForRWOpen(nullptr);
  impl->contextFolderName({});
  // The document was unmodified and the copy has the same content, so the change of path must not
  // mark it as dirty.
  impl->updatePaths(original, copy, /*dirtying*/ false);
  impl->clearNeedsAutoSave();
}

void outputMessage(std::wstring title, std::wstring text) {
  // A title "Graph" and a text "done" give "Graph: done". Without a title the text stands alone,
  // with no colon.
  AppLogMgr::appLog(AppLogMgr::eTrace, title.empty() ? text : title + L": " + text);
}

void dumpListOfComputedDocuments(const std::vector<Asset*>& assets, bool derivesOrContexts) {
  // Returns before the line is built, so the names are not gathered when logging is off.
  if (assets.empty() || !RelationshipGraphLogger::isLoggingEnabled()) return;
  std::wstring line = derivesOrContexts ? L"\nBottom-up Computed Documents for Derives/EIP Contexts: "
                                        : L"\nBottom-up Computed Documents for XRefs: ";
  for (std::size_t i = 0; i < assets.size(); ++i)
    line += (i == 0 ? L"[" : L",  ") + assets[i]->document()->displayName();
  RelationshipGraphLogger::log(line + L"]");
}

void setOpenDocumentTime(double seconds) { openDocumentSeconds = seconds; }

void logTotalTimeInOpenWithGraphics(std::wstring framesPerSecond) {
  // Takes the time and resets it in one step, so later renderings log nothing until another open
  // sets it. The time is used up even if the frame rate below can't be parsed.
  const double opening = std::exchange(openDocumentSeconds, 0);
  if (opening == 0) return;
  double rate = 0;
  if (!boost::conversion::try_lexical_convert(ToHString(framesPerSecond), rate)) {
    AppLogMgr::appLog(AppLogMgr::eTrace, "Bad Lexical cast of Graphics Time");
    return;
  }
  // The time of one frame is the inverse of the rate: 50 frames per second give 0.02 s, and an
  // open of 2.5 s is logged as 2.52 s in total. A rate of 0 or less counts as no rendering time,
  // which avoids a division by zero.
  const double rendering = rate > 0 ? 1 / rate : 0;
  AppLogMgr::appLog(AppLogMgr::eTrace, formatText("Graphics Rendering time in opening the document : %1%",
                                                  boost::lexical_cast<std::string>(rendering)));
  AppLogMgr::appLog(AppLogMgr::eTrace, formatText("Total time in opening the document for user interaction : %1%",
                                                  boost::lexical_cast<std::string>(opening + rendering)));
}

void trackErrorCodes(const std::wstring& event, const std::wstring& property, const std::wstring& value,
                     const std::string& errorCode) {
  Analytics::Report report(event);
  report.add(property, value.empty() ? ToIString(errorCode) : value);
  Analytics::trackEvent(report);
}

std::string forwardCompatibilityMessage(std::uint64_t softwareVersion) {
  return forwardCompatibilityPrefix + SoftwareVersion::versionString(softwareVersion);
}

bool isDocumentCompatibilityError(const Status& status, std::string& version) {
  const auto [found, error] = status.matchingError(forwardCompatibilityPrefix);
  // The prefix ends with its only colon, so the version is all that follows the first colon:
  // "Forward compatibility is not supported:2.1" gives "2.1". The prefix must therefore get no
  // other colon. When no error matches, version keeps what the caller had in it.
  if (found) version = error.code().substr(error.code().find(':') + 1);
  return found;
}
}
