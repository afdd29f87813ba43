#pragma once
// A part of a package: a stream of values, in memory or still packed in the file it was opened from.
#include "Platform/Streams/Streams.h"
#include "Platform/Streams/ZipContent.h"
#include "Platform/Streams/ZipData.h"
#include "Platform/Streams/ZipSubStream.h"

#include <atomic>
#include <cstddef>

namespace Qv {
// Used by one thread at a time. Sub-streams may be read on different threads at once, and outlive the part.
class ZipPart final : public ZipData, public IBinaryReadStream, public IBinaryWriteStream {
public:  // reading and writing share one position
  ~ZipPart() override;
  bool mergeFrom(ZipPart* other);  // appends the other's bytes
  ZipContent content() const;      // any thread
  bool binaryFormat() const override { return true; }
  bool eof() const override;
  unsigned long long position() const override { return m_position; }
  unsigned long long size() const override;
  unsigned long long seek(unsigned long long fromStart) const override;
  unsigned long long seekToEnd() const override;
  ZipSubStream* subStream(unsigned long long start, unsigned long long length) const override;
  void flush() override {}
  void fail(std::exception_ptr reason);  // something could not be written: the package can't be saved
  using IBinaryReadStream::read;         // the long forms
  using IBinaryWriteStream::write;
#define X(T)                                                \
  bool read(T* values, unsigned int count) const override;  \
  bool read(T& value) const override;                       \
  bool write(const T* values, unsigned int count) override; \
  bool write(const T& value) override;
  QV_STREAM_TYPES(X)
#undef X

private:
  friend class ZipFolder;
  friend class ZipPackage;
  ZipPart(std::shared_ptr<std::mutex> treeMutex, const std::wstring& name) : ZipData(std::move(treeMutex), name) {}

  void refill(std::size_t expectedSize, std::size_t growBy);
  void refill(ZipContent content);
  void moveToFile(const ZipContent& saved, const ZipContent& now);  // any thread; not if written since it was saved

  bool readBytes(void* to, std::size_t count, const char* what) const;
  bool readSlowly(void* to, std::size_t count, const char* what) const;
  bool writeBytes(const void* from, std::size_t count);
  bool writeSlowly(const void* from, std::size_t count);
  void load() const;
  void unpack(std::unique_lock<std::mutex>& contentLock) const;
  void finishReading() const;
  void makeRoom(unsigned long long end);

  // Reads that end before m_readEnd and writes up to m_writeEnd go straight to m_bytes. Zero sends them the slow way,
  // which looks at the content; only while m_readEnd is zero may another thread take the memory away.
  mutable unsigned long long m_position = 0;
  mutable unsigned char* m_bytes = nullptr;
  mutable std::atomic<unsigned long long> m_readEnd = 0;
  mutable std::atomic<unsigned long long> m_writeEnd = 0;
  std::atomic<unsigned long long> m_size = 0;
  std::atomic<bool> m_writing = false;
  mutable bool m_missed = false;               // a read found nothing left; the next one throws
  mutable std::atomic<bool> m_shared = false;  // others see the block: write to a new one
  std::size_t m_expectedSize = 0, m_growBy = 0;

  mutable std::mutex m_contentMutex;
  mutable ZipContent m_content;            // its size stands above
  mutable std::weak_ptr<ZipBlock> m_lent;  // unpacked bytes that only sub-streams still hold
};
}
