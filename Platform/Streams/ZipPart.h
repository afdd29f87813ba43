#pragma once
// A part of a package: a stream of values. They are in memory, or still packed in the file from which the package was
// opened.
#include "Platform/Streams/Streams.h"
#include "Platform/Streams/ZipContent.h"
#include "Platform/Streams/ZipData.h"
#include "Platform/Streams/ZipSubStream.h"

#include <atomic>
#include <cstddef>

namespace Qv {
// One thread at a time may use a part. Its sub-streams may be read on different threads at once, and may outlive the
// part.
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
  void fail(std::exception_ptr reason);  // notes that something could not be written: the package can't be saved then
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
  // Any thread; does nothing if the part was written since it was saved.
  void moveToFile(const ZipContent& saved, const ZipContent& now);

  bool readBytes(void* to, std::size_t count, const char* what) const;
  bool readSlowly(void* to, std::size_t count, const char* what) const;
  bool writeBytes(const void* from, std::size_t count);
  bool writeSlowly(const void* from, std::size_t count);
  void load() const;
  void unpack(std::unique_lock<std::mutex>& contentLock) const;
  void finishReading() const;
  void makeRoom(unsigned long long end);

  // Reads that end before m_readEnd and writes up to m_writeEnd go straight to m_bytes. When the limit is zero, they
  // take the slow way, which looks at the content. Another thread may take the memory away only while m_readEnd is
  // zero.
  mutable unsigned long long m_position = 0;
  mutable unsigned char* m_bytes = nullptr;
  mutable std::atomic<unsigned long long> m_readEnd = 0;
  mutable std::atomic<unsigned long long> m_writeEnd = 0;
  std::atomic<unsigned long long> m_size = 0;
  std::atomic<bool> m_writing = false;
  mutable bool m_missed = false;  // whether a read has found nothing left; the next one throws
  // Whether others use the block, too; the next write then makes a new block.
  mutable std::atomic<bool> m_shared = false;
  std::size_t m_expectedSize = 0, m_growBy = 0;

  mutable std::mutex m_contentMutex;
  mutable ZipContent m_content;            // the member above has its size
  mutable std::weak_ptr<ZipBlock> m_lent;  // the unpacked bytes when only sub-streams still hold them
};
}
