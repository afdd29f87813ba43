#pragma once
// An application's entity whose bytes lie in a blob, inside the package or beside it. It keeps them in memory too, so
// they are undone and pasted like any member.
#include "DataModel/Blob/BlobSerializerTrigger.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <string>

namespace Qv::WholeTests {
class Mesh : public BlobSerializerTrigger {
  QV_ENTITY_CLASS(Mesh)

public:
  static StrongRefCreator<Mesh> make(Segment*, bool external);
  const std::string& bytes() const { return m_bytes; }
  void bytes(const std::string&);

private:
  explicit Mesh(Segment*);
  Mesh(Segment*, uint64 id);
  std::wstring onToString() override { return {}; }
  void prepareSave();
  void load();

  std::string m_bytes;
  bool m_bExternal = false;
};

std::string readFile(const std::wstring& path);  // "?" when there is none
}
