/*
 * Finds the local file behind a link and decides which file the link really opens: the original or
 * a copy of it. findOriginal() turns the stored path into an existing file according to the path
 * type, redirect() settles the resolved path, and accept() also records whether the link is up to
 * date. The three resolvers combine these steps and may rewrite the stored path on the way. An
 * empty string means "not found" in all the helpers, and time stamps are compared with the
 * original, not with the copy.
 */
#include "DataModel/Links/Impl/LocalPathLinkResolver.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Commands/Scripting.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Commands/Transcripts.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/Files.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
// False for a path from another system ("C:/", "//server"), which can't name a file here.
bool isRootedHere(const std::wstring& path) { return path.starts_with(L'/') && !path.starts_with(L"//"); }

// Turns a missing file into an empty path, so that callers have to test for only one kind of
// failure.
std::wstring ifFileExists(std::wstring path) { return LinkUtility::fileExists(path) ? path : std::wstring(); }

// Takes the path as relative to the document that holds the link, and gives a result only if a
// file exists there.
std::wstring findBesideBase(const LinkInfo& link, const std::wstring& relativePath) {
  boost::filesystem::path full;
  if (!PathInfo::getFullPathTo(link.fromPath(), relativePath, full)) return {};
  return ifFileExists(full.generic_wstring());
}

// Ignores the folder in the stored path. For "/old/lib/bolt.ovx" it looks for "bolt.ovx" beside
// the base document first, then in the search paths in their order. The first hit wins, so the
// order of the search paths matters when names repeat.
std::wstring findByName(const LinkInfo& link) {
  const std::wstring name = LinkUtility::fileName(link.toPath());
  if (name.empty()) return {};
  if (std::wstring beside = findBesideBase(link, name); !beside.empty()) return beside;
  for (const std::wstring& folder : GeneralSearchPathOptionGroup::searchPaths())
    if (std::wstring path = LinkUtility::absolutePath(folder + L'/' + name); LinkUtility::fileExists(path)) return path;
  return {};
}

// In a replayed or scripted session, a drawing uses the design of the same name in its own folder.
std::wstring findDesignOfDrawing(const LinkInfo& link) {
  // Any one of the three is enough: a transcript being recorded, text commands running or Python
  // running.
  const bool isScripted =
      TranscriptMgr::recording() || TextCommandMgr::runningTextCmds() || PythonManager::runningPython();
  if (!isScripted || !link.fromPath().ends_with(L".ovp") || !link.toPath().ends_with(L".ovx")) return {};
  return findBesideBase(link, LinkUtility::fileName(link.toPath()));
}

// Gives the time as decimal text, in the form in which links store it. The error code overload
// doesn't throw, so a missing or unreadable file yields an empty string.
std::wstring timeStampOfFile(const std::wstring& path) {
  boost::system::error_code error;
  const std::time_t time = boost::filesystem::last_write_time(path, error);
  return error ? std::wstring() : std::to_wstring(time);
}

// Whether the link leads to an open shared copy that is out of date. An open copy is never updated, even if the link's
// time stamp is current.
bool leadsToStaleCopy(const LinkInfo& link, const std::wstring& original) {
  // Only targets opened for reference outside XA and the cloud can be stale. The link must also
  // lead to the very file expected as the copy of this original, and that file must differ from it
  // in size or time.
  const Document* const target = link.toDocument();
  return target && target->openedForReference() && !target->openedForReferenceinXA() && !target->isCloud() &&
         link.resolvedToPath() == LinkUtility::expectedFileForReference(original) &&
         !hasSizeAndTimeOf(link.resolvedToPath(), original);
}

// Changes relativePath only on success, so a caller keeps its earlier value if no relative path
// can be formed.
bool relativeFromBase(const LinkInfo& link, const std::wstring& path, std::wstring& relativePath) {
  std::wstring relative = LinkUtility::relativePath(link.fromPath(), path);
  if (relative.empty()) return false;
  relativePath = std::move(relative);
  return true;
}
}

// A path rooted here is taken as it stands, even for a relative link. Other paths are searched
// beside the base for relative links and count as not found for absolute ones.
std::wstring LocalPathLinkResolver::findOriginal(const LinkInfo& link, LinkMgmtType::EPathType type) {
  if (type == LinkMgmtType::EPathType::eNoPath) return findByName(link);
  const std::wstring stored = link.toPath();
  if (isRootedHere(stored)) return ifFileExists(stored);
  return type == LinkMgmtType::EPathType::eRelative ? findBesideBase(link, stored) : std::wstring();
}

// Any difference counts, not just a later time: with "200" stored, a file put back to "100" is
// modified. If either time is unknown, the file counts as unmodified.
bool LocalPathLinkResolver::isLinkedFileModified(const std::wstring& timeStamp, const std::wstring& path) {
  if (timeStamp.empty()) return false;
  const std::wstring now = timeStampOfFile(path);
  return !now.empty() && now != timeStamp;
}

// If the open target of the link is the original or any copy of it, the link stays with that target.
bool LocalPathLinkResolver::redirect(LinkInfo& link, const std::wstring& original, std::wstring& fullPath) {
  if (original.empty()) return false;
  const Document* const target = link.status() == LinkMgmtType::ELinkStatus::eUnknown ? nullptr : link.toDocument();
  // Compares originals rather than opened files, so a target that is itself a copy still matches.
  if (target && LinkUtility::isSameFile(LinkUtility::originalPathOf(target), original)) {
    fullPath = link.resolvedToPath();
    return true;
  }
  // The link's resolved path is replaced only if the redirection succeeds. After a failure it
  // keeps its old value.
  if (!LinkUtility::redirectFileForReference(original, fullPath, LinkUtility::contextFolderNameDefault)) return false;
  link.resolvedToPath(fullPath);
  return true;
}

bool LocalPathLinkResolver::accept(LinkInfo& link, const std::wstring& original, std::wstring& fullPath) {
  // This must come first, since leadsToStaleCopy() reads the resolved path that redirect() may
  // just have set. If it fails, the up-to-date mark stays as it was.
  if (!redirect(link, original, fullPath)) return false;
  link.isLatestVersion(!isLinkedFileModified(link.timeStamp(), original) && !leadsToStaleCopy(link, original));
  return true;
}

// Checks the original, since an open copy isn't updated.
bool LocalPathLinkResolver::onLinkedFileModified(LinkPtr link) {
  std::wstring fullPath;
  return getFullPath(link, fullPath) && isLinkedFileModified(link->timeStamp(), findOriginal(*link, type()));
}

void LocalPathLinkResolver::onUpdateLinkToLatestVersion(LinkPtr link) {
  // The stamp comes from the original, as that is what isLinkedFileModified() is given later. If
  // the file can't be read, the old stamp stays.
  const std::wstring time = timeStampOfFile(findOriginal(*link, type()));
  if (!time.empty()) link->timeStamp(time);
}

// Two links are equivalent if their originals are the same file, even when they lead to different
// copies. Unless pathsOnly is set, their time stamps must match too. A link that can't be resolved
// is equivalent to nothing.
bool LocalPathLinkResolver::onIsLinkPathEquivalent(LinkPtr a, LinkPtr b, bool pathsOnly) {
  std::wstring fullPath;
  if (!getFullPath(a, fullPath) || !getFullPath(b, fullPath)) return false;
  return LinkUtility::isSameFile(findOriginal(*a, type()), findOriginal(*b, type())) &&
         (pathsOnly || a->timeStamp() == b->timeStamp());
}

bool AbsolutePathLinkResolver::onGetFullPath(LinkPtr link, std::wstring& path) {
  std::wstring original = findOriginal(*link, type());
  if (original.empty()) {
    // Tried only when the stored path names no file. The path found is stored in the link, so
    // later calls of findOriginal() find the design without this fallback.
    original = findDesignOfDrawing(*link);
    if (!original.empty()) link->toPath(original);
  }
  return accept(*link, original, path);
}

// Measures from the original, not from the copy that the link may open. The design of a drawing
// isn't searched here, so an absolute path that names no file gives false.
bool AbsolutePathLinkResolver::onGetRelativePath(LinkPtr link, std::wstring& path) {
  const std::wstring original = findOriginal(*link, type());
  std::wstring fullPath;
  return accept(*link, original, fullPath) && relativeFromBase(*link, original, path);
}

// Uses redirect() instead of accept(), so resolving such a link never changes its up-to-date mark.
bool NoPathLinkResolver::onGetFullPath(LinkPtr link, std::wstring& path) {
  return redirect(*link, findOriginal(*link, type()), path);
}

bool NoPathLinkResolver::onGetRelativePath(LinkPtr link, std::wstring& path) {
  std::wstring fullPath;
  if (!getFullPath(link, fullPath)) return false;
  // The file name is all that such a link needs, because findByName() looks at nothing else. The
  // path is set only after the file has been found.
  path = LinkUtility::fileName(link->toPath());
  return true;
}

// If the link was made while its document had no path, it has stored an absolute path. Now that can be made relative.
bool RelativePathLinkResolver::onGetFullPath(LinkPtr link, std::wstring& path) {
  const std::wstring original = findOriginal(*link, type());
  if (!accept(*link, original, path)) return false;
  // For a base "/jobs/a/top.ovp", the stored "/jobs/lib/x.ovx" becomes "../lib/x.ovx". This waits
  // until the link is accepted, so a link that fails keeps its absolute path. If no relative path
  // can be formed, the absolute one stays and the call still succeeds.
  if (std::wstring relative; isRootedHere(link->toPath()) && relativeFromBase(*link, original, relative))
    link->toPath(relative);
  return true;
}

bool RelativePathLinkResolver::onGetRelativePath(LinkPtr link, std::wstring& path) {
  std::wstring fullPath;
  // Resolving comes first because it may turn a stored absolute path into a relative one. A path
  // that is still rooted afterwards can't be returned as relative.
  if (!getFullPath(link, fullPath) || isRootedHere(link->toPath())) return false;
  path = link->toPath();
  return true;
}
}
