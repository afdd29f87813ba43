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
  // Take over the value, a heap object, unless the answer is false. Only vectors have an element type.
  bool store(const std::string& name, MemberMetaType* type, MemberMetaType* elementType, void* value, bool replace);
  bool addValue(const std::string& name, MemberMetaType* type, void* value);
  bool addValue(const std::string& name, MemberMetaType* vectorType, MemberMetaType* elementType, void* vector);
  // Takes over the value in any case, and deletes the one that had the name.
  void setValue(const std::string& name, MemberMetaType* type, void* value);
  // Null also for a value of another type.
  void* getValue(const std::string& name, const MemberMetaType* type, const MemberMetaType* elementType) const;
  void* getValue(const std::string& name, const MemberMetaType* type) const;  // a vector of any elements, too
  ValueHolder* holder(const std::string& name) const;                         // null: there is none
  bool deleteValue(const std::string& name);
  void clear();
  unsigned int size() const { return static_cast<unsigned int>(m_values.size()); }

  // load makes nameless values, which the visitor then reads; rekeyByName puts them under the names they have got.
  void load(const IReadStreamBase* stream, const VisitorContext& context);
  void rekeyByName();
  void save(IWriteStreamBase* stream, const VisitorContext& context);
  std::wstring toString() const;

  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext& context) override;
  void* identity() override { return this; }
  EType type() const override { return eNameValueMap; }

private:
  std::map<std::string, std::unique_ptr<ValueHolder>> m_values;
  std::vector<std::unique_ptr<ValueHolder>> m_loading;
  // Values that were read under a name in use. The load may still call their hooks.
  std::vector<std::unique_ptr<ValueHolder>> m_shadowed;
};
}
