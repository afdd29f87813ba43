#pragma once
// A sample entity that has named values, and the command that makes three of them.
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class NameValueMapTestor : public Entity {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  explicit NameValueMapTestor(Segment* segment);
  const std::string& memberData() const { return m_memberData; }

protected:
  NameValueMapTestor(Segment* segment, uint64 id);
  ~NameValueMapTestor() override = default;
  std::wstring onToString() override { return L"NameValueMapTestor"; }
  QV_ENTITY_CLASS(NameValueMapTestor)

private:
  std::string m_memberData;
};
using NameValueMapTestorMetaType = ConcreteEntityMetaType<NameValueMapTestor>;

QV_TEXT_COMMAND(TextCmdTestHelperCreateNameValueMapTestor);
}
