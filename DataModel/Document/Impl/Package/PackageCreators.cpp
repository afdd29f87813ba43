/*
 * Opens or creates the zip package at the document's absolute path, and passes the zip layer a
 * status merger built on the caller's status, through which failures are reported.
 */
#include "DataModel/Document/Impl/Package/PackageCreators.h"

#include "DataModel/Document/Document.h"
#include "Platform/Base/Status.h"
#include "Platform/Streams/ZipPackage.h"

namespace Qv {
IPackageCreator::~IPackageCreator() = default;

std::unique_ptr<ZipPackage> OpenPackageCreator::create(Document* document, Status& status) {
  ScopedStatusMerger merger(status);
  return ZipPackage::open(document->absolutePath(), merger);
}

std::unique_ptr<ZipPackage> SavePackageCreator::create(Document* document, Status& status) {
  ScopedStatusMerger merger(status);
  return ZipPackage::create(document->absolutePath(), merger);
}
}
