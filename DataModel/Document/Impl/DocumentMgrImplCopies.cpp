// Writes assets to other places than the package of their own document.
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/AssetCopier.h"
#include "DataModel/Document/Impl/Writing/AutoSaveContext.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/ArchiveFolder.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// The documents that take part in a copy. Meanwhile nobody can close them or take them to another thread. It is an
// error if one of them is in the middle of a migration.
class CopiedDocuments {
public:
  // `path` is the path of the new file. Empty when no file is written.
  CopiedDocuments(const std::vector<Asset*>& assets, const std::wstring& path, Status& status) {
    for (const Asset* const asset : assets) add(asset->document(), path, status);
  }
  void add(Document* document, const std::wstring& path, Status& status) {
    if (!m_documents.insert(document).second) return;
    m_writing.emplace_back(document->impl());
    if (const std::wstring refusal = Occupation::refusalToWrite(Occupation::eCopy, document, path); !refusal.empty())
      return status.addError(refusal);
    document->impl()->noteOverwrittenFile();
    document->impl()->migrators().finish(status);
  }
  const std::set<const Document*>& documents() const { return m_documents; }

private:
  std::set<const Document*> m_documents;
  std::list<DocumentImpl::Writing> m_writing;
};
}

std::vector<Asset*> DocumentMgrImpl::_toBeCopiedSrcAssets(const std::vector<Asset*>& assets, bool includeHidden) {
  std::vector<Asset*> all;
  std::unordered_set<const Asset*> known;
  const auto add = [&](const std::vector<Asset*>& more) {
    for (Asset* const asset : more)
      if (known.insert(asset).second) all.push_back(asset);
  };
  add(assets);
  for (const Asset* const asset : assets) {
    std::vector<Asset*> hidden;
    if (includeHidden) asset->impl()->hiddenAssets(hidden, /*directOnly*/ false);
    add(hidden);
  }
  return all;
}

void DocumentMgrImpl::writeToDiskAsANewDocument(const std::vector<Asset*>& assets, DocumentType* type,
                                                const std::wstring& path, Status& status, bool includeHidden,
                                                bool dropXAssetRefsOutsideSave, bool omitLinks, const Document* whole) {
  const AutoSaveDisabler noAutoSave(nullptr);
  if (path.empty() || document(path, /*asSpelled*/ true))
    return status.addError(
        formatText(L"No copy can be written to \"%1%\": it is no path, or that of an open document.", path));
  const std::vector<Asset*> all = _toBeCopiedSrcAssets(assets, includeHidden);
  const SaveContext::AssetLocks locks(all);
  ScopedStatusMerger writing(status);
  const CopiedDocuments sources(all, path, writing);
  WriteToDiskSaveContext context(all, type, absolutePathOf(path));
  context.copyWhole(whole);
  context.setOmitLinks(omitLinks);
  context.setDropXAssetRefsOutsideSave(dropXAssetRefsOutsideSave);
  catchInto(writing, L"Got an unknown exception when saving document.", [&] {
    for (Asset* const asset : all)
      if (!writing.isError() && context.needsLoading(asset)) asset->fullyInitializeIfNeeded(writing);
  });
  for (const Document* const source : sources.documents())
    source->impl()->migrators().checkWriteAfterFailure(context.path(), writing);
  if (!writing.isError()) saveToDocument(&context, writing);
  if (!writing.isError() && !context.dropXAssetRefsOutsideSave()) ArchiveFolder::keepReferencedBy(all);
}

void DocumentMgrImpl::saveToDocument(WriteToDiskSaveContext* context, Status& status) {
  if (!QV_CHECK(context, "pSaveContext != NULL")) return;
  context->prepare(status);
  context->read(status);
  context->writePackage(status);
}

// ---- Backups ----

void DocumentMgrImpl::prepareBackup(AutoSaveContext& context, Status& status) { context.prepare(status); }
void DocumentMgrImpl::readBackup(AutoSaveContext& context, Status& status) { context.read(status); }

// ---- Into another document ----

std::vector<Asset*> DocumentMgrImpl::copyAssetsToDocument(const std::vector<Asset*>& assets, Document* target,
                                                          Status& status, bool includeHidden,
                                                          bool dropXAssetRefsOutsideCopy, bool copyBackReferenceLinks,
                                                          std::unique_ptr<AssetUuidGenerator> generator) {
  const AutoSaveDisabler noAutoSave(nullptr);
  const std::vector<Asset*> all = _toBeCopiedSrcAssets(assets, includeHidden);
  for (const Asset* const asset : all) {
    if (asset->isAddInMissing()) {
      status.addError(formatText(L"The asset %1% can't be copied: an add-in that it needs is missing", asset->name()));
      return {};
    }
    if (QV_CHECK(!asset->impl()->lacksSegments(), "false")) continue;
    status.addError(formatText(StringTable::getLocalizedString(
                                   "QvDataModel", "Asset not fully loaded",
                                   "The asset %1% is not fully loaded. Please call fullyInitializeIfNeeded() on it."),
                               asset->name()));
    return {};
  }
  ScopedStatusMerger copying(status);
  CopiedDocuments documents(all, /*path*/ {}, copying);
  for (const Document* const source : documents.documents())
    if (source != target) copying += source->impl()->migrators().failure();
  documents.add(target, /*path*/ {}, copying);
  if (const std::wstring refusal = Occupation::refusal(Occupation::eEdit, target); !refusal.empty())
    copying.addError(refusal);
  // Done before the copy, since the copied assets need no migration.
  if (!copying.isError()) target->impl()->migrators().runIfNeeded(copying, /*force*/ true);
  AssetCopier copier(all, target);
  if (all.empty() || copying.isError() ||
      !copier.copy(dropXAssetRefsOutsideCopy, copyBackReferenceLinks, std::move(generator), copying))
    return {};
  std::vector<Asset*> copies;
  for (const Asset* const asset : assets) copies.push_back(copier.copyOf(asset));
  return copies;
}
}
