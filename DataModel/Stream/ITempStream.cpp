#include "DataModel/Stream/ITempStream.h"

#include "Platform/Base/Status.h"
#include "Platform/Streams/ZipPackage.h"
#include "Platform/Streams/ZipPart.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr std::size_t growBy = 524288;

std::unique_ptr<ZipPackage> createPackage(const std::wstring& path) {
  Status status;  // a package in memory has nothing that could fail
  return ZipPackage::create(path, status);
}
}

ITempStream::ITempStream(const std::wstring& packagePath, const std::wstring& partName)
    : m_pPackage(createPackage(packagePath)), m_pPart(m_pPackage->getRoot()->createPart(partName, 0, growBy)) {}
ITempStream::~ITempStream() = default;

void ITempStream::restartPart(uint64 position, std::size_t expectedSize) {
  m_pPackage->getRoot()->createPart(m_pPart->getName(), expectedSize, growBy);
  m_partStart = position;
}

uint64 ITempStream::currentPosition() const { return m_partStart + m_pPart->position(); }

int64 ITempStream::seek(int64 position) {
  m_pPart->seek(std::max(static_cast<uint64>(position), m_partStart) - m_partStart);
  return static_cast<int64>(currentPosition());
}

bool ITempStream::seekToEnd() { return m_partStart + m_pPart->seekToEnd() != 0; }

void ITempStream::mergeFrom(ITempStream* other) {
  m_pPart->seekToEnd();
  m_pPart->mergeFrom(other->m_pPart);
}
}
