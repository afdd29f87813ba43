#pragma once
// The member type of a struct that is held by value and persisted member by member.
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "Platform/Objects/ApiObjects.h"
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

namespace Qv {
class CloningContext;
class CloningStream;
class DataModelCallback;
class MigrationHelper;
class Segment;

// Values are walked, not read or written, here: each member does that through its own type. This class runs the steps
// around the members, base struct first, and picks the member set of the version that the value was stored with.
class ValueMetaType : public MemberMetaType {
public:
  ~ValueMetaType() override;
  // 0xFFFFFFFF and the current version: the current set. Others: null unless a migration has needed them.
  MemberSet* memberSet(std::uint32_t version) const;
  const std::string& className() const { return m_className; }
  void dataModelCallback(DataModelCallback* pCallback);  // not owned
  DataModelCallback* dataModelCallback() const { return m_pDataModelCallback; }
  ValueMetaType* baseType() const;  // null: no base struct

  bool isPlain() const;                     // holds neither references nor other structs, as far as is known
  // Fills the set with the members that p shows, the first time only. For the constructors of the struct.
  void initializeMemberSetIfNeeded(void* p);
  void migratingMemberSetIfNeeded(void* p, std::uint32_t version, const VisitorContext& context);
  // Whether a callback of the struct or of a base struct asks for the hook.
  bool needsPostLoadSegment() const;
  bool needsPostClonePaste() const;
  void postLoadSegment(void* p, Segment* pSegment);
  void postClonePaste(void* p, Segment* pSegment, CloningStream* pStream, CloningContext* pCloning);
  void* queryMTInterface(void* p) { return doQueryMTInterface(p); }

protected:
  ValueMetaType(const UniqueString* pIdentifier, const std::string& name, std::uint32_t version,
                const std::string& className, const UniqueString* pBaseIdentifier, const std::string& addInIdentifier);
  ValueMetaType(const UniqueString* pIdentifier, const std::string& name, std::uint32_t version,
                const std::string& className, const std::string& addInIdentifier = {});

  void* doConstruct() override { return nullptr; }
  using MemberMetaType::doConstruct;
  void doLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context) override;
  void doSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context) override;
  void doVisitChildren(void* p, Visitor* pVisitor, const VisitorContext& context) override;
  std::wstring doToString(const void* p, const VisitorContext& context) override;
  void doPostLoad(void* p, const VisitorContext& context) override { onPostLoad(p, context); }
  void doPostSave(const void* p, const VisitorContext& context) override { onPostSave(p, context); }
  void doPostMigrate(void* p, const IReadStreamBase* pStream, const VisitorContext& context) override;
  void doDestruct(void*) override {}
  bool doImplementJSON(void* p, const VisitorContext& context) override;
  bool doIncludeJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) override;
  void doStartGetJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) override;
  void doGetJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) override;
  void doEndGetJSON(void* p, JSONGetStream* pStream, const VisitorContext& context) override;
  void doSetJSON(void* p, JSONSetStream* pStream, const VisitorContext& context) override;

  // The hooks run the base struct's first, then the callback's.
  virtual void onPreLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context);
  virtual void onLoad(void* p, const IReadStreamBase* pStream, const VisitorContext& context);
  virtual void onPostLoad(void* p, const VisitorContext& context);
  virtual void onPreSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context);
  virtual void onSave(const void* p, IWriteStreamBase* pStream, const VisitorContext& context);
  virtual void onPostSave(const void* p, const VisitorContext& context);
  virtual EMigrationStatus onPostMigrate(void* p, std::uint32_t storedVersion, const VisitorContext& context);
  // Registers the members of the version, unless the struct's own constructor does.
  virtual void initializeMemberSet(std::uint32_t version, MemberSet* pSet, void* p, const VisitorContext& context);
  virtual void* doQueryMTInterface(void* p) { return p; }
  virtual void onMigratingMemberSet(void* p, std::uint32_t version, MemberSet* pSet, const VisitorContext& context);
  virtual MigrationHelper* doMigrationHelper(void* p);
  virtual void doCreateMigrationHelper(void* p, const VisitorContext& context);
  virtual bool doDeleteMigrationHelper(void* p, const VisitorContext& context);
  virtual void doMigratingVersion(void* p, std::uint32_t version, const VisitorContext& context);
  virtual std::uint32_t doMigratingVersion(void* p, const VisitorContext& context);

private:
  struct CachedNeed {
    std::atomic<bool> known = false;
    std::atomic<bool> value = false;
  };
  void initializeMemberSetIfNeeded(void* p, const VisitorContext& context);
  void fillMemberSet(void* p, const VisitorContext& context);
  void prepareMigration(void* p, const VisitorContext& context);
  bool cached(CachedNeed& need, bool (DataModelCallback::*should)() const, bool (ValueMetaType::*ask)() const) const;
  bool visitsItself() const;  // its callback walks the members
  bool hasCallbacks() const;  // in the whole chain
  std::uint32_t storedVersion(void* p, const VisitorContext& context);
  void registerForLaterHooks(void* p, const VisitorContext& context);

  struct OlderMemberSet {
    std::uint32_t version;
    MemberSet set;
    OlderMemberSet* pNext;
  };

  std::unique_ptr<MemberSet> m_pMemberSet;
  std::atomic<OlderMemberSet*> m_pOlderMemberSets = nullptr;  // grows under the current set's mutex, read without
  std::string m_className;
  DataModelCallback* m_pDataModelCallback = nullptr;
  mutable CachedNeed m_needsPostLoadSegment;
  mutable CachedNeed m_needsPostClonePaste;
  mutable CachedNeed m_hasCallbacks;
  mutable std::atomic<ValueMetaType*> m_pBaseType = nullptr;  // found once
};
}
