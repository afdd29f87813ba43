#pragma once
// Describes an entity class: its member sets, its callback, and how its entities are made and stored.
#include "DataModel/MemberSet/ClassMetaType.h"
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Base/Status.h"
#include "Platform/Objects/MetaType.h"

#include <atomic>
#include <cstdint>
#include <string>

namespace Qv {
class CloningContext;
class CloningStream;
class IBinaryReadStream;
class Visitor;
class VisitorContext;
class XMLNode;
class XmlBulkStream;

// One static object for each class, made when the library is loaded. ConcreteEntityMetaType serves nearly all classes.
class EntityMetaType : public MetaType, public ClassMetaType<EntityMetaType> {
public:
  enum EType : std::uint32_t { eAbstract = 1, eConcrete = 2, eCore = 4 };

protected:
  EntityMetaType(const std::string& addInId, const UniqueString* identifier, const std::string& name,
                 std::uint32_t version, const UniqueString* baseIdentifier, EType type);

  // The hooks of each class, in the order that derived classes rely on.
  virtual void onMigratingMemberSet(Entity* prototype, std::uint32_t version, MemberSet* set);
  virtual void onCreateMigrationHelper(Entity* entity);  // of this class alone, before its older set is asked for
  virtual Status onLoadFromUndoStream(Visitor* visitor, Entity* entity);
  virtual StrongRefCreator<Entity> onCreate(Segment* segment, uint64 id) = 0;
  virtual std::uint64_t onSizeInBytes() const;
  // Each of these calls the base class's meta type first, then the callback.
  virtual void onPreSave(Entity* entity, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onPostSave(Entity* entity, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onPreLoad(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onPostLoad(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onPostMigrate(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);

public:
  StrongRefCreator<Entity> create(Segment* segment);  // under the segment's next id
  StrongRefCreator<Entity> create(Segment* segment, uint64 id);

  void migratingMemberSetIfNeeded(Entity* entity, std::uint32_t version);

  void type(EType bits) { m_type.fetch_or(bits, std::memory_order_relaxed); }  // bits are never taken away
  bool isAbstract() const { return m_type & eAbstract; }
  bool isConcrete() const { return m_type & eConcrete; }
  bool isCore() const { return m_type & eCore; }  // of a core add-in: other add-ins' classes can be loaded as this one
  bool isBase() const { return false; }
  std::uint64_t sizeInBytes() const { return onSizeInBytes(); }
  // A small number, never 0, for records that have no room for the identifier. It outlives the meta type.
  std::uint32_t identifierNumber() const { return m_identifierNumber; }
  static const UniqueString* identifierWithNumber(std::uint32_t number);  // null for 0

  // Whether the callback of this class or of a base class asks for the hook.
  bool needsPreSaveSegment() const;
  bool needsPostLoadSegment() const;
  bool needsPreCloneCopy() const;
  bool needsPostClonePaste() const;
  void preSaveSegment(Entity* entity);
  void postLoadSegment(Entity* entity);
  void preCloneCopy(Entity* entity, CloningStream* stream, CloningContext* context);
  void postClonePaste(Entity* entity, CloningStream* stream, CloningContext* context);

  // The header of an entity's record; EntityMetaTypeRecords.cpp holds its grammar.
  // Null when nothing can be made of the entity: its class is unknown and so are its base classes, or it is abstract. A
  // damaged header throws, as does an id other than the expected one.
  static constexpr uint64 anyId = ~0ull;
  static StrongRef<Entity> make(Segment* segment, const IBinaryReadStream* stream, const VisitorContext& context,
                                uint64 expectedId = anyId);
  static StrongRef<Entity> make(Segment* segment, const XMLNode& node);  // the same of an XML stream
  void load(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);
  void save(Entity* entity, const std::string& metaText, IWriteStreamBase* stream, const VisitorContext& context);
  void postLoad(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context) {
    onPostLoad(entity, stream, context);
  }
  void postSave(Entity* entity, IWriteStreamBase* stream, const VisitorContext& context) {
    onPostSave(entity, stream, context);
  }
  void postMigrate(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context) {
    onPostMigrate(entity, stream, context);
  }
  // The second header, before the members of the first core class of an entity whose own class is not core.
  void loadCommonDataInfo(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);
  void saveCommonDataInfo(Entity* entity, const std::string& metaText, IWriteStreamBase* stream,
                          const VisitorContext& context);
  Status loadFromUndoStream(Visitor* visitor, Entity* entity) { return onLoadFromUndoStream(visitor, entity); }

protected:
  // The steps around a class's own registration of its members, for the end of its constructors.
  void markCoreAddIn();  // when the add-in of the class is a core one
  MemberSet* baseMemberSet() const;
  void prepareMigration(Entity* entity);  // of an entity whose stored members are older

private:
  friend class MigrationDebugHelper;
  void loadXml(Entity* entity, const XmlBulkStream* stream, const VisitorContext& context);
  void saveXml(Entity* entity, const std::string& metaText, XmlBulkStream* stream, const VisitorContext& context);
  std::uint32_t storedVersion(const Entity* entity) const;

  std::atomic<std::uint32_t> m_type;
  const std::uint32_t m_identifierNumber;
  mutable Answer m_preSaveSegment, m_postLoadSegment, m_preCloneCopy, m_postClonePaste;
};
}
