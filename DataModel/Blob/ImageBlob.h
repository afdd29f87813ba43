#pragma once
// An image as a blob: the bytes of its file, which the library never decodes. The image exists twice: in a blob part,
// and as a file that the application may read, rewrite or delete at any time.
#include "DataModel/Blob/Blob.h"

#include <memory>
#include <optional>

namespace Qv {
class TemporaryFile;

class ImageBlob : public Blob {
public:
  // The asset is null in a cloning stream. The asset or the stream owns the new blob.
  static ImageBlob* make(Asset*, BlobPart*, const std::wstring& fileName);
  static ImageBlob* make(Asset*, BlobPart*, const BlobSerializer*);
  ~ImageBlob() override;

  // The file with the image; empty until somebody has set one. The first call writes a stored image out into a
  // temporary file.
  const std::wstring& fileName() const;
  void fileName(const std::wstring&);  // the next save stores the content of that file

private:
  friend class ImageBlobSerializer;
  friend class ImageSerializer;
  // Two files with the same stamp have the same bytes.
  struct FileStamp {
    static std::optional<FileStamp> of(const std::wstring& path);  // empty when there is no such file
    bool operator==(const FileStamp&) const = default;
    std::uint64_t device, inode, size;
    std::int64_t modified;  // In nanoseconds. Programs that restore a file may set this time back.
    std::int64_t changed;   // The time of the last change of any kind, also in nanoseconds. No program can set it.
  };

  using Blob::Blob;
  void saveWithoutSerializer(Status&) override;
  // The caller of these functions must hold the part's mutex.
  void setFile(const std::wstring&);
  void chooseTemporaryFile();  // chooses a temporary file for the stored bytes, but doesn't write it yet
  void writeOut() const;
  bool isCurrent() const;  // true when the part and the file hold the same image
  void store(Status&);

  std::wstring m_fileName;
  std::unique_ptr<TemporaryFile> m_pTempFile;
  mutable bool m_bUnwritten = false;
  mutable std::optional<FileStamp> m_stamp;  // the file's stamp when the image was last stored or written out
};
}
