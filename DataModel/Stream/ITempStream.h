#pragma once
// A package in memory with one part, in which the states of entities are kept. It is never saved.
#include "Platform/Streams/Streams.h"

#include <memory>
#include <string>

namespace Qv {
class Object;
class Segment;
class ZipPackage;
class ZipPart;

class ITempStream {
protected:
  ITempStream(const std::wstring& packagePath, const std::wstring& partName);
  virtual ~ITempStream();

private:
  virtual bool onCache(const Object* object) = 0;
  virtual bool onRestore(Segment* segment, uint64 position) = 0;
  virtual bool onRestore(Object* object, uint64 position) = 0;

public:
  ITempStream(const ITempStream&) = delete;
  ITempStream& operator=(const ITempStream&) = delete;
  void destroy() { delete this; }

  // Appends the present state of the object. To restore this state later, remember the currentPosition() before the
  // call.
  bool cache(const Object* object) { return onCache(object); }
  bool restore(Segment* segment, uint64 position) { return onRestore(segment, position); }
  bool restore(Object* object, uint64 position) { return onRestore(object, position); }

  uint64 currentPosition() const;
  int64 seek(int64 position);
  bool seekToEnd();  // false: the stream is empty
  void mergeFrom(ITempStream* other);

protected:
  ZipPackage* package() const { return m_pPackage.get(); }
  ZipPart* part() const { return m_pPart; }
  // The position of the part's first byte. A subclass may empty the part, and has to keep elsewhere what lay before
  // this position.
  uint64 partStart() const { return m_partStart; }
  void restartPart(uint64 position, std::size_t expectedSize);

private:
  std::unique_ptr<ZipPackage> m_pPackage;
  ZipPart* m_pPart;
  uint64 m_partStart = 0;
};
}
