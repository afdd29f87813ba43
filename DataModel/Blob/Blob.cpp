/*
 * Links a blob to its folder or part and to the list of its owner, and undoes these links when the
 * blob is destroyed. Every constructor ends in join(), which picks the list that the destructor
 * and moveTo() later use. A folder or part points back to its blob, so both sides must change
 * together. Saving first asks whether the blob is dirty, then hands the work to the serializer.
 */
#include "DataModel/Blob/Blob.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Blob/BlobFolder.h"
#include "DataModel/Blob/BlobMgr.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/UniqueString.h"

namespace Qv {
namespace {
// A failed lookup is logged but doesn't stop the construction. The blob then has a null
// serializer, and save() falls back to saveWithoutSerializer().
const BlobSerializer* findSerializer(const std::string& key, const char* missing) {
  const BlobSerializer* const serializer = BlobMgr::get()->blobSerializer(key);
  if (!QV_CHECK(serializer, "false")) AppLogMgr::appLogEx(AppLogMgr::eFailure, missing + key, "Qv::Blob::Blob");
  return serializer;
}

std::string keyOf(const BlobFolder* folder) {
  // Takes the name up to its first point, so "Data.x" gives "data". Without a point, find()
  // returns npos and the whole name is used.
  return foldedCase(ToHString(folder->name().substr(0, folder->name().find(L'.'))));
}
}

std::atomic<std::int32_t> Blob::s_nObjectCount = 0;

Blob::Blob(Asset* asset, BlobFolder* folder)
    : Blob(asset, folder, findSerializer(keyOf(folder), "Could not find blob serializer for filename: ")) {}

Blob::Blob(Asset* asset, BlobFolder* folder, const BlobSerializer* serializer)
    : m_pAsset(asset), m_pBlobFolder(folder), m_pSerializer(serializer) {
  // The former blob isn't deleted, only cut off. Otherwise its destructor would later clear the
  // folder's pointer to this new blob.
  if (folder->m_pBlob) folder->m_pBlob->m_pBlobFolder = nullptr;
  folder->m_pBlob = this;
  join(*folder);
}

Blob::Blob(Asset* asset, BlobPart* part)
    : Blob(asset, part, findSerializer(part->identifier(), "Could not find blob serializer for extension: ")) {}

Blob::Blob(Asset* asset, BlobPart* part, const BlobSerializer* serializer)
    : m_pAsset(asset), m_pSerializer(serializer) {
  QV_CHECK(!part->blob(), "pBlobPart->blob() == NULL");
  blobPart(part);
  join(*part->folder());
}

void Blob::join(const IBlobFolder& folder) {
  if (!m_pAsset) m_pCloningStream = folder.cloningStream();
  QV_CHECK(m_pAsset || m_pCloningStream, "m_pCloningStream");
  m_pLists = &folder.lists();
  m_pLists->_add(this);
}

// The blob must leave its old list before m_pLists changes, since m_place is its position in that
// list. The target folder should have no blob: its pointer is overwritten without telling the
// former one.
void Blob::moveTo(BlobLists& lists, BlobFolder* folder) {
  if (m_pBlobFolder) m_pBlobFolder->m_pBlob = nullptr;
  m_pBlobFolder = folder;
  if (folder) folder->m_pBlob = this;
  m_pLists->_remove(this);
  m_pLists = &lists;
  lists._add(this);
}

Blob::~Blob() {
  // Clearing the owner's pointer keeps its destructor from deleting this blob a second time.
  if (m_pBlobPart) m_pBlobPart->m_pBlob = nullptr;
  if (m_pBlobFolder) m_pBlobFolder->m_pBlob = nullptr;
  m_pLists->_remove(this);
}

bool Blob::isDirtyForSave(bool) const { return true; }
bool Blob::isDirtyForAutoSave(bool) const { return true; }

Asset* Blob::asset() const {
  QV_CHECK(m_pAsset);
  return m_pAsset;
}

// Reads m_pAsset directly, because asset() checks for null and a blob in a cloning stream has no
// asset.
Document* Blob::document() const { return m_pAsset ? m_pAsset->document() : nullptr; }

// Connects blob and part in both directions. So when one of them is destroyed, it can clear the other's pointer to it.
void Blob::blobPart(BlobPart* part) {
  if (!QV_CHECK(part, "pBlobPart != NULL") || !QV_CHECK(!m_pBlobPart, "m_pBlobPart == NULL")) return;
  if (part->m_pBlob) part->m_pBlob->m_pBlobPart = nullptr;
  part->m_pBlob = this;
  m_pBlobPart = part;
}

bool Blob::existsOnDisk() const {
  if (!QV_CHECK(m_pBlobFolder || m_pBlobPart, "m_pBlobFolder != NULL || m_pBlobPart != NULL")) return false;
  return m_pBlobPart ? m_pBlobPart->isStored() : m_pBlobFolder->existsOnDisk();
}

void Blob::save(Status& status) {
  static const UniqueString* const timer = UniqueString::find("Qv::Blob::save", true);
  const Clock clock(timer);
  if (!QV_CHECK(m_pBlobPart || m_pBlobFolder)) return;
  // An auto-save asks its own dirty test. A copy into another document asks none, because that
  // document begins without blobs and needs even the unchanged ones. A blob in a cloning stream
  // takes the normal test.
  if (m_pAsset && m_pAsset->isAutoSaving()) {
    if (!isDirtyForAutoSave(/*choosing*/ false)) return;
  } else if (!m_pAsset || !m_pAsset->isCopyingToDocument()) {
    if (!isDirtyForSave(/*choosing*/ false)) return;
  }
  if (m_pSerializer)
    m_pSerializer->save(this, status);
  else
    saveWithoutSerializer(status);
}

std::wstring Blob::toString() const {
  return formatText(L"Blob Path: %1%, SerializerIdentifier: %2%, ExistsOnDisk: %3%",
                    m_pBlobPart ? m_pBlobPart->pathWithFolder() : std::wstring(),
                    m_pSerializer ? m_pSerializer->identifier()->name() : std::string(), existsOnDisk());
}
}
