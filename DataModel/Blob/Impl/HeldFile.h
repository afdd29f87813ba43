#pragma once
// Keeps an external file open that a document needs. If another program replaces or deletes the file, the document can
// still read it and store it again.
#include "Platform/Streams/Zip/File.h"

#include <memory>
#include <string>
#include <sys/stat.h>

namespace Qv {
class HeldFile {
public:
  // Null when the file can't be read, and when the process has many files open, since it needs the descriptors for its
  // documents.
  static std::shared_ptr<const HeldFile> open(const std::wstring& place);

  bool isAt(const std::wstring& place) const;  // false when the file was replaced or deleted since
  bool isUnchanged() const;                    // false when somebody has written into the file since
  std::wstring path() const;  // a path that leads to the opened file, even after its deletion, while this object lives

private:
  explicit HeldFile(Zip::File file);

  const Zip::File m_file;
  struct stat m_opened {};
};

// The place where an external file can be read. `path` may lead to the file that `held` keeps open.
struct ExternalSource {
  std::wstring path;  // empty when there is no file
  std::shared_ptr<const HeldFile> held;
};
}
