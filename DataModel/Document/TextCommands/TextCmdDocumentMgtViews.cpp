// The commands that describe open documents as text.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Document/Impl/Package/ManifestLoaders.h"
#include "DataModel/Document/TextCommands/TextCmdDocumentMgt.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/Visitor/DataTraversalVisitor.h"
#include "DataModel/Visitor/SegmentMemoryVisitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
// Line break for the texts built below.
const std::wstring end = L"\r\n";

// The listing commands, the transactor entity dump and the memory dump all take their documents
// from here, including those opened for reference. Callers that want only top-level documents must
// filter the list themselves.
std::vector<Document*> openDocuments() { return DocumentMgr::get()->impl()->documents(); }

// Calls the action once per segment, in index order. The action runs inside the loop, so a return
// in it skips only the current segment, not the rest.
template <class Do>
void forEachSegment(const Asset* asset, Do action) {
  for (unsigned i = 0; i < asset->segments(); ++i) action(asset->segment(i));
}

// Goes through assets(), while the counts and asset lines below go through allAssets(). The two
// ranges are separate calls on the document, so don't swap one for the other: the checksums,
// memory and traversal commands would then cover a different set of assets than they do now.
template <class Do>
void forEachVisibleSegment(const Document* document, Do action) {
  for (unsigned i = 0; i < document->assets(); ++i) forEachSegment(document->asset(i), action);
}

// The verbose form is the document's own description and replaces the short one entirely, so the
// (XREF) mark is added here only to the short form.
std::wstring title(const Document* document, bool verbose) {
  if (verbose) return document->toString(/*trimmed*/ true);
  return L"Document display name: " + document->displayName() + (document->openedForReference() ? L" (XREF)" : L"");
}

// Returns a text with the numbers of all segments and of the loaded ones. `segmentsLine` is its format.
std::wstring segmentCounts(const std::vector<Document*>& documents, const std::wstring& segmentsLine) {
  // Both counters are filled in one pass. With three segments of which two are loaded, the format
  // "Total Segments: %1% (Loaded: %2%)" gives "Total Segments: 3 (Loaded: 2)".
  unsigned segments = 0, loaded = 0;
  for (const Document* const document : documents)
    for (unsigned i = 0; i < document->allAssets(); ++i)
      forEachSegment(document->allAsset(i), [&](const Segment* segment) {
        ++segments;
        // The bool adds 1 for a loaded segment and 0 otherwise.
        loaded += segment->isBulkLoaded();
      });
  return formatText(segmentsLine, segments, loaded) + end;
}

// Works like segmentCounts, but takes the blobs from each asset's own blob lists instead of going
// through its segments. The format again gets the total first and the loaded number second.
std::wstring blobCounts(const std::vector<Document*>& documents, const std::wstring& blobsLine) {
  unsigned blobs = 0, loaded = 0;
  for (const Document* const document : documents)
    for (unsigned i = 0; i < document->allAssets(); ++i)
      for (const Blob* const blob : document->allAsset(i)->impl()->ownBlobLists().blobs()) {
        ++blobs;
        loaded += blob->loaded();
      }
  return formatText(blobsLine, blobs, loaded) + end;
}

// Writes one line per asset, indented by two spaces, and on request one line per segment below it,
// indented by four. The ids belong to the segment lines, so withIds has no effect unless
// withSegments is set too.
std::wstring assetLines(const Document* document, bool withSegments, bool withIds) {
  std::wstring text;
  for (unsigned i = 0; i < document->allAssets(); ++i) {
    Asset* const asset = document->allAsset(i);
    text += L"  " + asset->toString() + end;
    if (!withSegments) continue;
    forEachSegment(asset, [&](const Segment* segment) {
      text += L"    " + segment->toString() + (withIds ? formatText(L" id: %1%", segment->id()) : L"") + end;
    });
  }
  return text;
}
}

TextCmdDocumentMgtList::TextCmdDocumentMgtList()
    : TextCommand(L"DocumentMgt", L"List", L"[/v] [/Assets] [/Segments] [/Guids] Lists all the open documents") {}

TextCommandResult TextCmdDocumentMgtList::onExecute(const TextCommandParameters& parameters) {
  // /Guids acts in two places: it adds the identifier to each document line, and the id to each
  // segment line if /Segments is given as well.
  const bool withSegments = parameters.hasFlag(L"Segments"), withIds = parameters.hasFlag(L"Guids");
  const std::vector<Document*> documents = openDocuments();
  std::wstring text;
  // The summary over all documents comes first. The same two count functions are used again
  // further down with a list of just one document, so the totals and the numbers per document
  // follow the same counting rules.
  if (withSegments)
    text = L"==== Segments/Blobs Summary ====" + end + segmentCounts(documents, L"Total Segments: %1% (Loaded: %2%)") +
           blobCounts(documents, L"Total Blobs: %1% (Loaded: %2%)") + end;
  text += L"Number of documents open in memory: " + std::to_wstring(documents.size()) + end;
  for (Document* const document : documents) {
    text += title(document, parameters.hasFlag(L"v"));
    if (withIds) text += formatText(L" guid: %1%", fromUuid(document->identifier()));
    text += end;
    if (withSegments)
      text += L"  [Segments/Blobs in this document]" + end +
              segmentCounts({document}, L"    Segments: %1% (Loaded: %2%)") +
              blobCounts({document}, L"    Blobs: %1% (Loaded: %2%)");
    // /Segments implies the asset lines, since the segments are listed beneath their assets.
    // /Assets alone lists the assets without segments.
    if (withSegments || parameters.hasFlag(L"Assets")) text += assetLines(document, withSegments, withIds);
    text += end;
  }
  return {0, text};
}

TextCmdDocumentMgtListLeakedDocs::TextCmdDocumentMgtListLeakedDocs()
    : TextCommand(L"DocumentMgt", L"ListLeakedDocs", L"[/v] Lists all the leaked documents") {}

TextCommandResult TextCmdDocumentMgtListLeakedDocs::onExecute(const TextCommandParameters& parameters) {
  const std::vector<Document*> documents = DocumentMgr::get()->getLeakedDocsInMemory();
  std::wstring text = L"Number of leaked documents in memory: " + std::to_wstring(documents.size()) + end;
  // Only /v is read here, and it selects the long or the short title just as in the List command.
  for (const Document* const document : documents) text += title(document, parameters.hasFlag(L"v")) + end;
  return {0, text};
}

TextCmdDocumentMgtDumpDocHierarchy::TextCmdDocumentMgtDumpDocHierarchy()
    : TextCommand(L"DocumentMgt", L"DumpDocHierarchy", L"Dumps the document hierarchy that is cached in memory") {}

TextCommandResult TextCmdDocumentMgtDumpDocHierarchy::onExecute(const TextCommandParameters&) {
  const std::vector<Document*> documents = openDocuments();
  std::wstring text = L"Number of documents open in memory: " + std::to_wstring(documents.size());
  for (const Document* const document : documents) {
    // The line break goes before each entry, since the count line above has none at its end.
    text += end;
    // A document opened for reference is not a top document, so it gets no entry of its own. It
    // can still appear below a document that refers to it.
    if (document->openedForReference()) continue;
    text += formatText(L"Top document: %1%", document->displayName());
    for (const Document* const refd : AssetDependencyMgr::get().refdDocumentsAll(document))
      text += end + formatText(L"\tRefd document: %1%", refd->displayName());
  }
  return {0, text};
}

TextCmdDocumentMgtDumpDocTxnEntity::TextCmdDocumentMgtDumpDocTxnEntity()
    : TextCommand(L"DocumentMgt", L"DumpDocTxnEntity", L"Dump data from DocTransactorEntity for top-level docs") {}

TextCommandResult TextCmdDocumentMgtDumpDocTxnEntity::onExecute(const TextCommandParameters&) {
  std::wstring text;
  for (const Document* const document : openDocuments()) {
    // A document passes if it is opened for edit or its file is read-only. One that is neither is
    // left out.
    if (!document->openedForEdit() && !document->isReadOnlyOnDisk()) continue;
    // Of those that passed, documents opened as references or on behalf of a context document are
    // not top-level and are left out too.
    if (document->openedForReference() || document->contextDocumentForRWOpen()) continue;
    text += std::wstring(21, L'-') + end + L"Top level document: " + document->displayName() + end;
    // The entity can be null, so it is tested before its text is requested.
    const auto& entity = document->impl()->docTransactorEntity();
    text += entity ? entity->toString() + end : L"No Doc Transactor Entity";
  }
  return {0, text};
}

TextCmdDocumentMgtCalculateSegmentChecksums::TextCmdDocumentMgtCalculateSegmentChecksums()
    : TextCommand(L"DocumentMgt", L"CalculateSegmentChecksums",
                  L"[/DumpData] [/DataOnly] [/EntityCount] [/SingleRef] [/MultipleRef]Calculate checksums of all "
                  L"segments in the latest document") {}

// Builds a bit mask from the flags and takes a snapshot with it for each segment that isn't
// transient. The line for a segment holds its user name and checksum, followed by the snapshot's
// text if /DumpData is given.
TextCommandResult TextCmdDocumentMgtCalculateSegmentChecksums::onExecute(const TextCommandParameters& parameters) {
  const Document* const document = Utility::getLatestDocument();
  if (!document) return {1, L"No document exists!"};
  std::uint32_t types = 0;
  const std::pair<const wchar_t*, std::uint32_t> flags[] = {{L"DataOnly", SegmentSnapshot::eTraversal},
                                                            {L"EntityCount", SegmentSnapshot::eEntityCount},
                                                            {L"SingleRef", SegmentSnapshot::eSingleRefEntityCount},
                                                            {L"MultipleRef", SegmentSnapshot::eMultipleRefEntityCount}};
  // The flags add up: /DataOnly with /SingleRef gives eTraversal | eSingleRefEntityCount.
  // /DumpData is not in the table, since it changes the output and not what the checksum covers.
  for (const auto& [flag, type] : flags)
    if (parameters.hasFlag(flag)) types |= type;
  std::wstring text;
  Status status;
  forEachVisibleSegment(document, [&](Segment* segment) {
    // This leaves only the lambda, so the loop goes on with the next segment.
    if (segment->isTransient()) return;
    // A mask of zero means that no type was asked for, and then the snapshot covers everything.
    const SegmentSnapshot snapshot(segment, types ? types : SegmentSnapshot::eAll);
    text += ToIString(segment->userName()) + L": " + std::to_wstring(snapshot.checksum()) + end;
    if (parameters.hasFlag(L"DumpData")) text += snapshot.snapshot() + end;
    // A problem in one segment doesn't stop the loop. The states are collected, so the result has
    // the lines of all segments, then the messages, and the exit code of the collected status.
    status += snapshot.status();
  });
  return {status.exitCode(), text + status.toString()};
}

TextCmdDocumentMgtDumpSegmentMemory::TextCmdDocumentMgtDumpSegmentMemory()
    : TextCommand(L"DocumentMgt", L"DumpSegmentMemory",
                  L"Dump memory statistics of all segments in the latest document") {}

// Goes through every open document, not just one, which is why each row needs the document name
// that the heading announces as its first column.
TextCommandResult TextCmdDocumentMgtDumpSegmentMemory::onExecute(const TextCommandParameters&) {
  const std::vector<Document*> documents = openDocuments();
  if (documents.empty()) return {1, L"No document exists!"};
  std::wstring text =
      L"Document Name, Asset Name, Segment Name, Meta Type Name, Version, Addin Id, Base Id, Size (bytes)" + end;
  Status status;
  for (const Document* const document : documents)
    forEachVisibleSegment(document, [&](Segment* segment) {
      const SegmentMemoryVisitor visitor(segment);
      // The visitor's text is appended as it is, without a line break, unlike in the traversal
      // command below.
      text += visitor.dataTraversed();
      status += visitor.visitorStatus();
    });
  return {status.exitCode(), text + status.toString()};
}

TextCmdDocumentMgtTraverseDocumentData::TextCmdDocumentMgtTraverseDocumentData()
    : TextCommand(L"DocumentMgt", L"TraverseDocumentData",
                  L"[/NoStrongRefs] [/PassiveRef]Display all bulk data in the latest document") {}

TextCommandResult TextCmdDocumentMgtTraverseDocumentData::onExecute(const TextCommandParameters& parameters) {
  const Document* const document = Utility::getLatestDocument();
  if (!document) return {1, L"No document exists!"};
  std::wstring text;
  Status status;
  forEachVisibleSegment(document, [&](Segment* segment) {
    // Not const, because the two options have to be set before the data is read from the visitor.
    // Each segment gets a new visitor, so the options are set again every time. Without a flag the
    // visitor's own default stays in force.
    DataTraversalVisitor visitor(segment);
    if (parameters.hasFlag(L"NoStrongRefs")) visitor.followStrongRefs(false);
    if (parameters.hasFlag(L"PassiveRef")) visitor.followPassiveRefs(true);
    text += visitor.dataTraversed() + end;
    status += visitor.visitorStatus();
  });
  return {status.exitCode(), text + status.toString()};
}

TextCmdDocumentMgtValidateDocumentData::TextCmdDocumentMgtValidateDocumentData()
    : TextCommand(L"DocumentMgt", L"ValidateDocumentData", L"[/r] Validates data in all opened documents in program") {}

TextCommandResult TextCmdDocumentMgtValidateDocumentData::onExecute(const TextCommandParameters& parameters) {
  std::wstring text;
  // The validation appends its findings through the second argument, and the verdict is put after
  // them. The exit code is 0 only if the data is valid, so a script needn't parse the text.
  const bool valid = DocumentMgr::get()->impl()->validate(parameters.hasFlag(L"r"), text);
  return {valid ? 0 : 1, text + (valid ? L"Document data is valid" : L"Document data validation FAILED!\n")};
}

TextCmdDocumentMgtSoftwareVersion::TextCmdDocumentMgtSoftwareVersion()
    : TextCommand(L"DocumentMgt", L"SoftwareVersion", L"Get the last saved software version of the given ovx file.") {}

// Works on a file path and needs no open document. It opens the package, finds the manifest part
// in its root, loads it and formats the version stored there. Each step depends on the one before,
// and each failure returns its own message with exit code 1.
TextCommandResult TextCmdDocumentMgtSoftwareVersion::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No file path given"};
  boost::system::error_code error;
  // Called only for its error code. This overload reports a failure through the code instead of
  // throwing.
  boost::filesystem::status(parameters[0], error);
  if (error) QV_ALERT(error.message());
  if (error || !ZipPackage::IsZipPackage(parameters[0])) return {1, L"Given path is not a valid ovx file"};
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(parameters[0], status);
  if (!QV_CHECK(package)) return {1, L"Could not open ZipPackage on the given ovx path"};
  // The part is a plain pointer obtained from the package, so the package has to stay alive until
  // the manifest has been loaded.
  const ZipPart* const part = package->getRoot()->getPart(L"Manifest.dat");
  if (!part) return {1, L"Could not find manifest stream in the given file"};
  DocumentManifest manifest;
  if (!DocumentManifestLoader::load(part, manifest)) return {1, L"Could not read the manifest of the given file"};
  const std::string version = SoftwareVersion::versionString(manifest.m_softwareVersion);
  // The version appears twice: as text, and as the number that is looked up from that same text.
  return {0, formatText(L"%1%, version number: %2%", version, SoftwareVersion::versionInfo(version).versionNumber())};
}
}
