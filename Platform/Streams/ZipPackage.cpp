#include "Platform/Streams/ZipPackage.h"

namespace Qv {
ZipPackage::ZipPackage(const std::wstring& path)
    : m_treeMutex(std::make_shared<std::mutex>()), m_root(new ZipFolder(m_treeMutex, {})), m_path(path) {}

ZipPackage::~ZipPackage() = default;

std::unique_ptr<ZipPackage> ZipPackage::create(const std::wstring& path, Status&) {
  return std::unique_ptr<ZipPackage>(new ZipPackage(path));
}

ZipFolder* ZipPackage::getRoot() const { return m_root.get(); }
}
