/*
 * Creates, saves, opens and closes documents filled with sample entities. create() gives a
 * document its path but leaves the writing to save(), so a file exists for open() only after both.
 * open() leaves its document open in the DocumentMgr and returns nothing, and closeAll() is the
 * way to close it. An error status becomes an exception.
 */
#include "Bench/SampleDocuments.h"

#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

#include <stdexcept>

namespace Qv::Bench::SampleDocuments {
namespace {
void check(const Status& status) {
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
}
}

Document* create(unsigned int entities, const std::wstring& path) {
  Status status;
  Document* const document = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("OrvidaAssetType"), status, L"");
  check(status);
  // Chains of up to 256 entities, each with its last one as a root.
  SampleEntity::makeMany(document->activeAsset()->segment(SegmentType::eDesign), entities, 256);
  document->path(path);
  return document;
}

void save(Document* document) {
  Status status;
  document->save(status, nullptr);
  check(status);
}

void open(const std::wstring& path, unsigned int entities) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status, nullptr);
  check(status);
  Asset* const asset = document->activeAsset();
  asset->fullyInitializeIfNeeded(status);
  check(status);
  std::vector<StrongRef<Entity>> found;
  asset->segment(SegmentType::eDesign)->entities(found);
  // Reads a member of each entity. The numbers are remainders and thus not negative, so the count
  // matches if all entities are there.
  const auto isRead = [](const StrongRef<Entity>& entity) {
    return static_cast<const SampleEntity*>(entity.target())->number() >= 0;
  };
  if (std::count_if(found.begin(), found.end(), isRead) != entities) throw std::runtime_error("Entities are missing");
}

// Closing takes a document out of the list, so the first one is closed until none is left.
void closeAll() {
  while (DocumentMgr::get()->documents() != 0) DocumentMgr::get()->document(0)->close();
}
}
