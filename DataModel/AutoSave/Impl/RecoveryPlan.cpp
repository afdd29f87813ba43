#include "DataModel/AutoSave/Impl/RecoveryPlan.h"

#include "DataModel/AutoSave/Impl/ContextFolder.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"

#include <algorithm>

namespace Qv {
namespace {
std::vector<AutoSavedFileInfo> copiesInContextOf(const AutoSavedFileInfo& record) {
  return ContextFolder::readCopies(RecoveryFolder(), record.contextFolderName());
}

// Whether the file has all that the copy has. A save lists the version of its document's copies among the earlier
// versions of the file. Another document may have saved the file too, after this one had been taken into a context.
// Then a copy without changes holds nothing new.
bool isContained(const AutoSavedFileInfo& record, const std::wstring& path) {
  ClosedFileEditor copyFile(record.autoSavedFile()), file(path);
  const DocumentManifest *const copy = copyFile.anyManifest(), *const saved = file.anyManifest();
  if (!copy || !saved) return false;
  const auto& ofCopy = copy->m_previousVersions;
  const auto& ofFile = saved->m_previousVersions;
  if (std::ranges::count(ofFile, copy->m_versionGuid) != 0) return true;
  return !record.hasUnsavedChanges() && ofFile.size() > ofCopy.size() &&
         std::equal(ofCopy.begin(), ofCopy.end(), ofFile.begin());
}

std::vector<std::shared_ptr<LinkInfo>> linksOf(const std::wstring& path) {
  std::vector<std::shared_ptr<LinkInfo>> links;
  if (LinkMgr::readLinksFromDisk(path, links)) return links;
  ClosedFileEditor file(path);  // the file may be in XML
  const DocumentManifest* const manifest = file.anyManifest();
  if (!manifest) return links;
  for (const auto& [link, useCount] : manifest->m_links) {
    link->fromPath(LinkUtility::realPath(path));
    links.push_back(link);
  }
  return links;
}
}

std::wstring RecoveryPlan::supersedingFile(const AutoSavedFileInfo& record) {
  for (const std::wstring& path : {record.oriSourceFile(), RecoveryFolder::newPathOf(record.autoSavedFile())})
    if (LinkUtility::fileExists(path) && isContained(record, path)) return path;
  return {};
}

bool RecoveryPlan::isWholeSuperseded(const AutoSavedFileInfo& record) {
  const auto isSuperseded = [](const AutoSavedFileInfo& one) { return !supersedingFile(one).empty(); };
  return isSuperseded(record) && std::ranges::all_of(copiesInContextOf(record), isSuperseded);
}

bool RecoveryPlan::holdsOtherWork(const AutoSavedFileInfo& record) {
  return std::ranges::any_of(copiesInContextOf(record), [](const AutoSavedFileInfo& one) {
    return one.hasUnsavedChanges() && supersedingFile(one).empty();
  });
}

bool RecoveryPlan::isAsItsFile(const AutoSavedFileInfo& record) {
  const std::wstring& source = record.oriSourceFile();
  return !record.hasUnsavedChanges() && record.contextFolderName().empty() &&
         LinkUtility::getContextFolderFilePath(source).empty() && LinkUtility::fileExists(source);
}

RecoveryPlan::RecoveryPlan(const std::vector<AutoSavedFileInfo>& available) {
  for (const AutoSavedFileInfo& record : available) enter(record);
}

std::vector<RecoveryPlan::Copy> RecoveryPlan::take(const AutoSavedFileInfo& wanted) {
  enter(wanted);
  m_visited.clear();
  std::vector<Copy> copies;
  std::vector<std::wstring> mainCopies{wanted.autoSavedFile()};
  for (std::size_t i = 0; i < mainCopies.size(); ++i)
    for (const std::wstring& file : walkFrom(mainCopies[i], [this](const auto& above) { return filesBelow(above); })) {
      const auto copy = m_available.extract(file);
      if (!copy) continue;
      mainCopies.push_back(copy.mapped().mainCopy);
      copies.push_back(std::move(copy.mapped()));
    }
  return copies;
}

// Of several copies of one file, the newest comes first and gets the path, unless it holds no more than the file.
void RecoveryPlan::enter(const AutoSavedFileInfo& mainRecord) {
  const std::wstring& mainCopy = mainRecord.autoSavedFile();
  const auto add = [&](const AutoSavedFileInfo& record) {
    const std::wstring& source = record.oriSourceFile();
    m_available.emplace(record.autoSavedFile(), Copy{record, mainCopy});
    if (source.empty()) return;
    std::wstring& first =
        m_copiesBySource.emplace(DocumentMgrImpl::fileKey(source), record.autoSavedFile()).first->second;
    const auto known = m_available.find(first);
    if (!isAsItsFile(record) && known != m_available.end() && isAsItsFile(known->second.record))
      first = record.autoSavedFile();
  };
  if (m_available.contains(mainCopy)) return;
  add(mainRecord);
  std::vector<AutoSavedFileInfo> inContext = copiesInContextOf(mainRecord);
  for (const AutoSavedFileInfo& record : inContext) m_inContextFolder[mainCopy].push_back(record.autoSavedFile());
  // One of them may be an older copy of a part that could not be recovered before.
  std::ranges::stable_sort(inContext,
                           [](const auto& a, const auto& b) { return a.fileSavedTime() > b.fileSavedTime(); });
  for (const AutoSavedFileInfo& record : inContext) add(record);
}

// The files that have to be open before the given file or copy. If one of these files has a copy, the copy is returned
// in its place.
std::vector<std::wstring> RecoveryPlan::filesBelow(const std::wstring& file) {
  if (!m_visited.insert(file).second) return {};
  std::vector<std::wstring> files = m_inContextFolder[file];
  if (const auto copy = m_available.find(file); copy != m_available.end())
    if (const std::wstring& source = copy->second.record.oriSourceFile(); !source.empty())
      files.push_back(m_copiesBySource.at(DocumentMgrImpl::fileKey(source)));
  for (const std::shared_ptr<LinkInfo>& link : linksOf(file)) {
    if (link->linkType() < LinkMgmtType::ELinkType::eAssociative) continue;
    const std::wstring target = link->fullToPath();
    const auto copy = m_copiesBySource.find(DocumentMgrImpl::fileKey(target));
    const bool isCopied = copy != m_copiesBySource.end();
    // A document that was recovered after an earlier crash may never have been saved. Then only its copy can be opened.
    const bool opensOriginal =
        LinkUtility::fileExists(target) ? LinkUtility::expectedFileForReference(target) == target : isCopied;
    if (opensOriginal) files.push_back(isCopied ? copy->second : target);
  }
  return files;
}
}
