#pragma once
// Moves a document between memory and its package. One object serves one load or one save.
#include <memory>
#include <string>

namespace Qv {
class Document;
class ExternalLinkedFileMgr;
class Status;
class ZipPackage;

class DocumentStreamer {
public:
  virtual ~DocumentStreamer();

protected:
  virtual void doSave(Status&) = 0;  // segments, blobs and asset manifests
  virtual void doLoad(Status&) = 0;  // the manifests; makes the assets
  virtual void doSaveDocumentManifest(Status&) = 0;

public:
  void load(Status&);  // failures that concern one stream may also be thrown
  void save(Status&);  // the file is replaced at the very end, or not at all

  static unsigned latestVersion();  // of the manifests
  static bool packageHasBinaryManifest(const ZipPackage*);

  // Files to delete after the next save of a document
  static ExternalLinkedFileMgr* pendingFileDeletions();
  static bool addPendingFileDeletion(const Document*, const std::wstring& path);
  static bool removePendingFileDeletion(const Document*, const std::wstring& path);
  static void deletePendingFiles(const Document*);
  static void clearPendingFileDeletions(const Document*);  // the files stay

protected:
  explicit DocumentStreamer(Document* document) : m_pDocument(document) {}
  Document* const m_pDocument;

private:
  void saveDocumentManifest(Status&);
};

class DocumentStreamerFactory {
public:
  static DocumentStreamerFactory& get();
  std::unique_ptr<DocumentStreamer> streamer(bool binary, Document*) const;  // null for a form that isn't supported
  std::unique_ptr<DocumentStreamer> streamer(Document*) const;  // of the form on disk; a new document takes the option's
};
}
