/*
 * Runs the steps of loading and saving that don't depend on the form of the manifests, and leaves
 * the rest to the virtual methods of a derived streamer. Both directions work on the package of
 * the document, and a save writes that package last, after its streams. The code also keeps one
 * process-wide register of files to delete and a factory that picks the streamer for a document.
 */
#include "DataModel/Document/Impl/DocumentStreamer.h"

#include "DataModel/Document/ExternalLinkedFileMgr.h"
#include "DataModel/Document/Impl/BinaryDocumentStreamer.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Stream/JsonDocReferenceUrnsStream.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

namespace Qv {
DocumentStreamer::~DocumentStreamer() = default;

void DocumentStreamer::load(Status& status) {
  JSONNode references;
  JsonDocReferenceUrnsStream(m_pDocument->impl()->zipPackage()->getRoot()).load(status, references);
  // The reference data is in place before doLoad() makes the assets.
  m_pDocument->impl()->setComponentReferenceData(references);
  doLoad(status);
  // An error left in the status by either of the two loads skips this step, so the caller must not
  // expect the references after a failed load.
  if (!status.isError()) m_pDocument->impl()->_createXAssetRefs();
}

void DocumentStreamer::save(Status& status) {
  ZipPackage* const package = m_pDocument->impl()->zipPackage();
  doSave(status);
  // Returning before package->save() leaves the file on disk as it was.
  if (status.isError()) return;
  saveDocumentManifest(status);
  if (status.isError()) return;
  JsonDocReferenceUrnsStream(package->getRoot()).save(status, *m_pDocument->impl()->componentReferenceData());
  package->save(status);
  if (!status.isError()) return;
  Utility::trackErrorCodes(L"DocumentSave", L"ErrorCode", L"", ErrorCodeDefMgr::ERROR_SAVING_ZIP_PACKAGE);
  bugAlertInternal(std::string("Error while saving zip package"), __PRETTY_FUNCTION__, __FILE__, __LINE__);
}

// Each failure is reported once and still reaches the caller. Both handlers end with a throw, so
// the check of the status at the end serves just the failures that come without an exception.
void DocumentStreamer::saveDocumentManifest(Status& status) {
  const auto report = [this](const std::wstring& detail) {
    Utility::trackErrorCodes(L"DocumentSave", L"ErrorCode", L"", ErrorCodeDefMgr::ERROR_SAVING_DOCUMENT_MANIFEST);
    AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"Document : %1% : Error saving document manifest : %2%",
                                                      m_pDocument->displayName(), detail));
  };
  try {
    doSaveDocumentManifest(status);
  } catch (const std::exception& e) {
    report(ToIString(e.what()));
    // A bare throw keeps the type of the exception for the callers.
    throw;
  } catch (...) {
    report(L"Unknown exception");
    // Something that isn't a std::exception carries no text that could be read here, so an
    // Exception with a message takes its place.
    throw Exception(L"Got an unknown exception when saving document manifest.");
  }
  if (status.isError()) report(status.toString());
}

unsigned DocumentStreamer::latestVersion() { return Document::latestPersistedVersion(); }

// Goes by the presence of the part and doesn't look into it.
bool DocumentStreamer::packageHasBinaryManifest(const ZipPackage* package) {
  return package->getRoot()->getPart(L"Manifest.dat") != nullptr;
}

// Files to delete after the next save

ExternalLinkedFileMgr* DocumentStreamer::pendingFileDeletions() {
  // Made on first use and shared by all documents, which is why the functions below pass the
  // document along with each path.
  static ExternalLinkedFileMgr files;
  return &files;
}
bool DocumentStreamer::addPendingFileDeletion(const Document* document, const std::wstring& path) {
  return pendingFileDeletions()->registerFile(document, path);
}
bool DocumentStreamer::removePendingFileDeletion(const Document* document, const std::wstring& path) {
  return pendingFileDeletions()->unregisterFile(document, path);
}
void DocumentStreamer::deletePendingFiles(const Document* document) { pendingFileDeletions()->deleteFiles(document); }
void DocumentStreamer::clearPendingFileDeletions(const Document* document) {
  pendingFileDeletions()->forgetFiles(document);
}

// The factory

DocumentStreamerFactory& DocumentStreamerFactory::get() {
  static DocumentStreamerFactory factory;
  return factory;
}

std::unique_ptr<DocumentStreamer> DocumentStreamerFactory::streamer(bool binary, Document* document) const {
  // Callers must be ready for null. This also holds for the other overload, which passes on what
  // isBinary() says.
  if (!binary) return nullptr;
  return std::make_unique<BinaryDocumentStreamer>(document);
}

std::unique_ptr<DocumentStreamer> DocumentStreamerFactory::streamer(Document* document) const {
  return streamer(document->impl()->isBinary(), document);
}
}
