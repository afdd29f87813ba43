#include "DataModel/Stream/ITempStream.h"

#include "Platform/Base/Status.h"
#include "Platform/Streams/ZipPackage.h"
#include "Platform/Streams/ZipPart.h"

namespace Qv {
namespace {
std::unique_ptr<ZipPackage> createPackage(const std::wstring& path) {
  Status status;  // a package in memory has nothing that could fail
  return ZipPackage::create(path, status);
}
}

ITempStream::ITempStream(const std::wstring& packagePath, const std::wstring& partName)
    : m_pPackage(createPackage(packagePath)),
      m_pPart(m_pPackage->getRoot()->createPart(partName, 0, /*growBy*/ 524288)) {}
ITempStream::~ITempStream() = default;

uint64 ITempStream::currentPosition() const { return m_pPart->position(); }
int64 ITempStream::seek(int64 position) { return static_cast<int64>(m_pPart->seek(static_cast<uint64>(position))); }
bool ITempStream::seekToEnd() { return m_pPart->seekToEnd() != 0; }
void ITempStream::mergeFrom(ITempStream* other) {
  m_pPart->seekToEnd();
  m_pPart->mergeFrom(other->m_pPart);
}
}
