#pragma once
// Reads a document from its package, or writes it into the package. One object serves one load or one save.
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

  struct AssetOrder {  // the names of the assets, in the order that they have in the document
    std::vector<std::wstring> visible, hidden;
  };

protected:
  virtual void doLoad(Status&);  // reads the manifests and makes the assets
  // The binary and the XML form implement these functions. They may throw.
  // Returns false when there is no manifest.
  virtual bool doLoadDocumentManifest(AssetOrder&, Status&) = 0;
  virtual Asset* doLoadAssetManifest(ZipFolder*, Status&) = 0;  // null when the folder has no manifest
  virtual void doSaveAssetManifest(Asset*, ZipFolder*, Status&) = 0;
  virtual void doSaveDocumentManifest(Status&) = 0;

public:
  void load(Status&);  // may throw if one of the streams is damaged
  // If this fails, the old file stays as it was. For `beforeReplace` see ZipPackage::save.
  void save(Status&, const std::function<void()>& beforeReplace = {});

  // The name of the asset in the folder's manifest. Empty when the folder has none.
  virtual std::wstring storedAssetName(ZipFolder*) const = 0;
  static unsigned latestVersion();               // the latest version of the manifests
  static bool mayLack(const std::string& part);  // whether a file can be opened without a part of that name
  // Whether another program has overwritten a part that is necessary for opening the file.
  static bool isLost(const ZipFolder&);
  // The folder is that of an asset, or the root for the document's manifest.
  static bool hasManifest(const ZipFolder*, bool binary);
  static bool packageHasBinaryManifest(const ZipPackage*);

  // Files to delete after the next save of a document: see ExternalLinkedFileMgr.h
  static ExternalLinkedFileMgr* pendingFileDeletions();
  static bool addPendingFileDeletion(const Document*, const std::wstring& path);
  static bool removePendingFileDeletion(const Document*, const std::wstring& path);
  static void deletePendingFiles(const Document*);
  static void clearPendingFileDeletions(const Document*);  // forgets the files without deleting them

protected:
  explicit DocumentStreamer(Document* document) : m_pDocument(document) {}
  // Returns the text in the user's language. In the text, "%1%" stands for the name of the document.
  std::wstring message(const char* key, const char* text) const;
  Document* const m_pDocument;

private:
  void loadProperties();
  bool loadAssets(Status&);  // returns false if an asset could not be loaded
  void checkBeforeReplace(Status&) const;
  bool chooseActiveAsset(Status&);  // returns false if the document has no visible asset
  void doSave(Status&);             // writes the segments, the blobs and the manifests of the assets
  void saveAssetManifest(Asset*, Status&);
  void saveDocumentManifest(Status&);
  void addMissing(Status&, const char* key, const char* text, const char* errorCode) const;
  void dumpError(const std::wstring& asset, const wchar_t* context, const std::wstring& detail) const;
};

class DocumentStreamerFactory {
public:
  static DocumentStreamerFactory& get();
  std::unique_ptr<DocumentStreamer> streamer(bool binary, Document*) const;
  // Chooses the form that the file has on disk. For a new document, an option decides.
  std::unique_ptr<DocumentStreamer> streamer(Document*) const;
};
}
