#pragma once
// One persisted field of a class: its id, its type, and its position in an object.
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Visitor/IVisitable.h"

#include <cstdint>
#include <string>

namespace Qv {
class MemberMetaType;
class MemberSet;

class Member : public IVisitable {
public:
  // Most of these options decide which walks over an object include the member.
  enum EMemberOption : std::uint32_t {
    // Included in every walk. Without this option, a member is included only in the walks of eClone and eUndoRedo.
    ePersist = 1,
    eClone = 2,            // included in cloning, in copying an asset into a document, and in loading such a copy
    eSkipOnClone = 4,      // Not included in cloning. This is stronger than the other options.
    eNoFollowOnClone = 8,  // when the value is cloned, the entities to which it refers are not copied
    eUndoRedo = 16,        // included in undo, redo and abort
    eDataTraversal = 32,   // the data-traversal dump shows the inside of the value
    eRefToTransientAllowed = 64,  // a reference into a transient segment may be saved
    eInMigrationHelper = 128  // The member belongs to an older version. Its data is in the object's migration helper.
  };
  static constexpr std::uint32_t defaultOptions = ePersist | eClone | eUndoRedo | eDataTraversal;

  void deleteMe() { delete this; }
  const std::string& id() const { return m_id; }
  const std::string& scriptId() const { return m_scriptId; }
  std::uint64_t offsetToData() const { return m_offsetToData; }
  // The offset of the pointer to the implementation object; 0 when there is none.
  std::uint64_t offsetToImpl() const { return m_offsetToImpl; }
  const std::string& debugTypename() const { return m_debugTypename; }
  MemberMetaType* meta() const { return m_pMeta; }
  MemberSet* memberSet() const { return m_pMemberSet; }

  // Only for the registration, before the set is ready.
  void set(std::uint32_t bits);
  void clear(std::uint32_t bits);
  bool isSet(std::uint32_t bits) const { return (m_options & bits) == bits; }

  // The address of the member's data in the object that is being visited.
  void* realAddress(const VisitorContext& context) const;
  const void* data(const VisitorContext& context) const { return realAddress(context); }
  // For references: a function that tells whether an entity has the declared class. Null allows all entities.
  void acceptsTarget(TargetTest test) { m_acceptsTarget = test; }
  TargetTest targetTest() const { return m_acceptsTarget; }
  std::wstring toString() const;
  std::wstring toString(const VisitorContext& context) const;

  VisitorResult accept(Visitor* visitor, bool returnPass) override;
  void visitChildren(Visitor* visitor, const VisitorContext& context) override;
  void* identity() override { return this; }
  EType type() const override { return eMember; }
  TemplatizedFunctions* templatizedFunctions() const override { return m_pTemplatizedFunctions; }

private:
  friend class MemberSet;
  Member() = default;
  ~Member() override;
  void* findAddress(const VisitorContext& context) const;
  static Member* make(MemberSet* set, const std::string& id, const std::string& scriptId, std::uint64_t offsetToData,
                      const char* typeName, MemberMetaType* meta, TemplatizedFunctions* functions,
                      std::uint64_t offsetToImpl);

  MemberSet* m_pMemberSet = nullptr;
  std::string m_id;
  std::string m_scriptId;
  std::uint64_t m_offsetToData = 0;
  std::string m_debugTypename;
  MemberMetaType* m_pMeta = nullptr;
  TemplatizedFunctions* m_pTemplatizedFunctions = nullptr;  // owned
  std::uint64_t m_offsetToImpl = 0;
  std::uint32_t m_options = defaultOptions;
  TargetTest m_acceptsTarget = nullptr;
};
}
