#include "DataModel/Document/TextCommands/DocumentCommands.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Samples/AssetTypeFinder.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/MultiThread/DocumentSaver.h"
#include "DataModel/Utility/TextCommandUtility.h"

#include <map>
#include <optional>

namespace Qv::DocumentCommands {
namespace {
// Sets the path of the document for one save. This marks the document as changed and gives all its assets new
// revisions.
class Move {
public:
  Move(Document* document, const std::wstring& path)
      : m_pDocument(document),
        m_formerPath(document->absolutePath()),
        m_formerName(document->impl()->documentName()),
        m_formerDescription(document->impl()->description()),
        m_formerVersion(document->impl()->currentVersion()),
        m_bWasClean(!document->isDirty(/*askAdapters*/ true) && !document->isSmudge()) {
    for (unsigned i = 0; i < document->allAssets(); ++i)
      m_formerRevisions[document->allAsset(i)] = document->allAsset(i)->impl()->revisionGuid();
    document->path(path);
    m_changeStamp = document->impl()->changeStamp();
  }

  // Restores the old path, and also the marks, unless a receiver of the save's events has changed the document
  // meanwhile.
  void takeBack() const {
    if (m_formerPath.empty()) return takePathAway();
    DocumentImpl* const document = m_pDocument->impl();
    const bool isClean = m_bWasClean && document->changeStamp() == m_changeStamp;
    document->path(m_formerPath, /*dirtying*/ !isClean);
    if (!isClean) return;
    document->clearChange(/*newVersion*/ false);
    document->currentVersion(m_formerVersion);
    for (unsigned i = 0; i < m_pDocument->allAssets(); ++i)
      if (const auto former = m_formerRevisions.find(m_pDocument->allAsset(i)); former != m_formerRevisions.end())
        former->first->impl()->revisionGuid(former->second);
  }

private:
  void takePathAway() const {
    DocumentImpl* const document = m_pDocument->impl();
    m_pDocument->clearPath();
    document->description(m_formerDescription);
    if (!document->nameFromPath()) return;
    document->documentName(m_formerName);
    document->nameFromPath(true);  // the call before has reset this flag
  }

  Document* const m_pDocument;
  const std::wstring m_formerPath;
  const std::wstring m_formerName;
  const std::wstring m_formerDescription;
  const boost::uuids::uuid m_formerVersion;
  const bool m_bWasClean;
  std::map<Asset*, boost::uuids::uuid> m_formerRevisions;
  std::uint64_t m_changeStamp = 0;
};
}

Document* create(const TextCommandParameters& parameters) {
  const AssetTypeFinder finder(parameters, 0);
  if (!finder.assetType()) throw Exception(L"No matching asset type found");
  Status status;
  Document* const document = DocumentMgr::get()->create(finder.assetType(), status, L"");
  if (!document) throw Exception(status.toString());
  if (document->activeAsset()) document->activeAsset()->initDefaultSegments();
  return document;
}

TextCommandResult save(Document* document, const std::wstring& path, const TextCommandParameters& parameters) {
  Utility::requireChangeable(document);
  const Document* const samePath =
      DocumentMgr::get()->impl()->document(path.empty() ? document->absolutePath() : path, /*asSpelled*/ true);
  if (samePath && samePath != document) return {1, L"A document has same path, you need to modify the path."};
  std::optional<Move> move;
  if (!path.empty() && !samePath) move.emplace(document, path);
  for (unsigned i = 0; parameters.hasFlag(L"DirtyAssets") && i < document->assets(); ++i)
    document->asset(i)->markDirty(/*newRevision*/ true);
  if (!document->activeAsset() && document->assets() != 0) document->activeAsset(document->asset(0u));

  Status status;
  DocumentSaver saver({document}, parameters.hasFlag(L"RunInBackground"), /*saveAsLatest*/ false);
  saver.save(status, nullptr);
  if (saver.isSaved()) return {status.exitCode(), status.isOk() ? L"Path: " + document->path() : status.toString()};
  if (move) move->takeBack();
  return {1, status.isOk() ? L"The save was cancelled" : status.toString()};
}

TextCommandResult closeAll() {
  Utility::requireAllUnused();
  if (!DocumentMgr::get()->impl()->closeAll()) return {1, L"Some documents are still in use"};
  return {};
}
}
