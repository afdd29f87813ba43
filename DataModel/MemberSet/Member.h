#pragma once
// One persisted field of a class: its id, its type, and where it lies inside an object.
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Visitor/IVisitable.h"

#include <cstdint>
#include <string>

namespace Qv {
class MemberMetaType;
class MemberSet;

class Member : public IVisitable {
public:
  enum EMemberOption : std::uint32_t {
    // A member without ePersist takes part only in the walks for which eClone or eUndoRedo is set.
    ePersist = 1,                 // part of every walk
    eClone = 2,                   // walked while cloning, copying an asset into a document or loading a copy
    eSkipOnClone = 4,             // never walked while cloning
    eNoFollowOnClone = 8,         // while cloning the value is written, what it refers to is not copied
    eUndoRedo = 16,               // walked during undo, redo and abort
    eDataTraversal = 32,          // the data-traversal dump descends into the value
    eRefToTransientAllowed = 64,  // a reference into a transient segment may be saved
    eInMigrationHelper = 128      // of an older version; its data lies in the helper of the object
  };
  static constexpr std::uint32_t defaultOptions = ePersist | eClone | eUndoRedo | eDataTraversal;

  void deleteMe() { delete this; }
  const std::string& id() const { return m_id; }
  const std::string& scriptId() const { return m_scriptId; }
  std::uint64_t offsetToData() const { return m_offsetToData; }
  std::uint64_t offsetToImpl() const { return m_offsetToImpl; }  // of the pointer to the implementation; 0: none
  const std::string& debugTypename() const { return m_debugTypename; }
  MemberMetaType* meta() const { return m_pMeta; }
  MemberSet* memberSet() const { return m_pMemberSet; }

  // For the registration only, before the set is ready.
  void set(std::uint32_t bits);
  void clear(std::uint32_t bits);
  bool isSet(std::uint32_t bits) const { return (m_options & bits) == bits; }

  // The member's data inside the object that the visit is in.
  void* realAddress(const VisitorContext& context) const;
  const void* data(const VisitorContext& context) const { return realAddress(context); }
  // For references: tells whether an entity is of the declared class. Null: any is.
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
