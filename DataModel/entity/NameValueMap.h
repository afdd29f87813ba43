#pragma once
// The named values of an entity, which its class doesn't declare.
#include "DataModel/entity/ValueHolder.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
// Values are read, written and visited in the byte order of their names. The map owns the values.
//   map = n u32 (<= 100000), (name str, metaId str, [collection: elementMetaId str], value){n}
class NameValueMap : public IVisitable {
public:
  // These take ownership of the value, which must be a heap object, unless the result is false. Only vectors have an
  // element type.
  bool store(const std::string& name, MemberMetaType* type, MemberMetaType* elementType, void* value, bool replace);
  bool addValue(const std::string& name, MemberMetaType* type, void* value);
  bool addValue(const std::string& name, MemberMetaType* vectorType, MemberMetaType* elementType, void* vector);
  // Always takes ownership of the value, and deletes the former value of that name.
  void setValue(const std::string& name, MemberMetaType* type, void* value);
  // Null when there is no value with this name and type.
  void* getValue(const std::string& name, const MemberMetaType* type, const MemberMetaType* elementType) const;
  // For a vector, the type of the elements doesn't matter.
  void* getValue(const std::string& name, const MemberMetaType* type) const;
  ValueHolder* holder(const std::string& name) const;  // null when there is no such value
  bool deleteValue(const std::string& name);
  void clear();
  unsigned int size() const { return static_cast<unsigned int>(m_values.size()); }

  // load() makes holders without names, and the visitor then reads their names and values. After that, call
  // rekeyByName().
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
  // Values whose name was in use when they were read. They are kept because the load may still call their hooks.
  std::vector<std::unique_ptr<ValueHolder>> m_shadowed;
};
}
