#include "Platform/Base/PathInfo.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <boost/nowide/utf8_codecvt.hpp>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <mutex>
#include <optional>
#include <pwd.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace Qv {
using path = boost::filesystem::path;

namespace {
// Boost converts whole paths at once, and throws when a part doesn't convert. So a sequence that is cut off at the end
// becomes U+FFFD, too.
class PathCodecvt : public boost::nowide::utf8_codecvt<wchar_t> {
  result do_in(std::mbstate_t& state, const char* from, const char* fromEnd, const char*& fromNext, wchar_t* to,
               wchar_t* toEnd, wchar_t*& toNext) const override {
    const result done = utf8_codecvt::do_in(state, from, fromEnd, fromNext, to, toEnd, toNext);
    if (done != partial || toNext == toEnd) return done;
    *toNext++ = 0xFFFD;
    fromNext = fromEnd;
    return ok;
  }
};

// Wide paths convert by UTF-8 whatever the environment says. Boost asks for the environment's locale first, and throws
// when there is none of that name. This runs before ordinary static initialisers, since they use paths already.
__attribute__((constructor(101))) void usePathCodecvt() {
  const std::locale locale(std::locale::classic(), new PathCodecvt);
  try {
    path::imbue(locale);
  } catch (const std::exception&) {
    const char* set = std::getenv("LC_ALL");
    const std::optional<std::string> before = set ? std::optional<std::string>(set) : std::nullopt;
    ::setenv("LC_ALL", "C", 1);
    path::imbue(locale);
    before ? ::setenv("LC_ALL", before->c_str(), 1) : ::unsetenv("LC_ALL");
  }
}

struct Folders {
  std::mutex mutex;
  path root, userFolder;
  std::optional<path> cloudCache;
  std::set<path> made;
  path privateTemporary;

  path base() const {
    if (!root.empty()) return root;
    const path data = OS::platformGetEnvironmentVariable("XDG_DATA_HOME");
    if (data.is_absolute()) return data;
    path home = OS::platformGetEnvironmentVariable("HOME");
    if (const passwd* user = home.empty() ? ::getpwuid(::geteuid()) : nullptr) home = user->pw_dir;
    // Without a home, this takes the working folder that the program had at the first call.
    static const path start = absolutePathOf(L".");
    return boost::filesystem::absolute(home / ".local/share", start).lexically_normal();
  }
  path unbranded() const { return base() / "velkorn"; }
  path local() const { return unbranded() / "orvida" / userFolder; }

  // Makes the folder and those above it, once for each place.
  path make(path folder) {
    if (!made.contains(folder) && makeFolder(folder)) made.insert(folder);
    return folder;
  }
  static bool makeFolder(const path& folder) {
    if (::mkdir(folder.c_str(), 0700) == 0 || errno == EEXIST) return true;
    return errno == ENOENT && folder.has_parent_path() && makeFolder(folder.parent_path()) &&
           ::mkdir(folder.c_str(), 0700) == 0;
  }
};
Folders& folders() {
  static Folders& folders = *new Folders;
  return folders;
}

// Whether the folder is a real one that belongs to this user and is closed to others. All users can make folders in the
// system's temporary folder.
bool isPrivate(const path& folder) {
  struct stat info;
  return ::lstat(folder.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == ::geteuid() &&
         (info.st_mode & 07777) == 0700;
}

path privateTemporary(path& made) {
  boost::system::error_code none;
  path system = boost::filesystem::temp_directory_path(none);
  if (system.empty()) system = "/tmp";
  const path usual = system / ("velkorn-" + std::to_string(::geteuid()));
  ::mkdir(usual.c_str(), 0700);
  if (isPrivate(usual)) return usual;
  if (made.empty() || !isPrivate(made)) {
    std::string name = (system / "velkorn-XXXXXX").string();
    made = ::mkdtemp(name.data()) ? path(name) : path();
  }
  return made;
}

bool hasBackslash(const path& p) { return p.native().find('\\') != std::string::npos; }

// Stored paths may come from systems that separate folders with "\\". On this system that character may be part of a
// name. Such a path is stored with "/" or "./" at its beginning, and stays as it is.
path withSlashes(const path& stored) {
  std::string text = stored.string();
  if (!text.starts_with('/') && !text.starts_with("./")) std::replace(text.begin(), text.end(), '\\', '/');
  return text;
}

bool hasForeignRoot(const path& p) {
  const std::string& text = p.native();
  const bool drive = text.size() > 1 && text[1] == ':' && ((text[0] | 32) >= 'a' && (text[0] | 32) <= 'z') &&
                     (text.size() == 2 || text[2] == '/');
  return drive || text.starts_with("//");
}

// The path without "." and "..", doubled slashes and the slash at the end.
path normalised(const path& p) {
  path result = p.lexically_normal();
  return result.filename_is_dot() && result.has_parent_path() ? result.parent_path() : result;
}
}

path PathInfo::userDataDirectory(bool create) { return userDataDirectoryLocal(false, create); }
path PathInfo::userDataDirectoryLocal(bool, bool) {
  const std::lock_guard lock(folders().mutex);
  return folders().make(folders().local());
}
path PathInfo::unbrandedUserDataDirectoryLocal(bool) {
  const std::lock_guard lock(folders().mutex);
  return folders().make(folders().unbranded());
}
path PathInfo::cloudCacheDirectory(bool) {
  const std::lock_guard lock(folders().mutex);
  const path folder = folders().cloudCache.value_or(folders().unbranded() / "cloud" / folders().userFolder);
  return folder.empty() ? folder : folders().make(folder);
}
path PathInfo::optionsDirectory(bool) {
  const std::lock_guard lock(folders().mutex);
  return folders().make(folders().local() / "Options");
}
path PathInfo::optionsDirectoryOld(bool) {
  const std::lock_guard lock(folders().mutex);
  return folders().make(folders().unbranded() / "Options");
}
path PathInfo::temporaryDirectory(bool) {
  const std::lock_guard lock(folders().mutex);
  if (folders().root.empty()) return privateTemporary(folders().privateTemporary);
  const path folder = folders().root / "tmp";
  // The folder is made at each call, since whoever deletes the last file in it may delete the folder, too.
  Folders::makeFolder(folder);
  return folder;
}

bool PathInfo::getRelativePathTo(const path& from, const path& to, path& result) {
  const path target = withSlashes(to);
  if (!from.is_absolute() || !target.is_absolute() || hasForeignRoot(from) || hasForeignRoot(target)) return false;
  result = normalised(target).lexically_relative(normalised(from.parent_path()));
  // Here a folder may be called "c:", and "./" shows that this is one.
  if (hasForeignRoot(result) || hasBackslash(result)) result = "." / result;
  return !result.empty();
}

bool PathInfo::getFullPathTo(const path& from, const path& relative, path& result) {
  const path target = withSlashes(relative);
  if (!from.is_absolute() || target.empty() || hasForeignRoot(from) || hasForeignRoot(target)) return false;
  result = normalised(target.is_absolute() ? target : from.parent_path() / target);
  return true;
}

bool PathInfo::twoPathsEqual(const path& a, const path& b) { return normalised(a) == normalised(b); }

bool PathInfo::subDirectoryOf(const path& folder, const path& inside) {
  if (folder.empty()) return false;
  const path outer = normalised(folder), inner = normalised(inside);
  const auto [outerEnd, rest] = std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end());
  return outerEnd == outer.end() && rest != inner.end();
}

void PathInfo::root(const path& root) {
  const std::lock_guard lock(folders().mutex);
  folders().root = absolutePathOf(root.wstring());
  folders().cloudCache.reset();
  folders().made.clear();
}
void PathInfo::userFolderId(const std::wstring& id) {
  std::string name = ToHString(id);  // the id comes from the sign-in, and must not lead to another folder
  std::replace(name.begin(), name.end(), '/', '_');
  const std::lock_guard lock(folders().mutex);
  folders().userFolder = name == "." || name == ".." ? "_" : name;
}
void PathInfo::useCloudCacheDirectory(const path& folder) {
  const std::lock_guard lock(folders().mutex);
  folders().cloudCache = folder;
}

std::wstring absolutePathOf(const std::wstring& path) {
  if (path.empty() || path.front() == L'/') return path;
  boost::system::error_code error;
  const boost::filesystem::path absolute = boost::filesystem::absolute(path, error);
  return error ? path : absolute.wstring();
}

std::wstring realPathOf(const std::wstring& path) {
  const boost::filesystem::path given(absolutePathOf(path)), name = given.filename();
  if (!given.is_absolute()) return {};
  // realpath() is tried first: mostly the file or its folder exists, and it takes a third of the system calls.
  char real[PATH_MAX];
  if (::realpath(given.c_str(), real)) return boost::filesystem::path(real).generic_wstring();
  if (errno == ENOENT && name != "." && name != ".." && ::realpath(given.parent_path().c_str(), real))
    return (boost::filesystem::path(real) / name).generic_wstring();
  boost::system::error_code error;
  const boost::filesystem::path file = boost::filesystem::weakly_canonical(given, "/", error);
  return error ? std::wstring() : file.generic_wstring();
}

std::wstring fileBehindLink(const std::wstring& path) {
  boost::system::error_code error;
  if (!boost::filesystem::is_symlink(ToHString(path), error)) return path;
  const std::wstring file = realPathOf(path);
  return file.empty() ? path : file;
}
}
