#pragma once
// One element of a collection, or one half of a pair, while a visitor visits it. The object exists only during that
// visit.
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Visitor/IVisitable.h"

#include <cstdint>
#include <string>

namespace Qv {
class NestedMember : public IVisitable {
public:
  NestedMember(void* data, MemberMetaType* meta, TemplatizedFunctions* functions, bool isPairMember,
               std::uint32_t index, TargetTest acceptsTarget = nullptr)
      : m_pData(data),
        m_pMeta(meta),
        m_pTemplatizedFunctions(functions),
        m_bPairMember(isPairMember),
        m_index(index),
        m_acceptsTarget(acceptsTarget) {}
  NestedMember(void* data, MemberMetaType* meta, bool isPairMember, std::uint32_t index)
      : NestedMember(data, meta, nullptr, isPairMember, index) {}

  void visit(Visitor* visitor);  // does the whole visit: this node, its children, and the way back up
  void* data() const { return m_pData; }
  MemberMetaType* meta() const { return m_pMeta; }
  bool IsPairMember() const { return m_bPairMember; }
  std::uint32_t index() const { return m_index; }
  // For references: a function that tells whether an entity has the declared class. Null allows all entities.
  TargetTest targetTest() const { return m_acceptsTarget; }
  std::wstring toString() const;
  std::wstring toString(const VisitorContext& context) const;

  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext& context) override;
  void* identity() override { return m_pData; }
  EType type() const override { return eNestedMember; }
  TemplatizedFunctions* templatizedFunctions() const override { return m_pTemplatizedFunctions; }

private:
  void* m_pData;
  MemberMetaType* m_pMeta;
  TemplatizedFunctions* m_pTemplatizedFunctions;  // Set only for a collection inside a collection. Not owned.
  bool m_bPairMember;
  std::uint32_t m_index;
  TargetTest m_acceptsTarget;
};
}
