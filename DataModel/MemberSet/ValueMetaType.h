#pragma once
// The member type of a struct that is a member by value. Its own members are persisted one by one.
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

// The members of a struct are read and written through their own types. Before and after that, this class calls the
// hooks. The hooks of the base struct come first. This class also chooses the member set for the version in which the
// value was stored.
class ValueMetaType : public MemberMetaType, public ClassMetaType<ValueMetaType> {
public:
  const std::string& className() const { return m_className; }
  bool isPlain() const;       // true when the struct surely contains neither references nor other structs
  bool mayStoreNothing();     // true when a value may take no byte in a stream
  bool visitsItself() const;  // true when the callback of the struct visits the members
  // Fills the member set with the members of the value at p, if this is the first value. The constructors of the struct
  // call it.
  void initializeMemberSetIfNeeded(void* p);
  void migratingMemberSetIfNeeded(void* p, std::uint32_t version, const VisitorContext& context);
  // Whether a callback of the struct or of a base struct asks for this hook.
  bool needsPostLoadSegment() const;
  bool needsPostClonePaste() const;
  // If the segment is being loaded, its loader will call the hooks that come after the load.
  void registerForLaterHooks(void* p, const VisitorContext& context);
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

  // Each of these calls the hook of the base struct first, and then the callback.
  virtual void onPreLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onPostLoad(void* p, const VisitorContext& context);
  virtual void onPreSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onPostSave(const void* p, const VisitorContext& context);
  virtual EMigrationStatus onPostMigrate(void* p, std::uint32_t storedVersion, const VisitorContext& context);
  // Adds the members of the version, unless the struct's constructor does that.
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
