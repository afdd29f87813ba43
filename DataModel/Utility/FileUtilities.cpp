/*
 * Copies files and folders, and reads or replaces the properties stored in a document package. The
 * file operations run as lambdas inside one wrapper, which turns an exception into a log entry, an
 * alert and the answer false. The folder copy deletes its target before it copies, so it first
 * makes sure that the two paths don't overlap. The property functions don't use the wrapper; they
 * report through the caller's Status.
 */
#include "DataModel/Utility/FileUtilities.h"

#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>

namespace Qv::Utility {
namespace {
namespace bfs = boost::filesystem;

// When the operation itself answers false, that answer is passed on without a log entry or an
// alert. An exception leads to both.
template <class Operation>
bool runFileOperation(const char* scope, const std::wstring& otherFailure, Operation operation) {
  try {
    return operation();
  } catch (const bfs::filesystem_error& e) {
    AppLogMgr::appLogEx(AppLogMgr::eFailure, e.what(), scope);
  } catch (...) {
    AppLogMgr::appLogEx(AppLogMgr::eFailure, otherFailure, scope);
  }
  QV_ALERT("false");
  return false;
}

bool foldersOverlap(const bfs::path& a, const bfs::path& b) {
  const auto real = [](const bfs::path& path) {
    const bfs::path result = realPathOf(path.wstring());
    // Boost gives a path that ends in a separator the filename ".", so "D:/a/" is cut to "D:/a"
    // and compares equal to the same folder written without the separator.
    return result.filename_is_dot() ? result.parent_path() : result;
  };
  const bfs::path first = real(a), second = real(b);
  return first.empty() || second.empty() ||  // a path that can't be resolved may lie anywhere
         first == second || PathInfo::subDirectoryOf(first, second) || PathInfo::subDirectoryOf(second, first);
}

// A link to a folder is copied as a link, since it may lead back to a folder above.
void copyTree(const bfs::path& from, const bfs::path& to) {
  bfs::create_directory(to);
  for (const bfs::directory_entry& entry : bfs::directory_iterator(from)) {
    const bfs::path target = to / entry.path().filename();
    // status() follows a link and symlink_status() doesn't. A link to a file therefore arrives as
    // a copy of that file's content.
    if (!bfs::is_directory(entry.status()))
      bfs::copy_file(entry.path(), target);
    else if (bfs::is_symlink(entry.symlink_status()))
      bfs::copy_symlink(entry.path(), target);
    else
      copyTree(entry.path(), target);
  }
}
}

bool copyFile(bfs::path from, bfs::path to, bool overwrite) {
  const auto text = [&](const wchar_t* pattern) { return formatText(pattern, from.wstring(), to.wstring()); };
  return runFileOperation("Qv::Utility::copyFile", text(L"Failed while copying file from %1% to %2%"), [&] {
    boost::system::error_code error;
    // Without overwrite, the target may still appear between the exists() test and the copy. The
    // error file_exists then counts as "already there", while another error goes on to the throw
    // below.
    if (overwrite)
      copyFileAside(from, to, error);
    else if (bfs::exists(to) || (!copyFileToFreeName(from, to, error) && error == boost::system::errc::file_exists)) {
      AppLogMgr::appLog(AppLogMgr::eTrace,
                        text(L"File not copied from %1% to %2% as it already exist at that location"));
      return true;
    }
    // The exception carries both paths into the log entry that runFileOperation writes.
    if (error) throw bfs::filesystem_error("copy_file", from, to, error);
    AppLogMgr::appLog(AppLogMgr::eTrace, text(L"Copied file from %1% to %2%"));
    return true;
  });
}

bool copyDirectoryRecursively(bfs::path from, bfs::path to) {
  return runFileOperation("Qv::Utility::copyDirectoryRecursively", L"Failed while copying directory", [&] {
    boost::system::error_code error;
    // These tests must come before remove_all: if `to` were "D:/a" and `from` "D:/a/b", removing
    // the target would delete the source. The error argument makes a missing source answer false
    // instead of throwing.
    if (to.empty() || !bfs::is_directory(from, error) || foldersOverlap(from, to)) return false;
    bfs::remove_all(to);
    copyTree(from, to);
    return true;
  });
}

bool createDirectories(bfs::path path) {
  return runFileOperation("Qv::Utility::createDirectories",
                          formatText(L"Failed while creating directory at %1%", path.wstring()), [&] {
                            // Its result is ignored, because it is also false when the folder
                            // exists already, which counts as success here.
                            bfs::create_directories(path);
                            return true;
                          });
}

std::string readPropertiesStream(const std::wstring& packagePath, Status& status) {
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(packagePath, status);
  const IBinaryReadStream* const stream =
      package ? DocManifestStreamCreator(package->getRoot()).openPropertyStream() : nullptr;
  std::string text;
  try {
    // A package without a property stream gives an empty text and adds no error here.
    if (!stream || read(stream, text)) return text;
  } catch (const std::exception&) {
    text.clear();
  }
  status.addError(L"Failed to read Properties Stream.");
  return text;
}

void writePropertiesStream(const std::wstring& packagePath, const std::string& properties, Status& status) {
  QV_CHECK(OS::platformIsUIThread());
  ClosedFileEditor editor(packagePath);
  QV_CHECK(!editor.isOpen() || status.isOk(), "status.isOk()");
  editor.setProperties(properties);
  QV_CHECK(editor.commit(), editor.isOpen() ? "status.isOk()" : "false");
  // Added after the commit, so that the caller also gets what the commit reported.
  status += editor.status();
}
}
