#pragma once
// What the packages in a folder name of the files beside them. All documents of the process share one list for each
// folder. A package is read once, and again when its stamp has changed, so that a look at the folder costs little even
// with thousands of packages. For any thread.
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
  using Places = std::set<std::wstring>;  // relative to the folder
  static Places namedIn(const ZipPackage&);

  static std::shared_ptr<PackagesBeside> at(const std::wstring& documentFile);  // in its folder
  explicit PackagesBeside(std::string folder) : m_folder(std::move(folder)) {}

  void readOnce();  // The first reading may take long in a large folder. Later looks are short.
  bool areMany();   // A look takes as long as the save of a small document.
  struct Named {
    Places ofDocument, ofOthers;
  };
  // Which of the places are named now, for each document file that asks. There is no answer for a file that isn't
  // there, since its user may have moved it, and none at all when a package can't be read. A package that gets another
  // name meanwhile counts. So does one that names a file of that name in another folder which lacks it: that folder may
  // have been renamed to this one.
  std::map<std::wstring, Named> whichAreNamed(const std::map<std::wstring, Places>&);
  // Which of the places any package names; no answer when one can't be read. For folders of the library's own, where
  // copies often lack their files and no user renames anything.
  std::optional<Places> whichAreNamed(const Places&);

private:
  // inode, size, and when it has changed
  using Stamp = std::tuple<unsigned long, long, long, long, long, long>;
  struct Package {
    std::optional<Stamp> stamp;  // none until it has been read
    Places places;
    unsigned look = 0;  // the last one that has found it
  };
  using NamedFiles = std::unordered_map<std::wstring, unsigned>;  // of one folder, and how many packages name each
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
  std::unordered_map<std::string, Package> m_packages;                 // by file name
  std::unordered_map<std::wstring, NamedFiles> m_namingPackages;       // by folder
  std::unordered_map<std::wstring, std::set<std::wstring>> m_missing;  // by folder, as far as asked since the last look
  unsigned m_nLooks = 0;
  std::size_t m_nFound = 0;  // by the last one
};
}
