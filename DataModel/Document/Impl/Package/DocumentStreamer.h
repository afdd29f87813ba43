#pragma once
// Moves a document between memory and its package. One object serves one load or one save.
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
class ExternalLinkedFileMgr;
class Status;
class ZipFolder;
class ZipPackage;

class DocumentStreamer {
public:
  virtual ~DocumentStreamer();

  struct AssetOrder {  // the names of the assets, in the order of the document
    std::vector<std::wstring> visible, hidden;
  };

protected:
  virtual void doLoad(Status&);  // the manifests; makes the assets
  // What binary and XML packages do in their own ways. The first answers false when there is no manifest. Failures may
  // be thrown.
  virtual bool doLoadDocumentManifest(AssetOrder&, Status&) = 0;
  virtual Asset* doLoadAssetManifest(ZipFolder*, Status&) = 0;  // null when the folder has none
  virtual void doSaveAssetManifest(Asset*, ZipFolder*, Status&) = 0;
  virtual void doSaveDocumentManifest(Status&) = 0;

public:
  void load(Status&);  // failures that concern one stream may also be thrown
  // The file is replaced at the very end, or not at all; `beforeReplace` is as for ZipPackage::save.
  void save(Status&, const std::function<void()>& beforeReplace = {});

  virtual std::wstring storedAssetName(ZipFolder*) const = 0;  // by its manifest; empty when there is none
  static unsigned latestVersion();                             // of the manifests
  static bool mayLack(const std::string& part);                // a file opens without a part of that name
  static bool isLost(const ZipFolder&);                        // others have written over a part that a file needs
  static bool hasManifest(const ZipFolder*, bool binary);      // of an asset, or of the document in the root
  static bool packageHasBinaryManifest(const ZipPackage*);

  // Files to delete after the next save of a document: see ExternalLinkedFileMgr.h
  static ExternalLinkedFileMgr* pendingFileDeletions();
  static bool addPendingFileDeletion(const Document*, const std::wstring& path);
  static bool removePendingFileDeletion(const Document*, const std::wstring& path);
  static void deletePendingFiles(const Document*);
  static void clearPendingFileDeletions(const Document*);  // the files stay

protected:
  explicit DocumentStreamer(Document* document) : m_pDocument(document) {}
  std::wstring message(const char* key, const char* text) const;  // in the user's language; "%1%" is the document
  Document* const m_pDocument;

private:
  void loadProperties();
  bool loadAssets(Status&);  // false: one failed
  void checkBeforeReplace(Status&) const;
  bool chooseActiveAsset(Status&);  // false: there is none
  void doSave(Status&);             // segments, blobs and asset manifests
  void saveAssetManifest(Asset*, Status&);
  void saveDocumentManifest(Status&);
  void addMissing(Status&, const char* key, const char* text, const char* errorCode) const;
  void dumpError(const std::wstring& asset, const wchar_t* context, const std::wstring& detail) const;
};

class DocumentStreamerFactory {
public:
  static DocumentStreamerFactory& get();
  std::unique_ptr<DocumentStreamer> streamer(bool binary, Document*) const;
  std::unique_ptr<DocumentStreamer> streamer(
      Document*) const;  // of the form on disk; a new document takes the option's
};
}
