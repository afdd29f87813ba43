#pragma once
// Knows which external files the packages in a folder name. All documents of the process share one such list for each
// folder. A package is read once, and again only when its stamp has changed. So a look at the folder is quick even with
// thousands of packages. Any thread may use this class.
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <unordered_map>

struct stat;

namespace Qv {
class ZipPackage;

class PackagesBeside {
public:
  using Places = std::set<std::wstring>;  // the places are relative to the folder
  static Places namedIn(const ZipPackage&);

  // The list for the folder of the document file.
  static std::shared_ptr<PackagesBeside> at(const std::wstring& documentFile);
  explicit PackagesBeside(std::string folder) : m_folder(std::move(folder)) {}

  // The first reading may take long in a large folder. Call this before others have to wait. Later looks are short.
  void readOnce();
  bool areMany();  // true when a look takes as long as the save of a small document
  struct Named {
    Places ofDocument, ofOthers;
  };
  // For each of the given document files, this tells which of its places are named by its own package, and which by
  // other packages. A document file that doesn't exist is left out, since its user may have moved it. If a package
  // can't be read, the result is empty.
  // A package that is being renamed is included. A package may also name a file of the same name in another folder
  // where no such file exists. Then it counts, too, since the user may have renamed that folder to this one.
  std::map<std::wstring, Named> whichAreNamed(const std::map<std::wstring, Places>&);
  // Tells which of the places any package names. Empty when a package can't be read. This is for folders of the
  // library's own: there, copies often lack their files, and no user renames anything.
  std::optional<Places> whichAreNamed(const Places&);

private:
  // Inode, size, and the times of the last changes.
  using Stamp = std::tuple<unsigned long, long, long, long, long, long>;
  struct Package {
    std::optional<Stamp> stamp;  // empty until the package has been read
    Places places;
    unsigned look = 0;  // the number of the last look that has found the package
  };
  // The file names in one folder, and how many packages name each.
  using NamedFiles = std::unordered_map<std::wstring, unsigned>;
  static Stamp stampOf(const struct stat&);
  bool look();
  bool lookAt(int folder, const std::string& name);
  bool readPackage(const std::string& name, Package&);
  void forget(const Package&);
  std::map<std::wstring, Named> whichAreNamedNow(const std::map<std::wstring, Places>&);
  Named whichAreNamed(const Places&, const Package& document);
  unsigned countNaming(const std::wstring& place) const;
  bool isMissed(const std::wstring& place);
  const std::set<std::wstring>& missingIn(const std::wstring& folder, const NamedFiles&);

  const std::string m_folder;
  std::mutex m_mutex;
  std::unordered_map<std::string, Package> m_packages;            // the keys are file names
  std::unordered_map<std::wstring, NamedFiles> m_namingPackages;  // the keys are the names of folders
  // For each folder, the missing files that somebody has asked for since the last look.
  std::unordered_map<std::wstring, std::set<std::wstring>> m_missing;
  unsigned m_nLooks = 0;
  std::size_t m_nFound = 0;  // the number of packages that the last look has found
};
}
