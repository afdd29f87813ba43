#pragma once
// The named values of an entity: values that its class doesn't declare.
#include "DataModel/entity/ValueHolder.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
// Read, written and visited in the byte order of the names. It owns its values.
//   map = n u32 (<= 100000), (name str, metaId str, [collection: elementMetaId str], value){n}
class NameValueMap : public IVisitable {
public:
  // The value is a heap object, taken over unless the name is in use (false).
  bool addValue(const std::string& name, MemberMetaType* pMeta, void* pValue);
  bool addValue(const std::string& name, MemberMetaType* pCollection, MemberMetaType* pElement, void* pVector);
  void setValue(const std::string& name, MemberMetaType* pMeta, void* pValue);  // always taken over
  void* getValue(const std::string& name, const MemberMetaType* pMeta) const;   // null also for another member type
  ValueHolder* holder(const std::string& name) const;                           // null: there is no such value
  bool deleteValue(const std::string& name);
  void clear() { m_values.clear(); }
  unsigned int size() const { return static_cast<unsigned int>(m_values.size()); }

  // load makes nameless values, which the visitor then reads; rekeyByName puts them under the names they have got.
  void load(const IReadStreamBase* pStream, const VisitorContext& context);
  void rekeyByName();
  void save(IWriteStreamBase* pStream, const VisitorContext& context);
  std::wstring toString() const;

  VisitorResult accept(Visitor* pVisitor, bool returnPass) override;
  void visitChildren(Visitor* pVisitor, const VisitorContext& context) override;
  void* identity() override { return this; }
  EType type() const override { return eNameValueMap; }

private:
  std::map<std::string, std::unique_ptr<ValueHolder>> m_values;
  std::vector<std::unique_ptr<ValueHolder>> m_loading;
};
}
