#pragma once
// Open or make the package file of a document.
#include <memory>

namespace Qv {
class Document;
class Status;
class ZipPackage;

class IPackageCreator {
public:
  virtual ~IPackageCreator();
  virtual std::unique_ptr<ZipPackage> create(Document*, Status&) = 0;  // null on failure
};

class OpenPackageCreator : public IPackageCreator {
public:
  std::unique_ptr<ZipPackage> create(Document*, Status&) override;
};

class SavePackageCreator : public IPackageCreator {
public:
  std::unique_ptr<ZipPackage> create(Document*, Status&) override;
};
}
