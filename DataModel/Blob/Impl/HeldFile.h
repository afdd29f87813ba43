#pragma once
// An external file that a document needs. It is held open, as the package is: another program may replace or delete it,
// and the document can still read it and store it again.
#include "Platform/Streams/Zip/File.h"

#include <memory>
#include <string>
#include <sys/stat.h>

namespace Qv {
class HeldFile {
public:
  // Null when it can't be read, and when the process has many files open: it needs descriptors for its documents.
  static std::shared_ptr<const HeldFile> open(const std::wstring& place);

  bool isAt(const std::wstring& place) const;  // not replaced or deleted since
  bool isUnchanged() const;                    // not written since
  std::wstring path() const;                   // leads to its bytes for as long as this object lives

private:
  explicit HeldFile(Zip::File file);

  const Zip::File m_file;
  struct stat m_opened {};
};

// Where to read an external file. The path may lead to the held one.
struct ExternalSource {
  std::wstring path;  // empty when there is none
  std::shared_ptr<const HeldFile> held;
};
}
