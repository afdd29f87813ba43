#pragma once
// The member type of a struct that is held by value and persisted member by member.
#include "DataModel/MemberSet/ClassMetaType.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "Platform/Objects/ApiObjects.h"

#include <cstdint>
#include <string>

namespace Qv {
class CloningContext;
class CloningStream;
class MigrationHelper;
class Segment;

// Values are walked, not read or written, here: each member does that through its own type. This class runs the steps
// around the members, base struct first, and picks the member set of the version that the value was stored with.
class ValueMetaType : public MemberMetaType, public ClassMetaType<ValueMetaType> {
public:
  const std::string& className() const { return m_className; }
  bool isPlain() const;       // holds neither references nor other structs, as far as is known
  bool mayStoreNothing();     // a value may take no byte in a stream
  bool visitsItself() const;  // its callback walks the members
  // Fills the set with the members that p shows, the first time only. For the constructors of the struct.
  void initializeMemberSetIfNeeded(void* p);
  void migratingMemberSetIfNeeded(void* p, std::uint32_t version, const VisitorContext& context);
  // Whether a callback of the struct or of a base struct asks for the hook.
  bool needsPostLoadSegment() const;
  bool needsPostClonePaste() const;
  void registerForLaterHooks(void* p, const VisitorContext& context);  // with the loader of the segment, if it has one
  void postLoadSegment(void* p, Segment* segment);
  void postClonePaste(void* p, Segment* segment, CloningStream* stream, CloningContext* cloning);
  void* queryMTInterface(void* p) { return doQueryMTInterface(p); }

protected:
  ValueMetaType(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                const std::string& className, const UniqueString* baseIdentifier, const std::string& addInIdentifier);
  ValueMetaType(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                const std::string& className, const std::string& addInIdentifier = {});

  void* doConstruct() override { return nullptr; }
  using MemberMetaType::doConstruct;
  void doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) override;
  void doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) override;
  void doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) override;
  std::wstring doToString(const void* p, const VisitorContext& context) override;
  void doPostLoad(void* p, const VisitorContext& context) override;
  void doPostSave(const void* p, const VisitorContext& context) override { onPostSave(p, context); }
  void doPostMigrate(void* p, const IReadStreamBase* stream, const VisitorContext& context) override;
  void doDestruct(void*) override {}
  bool doImplementJSON(void* p, const VisitorContext& context) override;
  bool doIncludeJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doStartGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doEndGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;

  // Each hook runs that of the base struct first, and then that of the callback.
  virtual void onPreLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onPostLoad(void* p, const VisitorContext& context);
  virtual void onPreSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onPostSave(const void* p, const VisitorContext& context);
  virtual EMigrationStatus onPostMigrate(void* p, std::uint32_t storedVersion, const VisitorContext& context);
  // Registers the members of the version, unless the struct's own constructor does.
  virtual void initializeMemberSet(std::uint32_t version, MemberSet* set, void* p, const VisitorContext& context);
  virtual void* doQueryMTInterface(void* p) { return p; }
  virtual void onMigratingMemberSet(void* p, std::uint32_t version, MemberSet* set, const VisitorContext& context);
  virtual MigrationHelper* doMigrationHelper(void* p);
  virtual void doCreateMigrationHelper(void* p, const VisitorContext& context);
  virtual bool doDeleteMigrationHelper(void* p, const VisitorContext& context);
  virtual void doMigratingVersion(void* p, std::uint32_t version, const VisitorContext& context);
  virtual std::uint32_t doMigratingVersion(void* p, const VisitorContext& context);

private:
  friend class MigrationDebugHelper;
  friend class MigratorImpl;
  void initializeMemberSetIfNeeded(void* p, const VisitorContext& context);
  void fillMemberSet(void* p, const VisitorContext& context);
  void prepareMigration(void* p, const VisitorContext& context);
  void visitStoredMemberSets(void* value, Visitor* visitor, const VisitorContext& context);
  std::uint32_t storedVersion(void* p, const VisitorContext& context);

  const std::string m_className;
  mutable Answer m_needsPostLoadSegment, m_needsPostClonePaste;
};
}
