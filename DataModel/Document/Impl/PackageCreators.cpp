/*
 * Supplies the zip package that belongs to a document's path. One creator opens the package that
 * is already there; the other makes a new one and then has all the document's assets drop their
 * cached zip folders before the package is handed to the caller.
 */
#include "DataModel/Document/Impl/PackageCreators.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/Status.h"

namespace Qv {
IPackageCreator::~IPackageCreator() = default;

std::unique_ptr<ZipPackage> OpenPackageCreator::create(Document* document, Status& status) {
  ScopedStatusMerger merger(status);
  return ZipPackage::open(document->path(), merger);
}

std::unique_ptr<ZipPackage> SavePackageCreator::create(Document* document, Status& status) {
  ScopedStatusMerger merger(status);
  auto package = ZipPackage::create(document->path(), merger);
  std::vector<Asset*> assets;
  document->impl()->collectAllAssets(assets);
  for (Asset* const asset : assets) asset->impl()->clearBlobFolderZipCaches();  // they name the replaced package
  return package;
}
}
