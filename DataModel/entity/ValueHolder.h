#pragma once
// A named value of an entity, with the member type that knows how to handle it.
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
  ~ValueHolder() override;  // with the value
  ValueHolder(const ValueHolder&) = delete;
  ValueHolder& operator=(const ValueHolder&) = delete;

  static bool canHold(const MemberMetaType* type, const MemberMetaType* elementType);
  const std::string& name() const { return m_name; }
  void* value() const { return m_pValue; }
  MemberMetaType* meta() const { return m_pMeta; }
  MemberMetaType* elementMeta() const { return m_pElementMeta; }  // of a vector, else null

  // With name and member types, which decide how the value is read. An unknown type ends the load with an exception; in
  // XML only this value is left out, and the holder stays without a type.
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
  void createValue();  // of the types that were read
  void destroyValue();

  std::string m_name;
  void* m_pValue = nullptr;
  MemberMetaType* m_pMeta = nullptr;
  MemberMetaType* m_pElementMeta = nullptr;
  TemplatizedFunctions* m_pTemplatizedFunctions = nullptr;  // owned, of a vector
};
}
