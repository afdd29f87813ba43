#pragma once
// An image as a blob: the bytes of its file, which the library never decodes. The image lives twice, as a part and as a
// file that the application may read, rewrite or delete at any time.
#include "DataModel/Blob/Blob.h"

#include <memory>
#include <optional>

namespace Qv {
class TemporaryFile;

class ImageBlob : public Blob {
public:
  // The asset is null in a cloning stream. The asset or the stream owns the result.
  static ImageBlob* make(Asset*, BlobPart*, const std::wstring& fileName);
  static ImageBlob* make(Asset*, BlobPart*, const BlobSerializer*);
  ~ImageBlob() override;

  // The file that stands for the blob; empty until somebody has set it. A stored image is written out at the first
  // call.
  const std::wstring& fileName() const;
  void fileName(const std::wstring&);  // the next save stores that file

private:
  friend class ImageBlobSerializer;
  friend class ImageSerializer;
  struct FileStamp {                                               // a file with the same stamp has the same bytes
    static std::optional<FileStamp> of(const std::wstring& path);  // none: there is no such file
    bool operator==(const FileStamp&) const = default;
    std::uint64_t device, inode, size;
    std::int64_t modified;  // nanoseconds; whoever restores a file may set it back
    std::int64_t changed;   // the same of the file's last change of any kind, which nobody can set
  };

  using Blob::Blob;
  void saveWithoutSerializer(Status&) override;
  // The caller of these holds the part's mutex.
  void setFile(const std::wstring&);
  void chooseTemporaryFile();  // for the stored bytes; not written yet
  void writeOut() const;
  bool isCurrent() const;  // the part holds what the file holds
  void store(Status&);

  std::wstring m_fileName;
  std::unique_ptr<TemporaryFile> m_pTempFile;
  mutable bool m_bUnwritten = false;
  mutable std::optional<FileStamp> m_stamp;  // of the file when it was stored or written out
};
}
