#pragma once
// What the packages in the folder of a document file name of the files beside them. Each package is read once, and
// again when it has changed.
#include <map>
#include <optional>
#include <set>
#include <string>
#include <tuple>

namespace Qv {
class ZipPackage;

class PackagesBeside {
public:
  using Places = std::set<std::wstring>;  // relative to the folder
  struct Named {
    Places ofDocument, ofOthers;
  };
  static Places namedIn(const ZipPackage&);
  // None when a package can't be read, or when the document file isn't there: its user may have moved it.
  std::optional<Named> namedBeside(const std::wstring& documentFile);

private:
  using Stamp = std::tuple<unsigned long, long, long, long, long, long>;  // inode, size, and when it has changed
  struct Package {
    Stamp stamp;
    Places places;
  };
  std::map<std::wstring, Package> m_packages;
};
}
