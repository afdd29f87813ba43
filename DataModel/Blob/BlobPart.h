#pragma once
// The storage of one blob as a single file, in a blob-part folder. The file lies in the package, or, for an external
// part, in the folder "DOCUMENT.Blobs" beside it, and the package holds a record of its place.
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Blob;
class BlobPartFolder;
class BlobSerializer;
struct ExternalCopy;
struct ExternalSource;
class ExternalFiles;
class ExternalRecord;
class Status;
class ZipPart;

class BlobPart {
public:
  // A part that its folder doesn't list; destroy it before the folder goes. A path that ends in ".lnk" makes it
  // external.
  static BlobPart* make(BlobPartFolder*, const std::wstring& path);
  // A stored part, which the folder lists and owns. Null when the folder has a part of that name.
  static BlobPart* make(BlobPartFolder*, ZipPart*);
  static const std::wstring& externalSuffix();
  BlobPart(const BlobPart&) = delete;
  BlobPart& operator=(const BlobPart&) = delete;
  void destroy() { delete this; }  // with its blob; what it has stored stays

  BlobPartFolder* folder() const { return m_pFolder; }
  Asset* asset() const;  // null in a cloning stream
  Blob* blob() const { return m_pBlob; }
  std::mutex& mutex() const { return m_mutex; }  // for those who give it a blob from several threads

  const std::wstring& partPath() const { return m_partPath; }  // without the external suffix
  const std::wstring& name() const { return m_name; }          // the last element of the path
  std::wstring pathWithFolder() const;
  std::wstring extension() const;  // with its point
  std::string identifier() const;  // of its serializer: the extension in lower case
  const BlobSerializer* blobSerializer() const;
  std::wstring toString() const;

  bool isExternal() const { return m_bExternal; }
  bool isOwner() const { return m_bOwner; }  // of its external file, which then goes with its storage
  void isOwner(bool owner) { m_bOwner = owner; }
  bool isUsed() const { return m_bUsed; }
  void markUsed() { m_bUsed = true; }
  void markUnused() { m_bUsed = false; }
  // A mark for the application, which the library neither sets nor asks for: the part stays, and is stored as before.
  bool isErased() const { return m_bErased; }
  void erase() { m_bErased = true; }

  bool isStored() const { return m_pZipPart; }
  bool isLost() const;  // what was stored is written over by others, or gone with its disk
  // The file is read now. False when it can't be read or stored; the part then holds what it held. An external part
  // gets a new file, and the old one goes with the next save of the document.
  bool createZipPartFromFile(const std::wstring& sourceFile);
  // False, with the target as it was, when the content is missing or damaged. With an empty target, an external part
  // overwrites the file that it was stored from. Its path comes from the document: the author has chosen it, and it
  // tells the names of his folders.
  bool extractZipPartToFile(const std::wstring& targetFile) const;
  void deleteFromDisk();  // an owned external file goes after the next save of the document
  void clearZipCache();
  std::wstring externalFilePath() const;  // empty for a part in the package, and in a document without a path
  void loadData(Status&);                 // makes the blob, unless there is one

private:
  friend class AssetImpl;
  friend class Blob;
  friend class BlobHistory;
  friend class BlobPartFolder;
  friend class ImageSerializer;
  BlobPart(BlobPartFolder*, const std::wstring& path, bool owner);
  ~BlobPart();
  bool hasExternalFile() const { return m_bExternal && asset(); }  // a cloning stream holds the bytes themselves
  std::wstring zipPartName() const;
  bool storeExternally(const std::wstring& sourceFile);
  void releaseStorage();
  void deleteExternalFileAfterSave() const;
  bool shareContent(const BlobPart& other);
  std::optional<ExternalRecord> externalRecord() const;
  ExternalRecord newRecord(const std::wstring& base, const std::wstring& assetName,
                           const std::wstring& sourceFile) const;
  void writeRecord(const ExternalRecord&, const std::wstring& base);
  ExternalSource externalSource(const ExternalRecord&) const;
  // What has to be copied for a package that goes to that path. Nothing when the record is right there too, and the
  // file is still in its place. Nothing either when the file is missing: then its place is added to the list.
  std::optional<ExternalCopy> externalCopyFor(const std::wstring& documentPath, ExternalFiles&,
                                              std::vector<std::wstring>& missing) const;

  BlobPartFolder* const m_pFolder;
  ZipPart* m_pZipPart = nullptr;
  std::wstring m_partPath;
  std::wstring m_name;
  std::unique_ptr<const ExternalRecord> m_pRecord;  // of an external part that is stored; null for a damaged one
  std::wstring m_recordBase;                        // the document file that it is relative to
  Blob* m_pBlob = nullptr;
  bool m_bErased = false;
  std::atomic<bool> m_bUsed = true;
  bool m_bExternal = false;
  bool m_bOwner;
  mutable std::mutex m_mutex;
};
}
