#pragma once
// Functions over documents and assets.
#include "DataModel/Document/ROType.h"
#include "DataModel/Request/ChangeType.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "DataModel/Utility/DocumentSavability.h"
#include "DataModel/Utility/EntityAcrossVersions.h"
#include "DataModel/Utility/FileUtilities.h"
#include "DataModel/Utility/ObjectPathText.h"
#include "DataModel/Utility/ValidateDereference.h"
#include "Platform/Graph/Graph.h"

#include <map>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
class Status;
}

namespace Qv::Utility {
std::wstring ChangeTypeToString(EChangeType);
std::wstring semiColon();
// The first returns the reasons that are true, in ascending order. The second returns the localised text of each reason
// that has one.
std::vector<ROType> filteredReadOnlyReasons(const std::map<ROType, bool>& reasons);
std::vector<std::wstring> toStringReadOnlyReasons(const std::vector<ROType>& reasons);

// The composition of new documents, and of graphs for which none is named.
eComposition getDefaultComposition();
// The composition of exactly that name; any other text gives the default.
eComposition getCompositionFromStr(const std::wstring& name);

// Whether the cloud is known to have a later version than that in the document's URL.
bool hasNewerVersion(const Document*);
// Whether the document had other versions before it was copied into an archive, according to its properties.
bool hasOldVersionUris(Document*);
// These two skip documents that are open for reference. The id is a lineage's uuid, or else a URL.
std::vector<Document*> getListOfDocsOpenedAsTopLevel(const std::string& id);
Document* getDocumentOpenAtGivenTimeAsTopLevel(const std::wstring& version, const std::wstring& time);
// The document that was registered last, perhaps only because another one references it; null when none is open. For
// the one that the user works with, ask getLatestDocument() of TextCommandUtility.h.
Document* getLastDocument();
bool getDesignName(const std::string& urn, std::wstring& name);  // false when the version service doesn't know it

// Copies the file of a saved document into the x-ref folder and moves the document to that copy, as if it had been
// opened for reference. In three cases the document stays as it is, and an alert is raised: when it has unsaved
// changes, since no save would write them any more; when the copy can't be made; and when a document has the path of
// the copy already.
void convertToXRefDocument(Document*);

// Writes a line of the relationship-graph log, or a failure of the compute cache, to the application log as a trace.
void outputMessage(std::wstring title, std::wstring text);
// Writes the names of the assets' documents to the relationship-graph log, if that is on.
void dumpListOfComputedDocuments(const std::vector<Asset*>&, bool derivesOrContexts);

// The application calls the first with the time that an open took, and the second after the first rendering with the
// frame rate. The second logs the time of the open and of one frame together, once for each open. UI thread only.
void setOpenDocumentTime(double seconds);
void logTotalTimeInOpenWithGraphics(std::wstring framesPerSecond);
// Sends an analytics event with one property: the value, or the error code when the value is empty.
void trackErrorCodes(const std::wstring& event, const std::wstring& property, const std::wstring& value,
                     const std::string& errorCode);

// The error that refuses data of a newer build has this prefix and that build's version as its code.
inline constexpr char forwardCompatibilityPrefix[] = "Forward compatibility is not supported:";
std::string forwardCompatibilityMessage(std::uint64_t softwareVersion);
// Whether data could not be read because a newer build wrote it, and the version of that build.
bool isDocumentCompatibilityError(const Status&, std::string& version);
}
