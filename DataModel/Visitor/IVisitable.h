#pragma once
// The nodes of a walk over persisted data, and the result that a visitor returns for each of them.
#include <cstdint>

namespace Qv {
class TemplatizedFunctions;
class Visitor;
class VisitorContext;

class VisitorResult {
public:
  enum EResult : std::uint32_t {
    eSkipChildren = 1,  // on the way down: leaves out the children, and the visit of this node on the way back up
    eRevisit = 2        // visits the node once more, with the same path, after the top visitables
  };
  VisitorResult() = default;
  VisitorResult(EResult bits) : m_bits(bits) {}
  void set(EResult bits) { m_bits |= bits; }
  void clear(EResult bits) { m_bits &= ~static_cast<std::uint32_t>(bits); }
  bool isSet(EResult bits) const { return (m_bits & bits) == bits; }

private:
  std::uint32_t m_bits = 0;
};

class IVisitable {
public:
  enum EType : std::uint32_t {
    eEntity = 1,
    eMemberSet = 2,
    eMember = 4,
    eNestedMember = 8,
    eNameValueMap = 32,
    eValueHolder = 64
  };
  // The nodes that can hold a member's data.
  static constexpr std::uint32_t holders = eEntity | eMember | eNestedMember | eValueHolder;

  // Hands the node to the visitor's operation for its kind.
  virtual VisitorResult accept(Visitor* visitor, bool returnPass) = 0;
  // Calls Visitor::visit once for each child, always in the same order.
  virtual void visitChildren(Visitor* visitor, const VisitorContext& context) = 0;
  // The object that the node stands for.
  virtual void* identity() = 0;
  virtual EType type() const = 0;
  virtual ~IVisitable() = default;
  virtual TemplatizedFunctions* templatizedFunctions() const { return nullptr; }
  virtual bool needVisitedCheck() const { return false; }
};
}
