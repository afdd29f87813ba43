#pragma once
// One named value of an entity, together with its member type.
#include "DataModel/Visitor/IVisitable.h"

#include <string>

namespace Qv {
class IReadStreamBase;
class IWriteStreamBase;
class JSONGetStream;
class JSONSetStream;
class MemberMetaType;
class XmlBulkStream;

class ValueHolder : public IVisitable {
public:
  ValueHolder(const std::string& name, MemberMetaType* meta, void* value);
  ValueHolder(const std::string& name, MemberMetaType* collection, MemberMetaType* element, void* vector);
  ~ValueHolder() override;  // deletes the value too
  ValueHolder(const ValueHolder&) = delete;
  ValueHolder& operator=(const ValueHolder&) = delete;

  static bool canHold(const MemberMetaType* type, const MemberMetaType* elementType);
  const std::string& name() const { return m_name; }
  void* value() const { return m_pValue; }
  MemberMetaType* meta() const { return m_pMeta; }
  MemberMetaType* elementMeta() const { return m_pElementMeta; }  // null unless the value is a vector

  // Read and write the name, the member types and the value. If the type is unknown here, the holder gets no value. In
  // binary streams, a type that the segment doesn't list ends the load with an exception.
  void load(const IReadStreamBase* stream, const VisitorContext& context);
  void save(IWriteStreamBase* stream, const VisitorContext& context);
  std::wstring toString() const;

  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext& context) override;
  void* identity() override { return this; }
  EType type() const override { return eValueHolder; }
  TemplatizedFunctions* templatizedFunctions() const override { return m_pTemplatizedFunctions; }

private:
  void loadXml(const XmlBulkStream* stream, const VisitorContext& context);
  void saveXml(XmlBulkStream* stream, const VisitorContext& context);
  void createValue();  // makes a value of the types that were read
  void destroyValue();

  std::string m_name;
  void* m_pValue = nullptr;
  MemberMetaType* m_pMeta = nullptr;
  MemberMetaType* m_pElementMeta = nullptr;
  TemplatizedFunctions* m_pTemplatizedFunctions = nullptr;  // Owned. Only for a vector.
};
}
