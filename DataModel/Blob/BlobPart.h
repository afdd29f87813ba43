#pragma once
// Stores one blob as a single file, in a blob-part folder. The file lies in the package. For an external part it lies
// in the folder "DOCUMENT.Blobs" beside the package, which then holds a record of the file's place.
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
  // Makes a part that its folder doesn't list. Destroy the part before the folder. A path that ends in ".lnk" makes the
  // part external.
  static BlobPart* make(BlobPartFolder*, const std::wstring& path);
  // Makes a part for stored data. The folder lists and owns it. Null when the folder has a part of that name.
  static BlobPart* make(BlobPartFolder*, ZipPart*);
  static const std::wstring& externalSuffix();
  BlobPart(const BlobPart&) = delete;
  BlobPart& operator=(const BlobPart&) = delete;
  void destroy() { delete this; }  // Destroys the part with its blob. The stored data stays.

  BlobPartFolder* folder() const { return m_pFolder; }
  Asset* asset() const;  // null in a cloning stream
  Blob* blob() const { return m_pBlob; }
  // Lock this mutex while you give the part a blob, if several threads may do so.
  std::mutex& mutex() const { return m_mutex; }

  const std::wstring& partPath() const { return m_partPath; }  // the path without the external suffix
  const std::wstring& name() const { return m_name; }          // the last element of the path
  std::wstring pathWithFolder() const;
  std::wstring extension() const;  // includes the point
  std::string identifier() const;  // identifies the serializer: the extension in lower case
  const BlobSerializer* blobSerializer() const;
  std::wstring toString() const;

  bool isExternal() const { return m_bExternal; }
  // Whether the external file belongs to this part. Then it is deleted together with the part's stored data.
  bool isOwner() const { return m_bOwner; }
  void isOwner(bool owner) { m_bOwner = owner; }
  bool isUsed() const { return m_bUsed; }
  void markUsed() { m_bUsed = true; }
  void markUnused() { m_bUsed = false; }
  // A mark for the application, which the library neither sets nor reads. A part with this mark stays and is stored as
  // before.
  bool isErased() const { return m_bErased; }
  void erase() { m_bErased = true; }

  bool isStored() const { return m_pZipPart; }
  bool isLost() const;  // true when other programs have overwritten the stored data, or its disk is gone
  // Reads the file at once and stores its bytes. False when the file can't be read or stored; then the part keeps its
  // former content. An external part gets a new file, and its old one is deleted after the next save of the document.
  bool createZipPartFromFile(const std::wstring& sourceFile);
  // False when the content is missing or damaged; then the target stays as it was. With an empty target, an external
  // part overwrites the file from which it was stored. Be careful: that path comes from the document, so its author has
  // chosen it. It also reveals the names of the author's folders.
  bool extractZipPartToFile(const std::wstring& targetFile) const;
  void deleteFromDisk();  // an external file that the part owns is deleted after the next save of the document
  void clearZipCache();
  std::wstring externalFilePath() const;  // empty for a part in the package, and in a document without a path
  void loadData(Status&);                 // makes the blob, unless the part has one

private:
  friend class AssetImpl;
  friend class Blob;
  friend class BlobHistory;
  friend class BlobPartFolder;
  friend class ImageSerializer;
  BlobPart(BlobPartFolder*, const std::wstring& path, bool owner);
  ~BlobPart();
  // In a cloning stream, an external part holds the bytes itself.
  bool hasExternalFile() const { return m_bExternal && asset(); }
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
  // The external file to copy for a package at the given path. Empty when the file already lies where that package will
  // look for it. Also empty when the file is missing; then its place is added to `missing`.
  std::optional<ExternalCopy> externalCopyFor(const std::wstring& documentPath, ExternalFiles&,
                                              std::vector<std::wstring>& missing) const;

  BlobPartFolder* const m_pFolder;
  ZipPart* m_pZipPart = nullptr;
  std::wstring m_partPath;
  std::wstring m_name;
  // Only a stored external part has a record. It is null when the stored one is damaged.
  std::unique_ptr<const ExternalRecord> m_pRecord;
  std::wstring m_recordBase;  // the path of the document file to which the record's place is relative
  Blob* m_pBlob = nullptr;
  bool m_bErased = false;
  std::atomic<bool> m_bUsed = true;
  bool m_bExternal = false;
  bool m_bOwner;
  mutable std::mutex m_mutex;
};
}
