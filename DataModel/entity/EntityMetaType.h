#pragma once
// Describes an entity class: its member sets and its callback, and how its entities are created and stored.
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

// There is one static object for each class, made when the library is loaded. Nearly all classes use
// ConcreteEntityMetaType.
class EntityMetaType : public MetaType, public ClassMetaType<EntityMetaType> {
public:
  enum EType : std::uint32_t { eAbstract = 1, eConcrete = 2, eCore = 4 };

protected:
  EntityMetaType(const std::string& addInId, const UniqueString* identifier, const std::string& name,
                 std::uint32_t version, const UniqueString* baseIdentifier, EType type);

  // Hooks for the class. Don't change their order, since derived classes in add-ins rely on it.
  virtual void onMigratingMemberSet(Entity* prototype, std::uint32_t version, MemberSet* set);
  // Makes the helper of this class only, before its older member set is used.
  virtual void onCreateMigrationHelper(Entity* entity);
  virtual Status onLoadFromUndoStream(Visitor* visitor, Entity* entity);
  virtual StrongRefCreator<Entity> onCreate(Segment* segment, uint64 id) = 0;
  virtual std::uint64_t onSizeInBytes() const;
  // Each of these calls the base class's meta type first, and then the callback.
  virtual void onPreSave(Entity* entity, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onPostSave(Entity* entity, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void onPreLoad(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onPostLoad(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void onPostMigrate(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);

public:
  StrongRefCreator<Entity> create(Segment* segment);  // the entity gets the segment's next id
  StrongRefCreator<Entity> create(Segment* segment, uint64 id);

  void migratingMemberSetIfNeeded(Entity* entity, std::uint32_t version);

  void type(EType bits) { m_type.fetch_or(bits, std::memory_order_relaxed); }  // bits are only added, never removed
  bool isAbstract() const { return m_type & eAbstract; }
  bool isConcrete() const { return m_type & eConcrete; }
  // True for classes of a core add-in. An entity of an unknown class can be loaded as its nearest core base class.
  bool isCore() const { return m_type & eCore; }
  bool isBase() const { return false; }
  std::uint64_t sizeInBytes() const { return onSizeInBytes(); }
  // A small number for records that have no room for the identifier. It is never 0, and stays valid when the meta type
  // is gone.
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

  // The header of an entity's record. EntityMetaTypeRecords.cpp describes its format.
  // make() returns null when the entity can't be created, because its class is abstract, or is unknown like all its
  // base classes. It throws when the header is damaged or has another id than expected.
  static constexpr uint64 anyId = ~0ull;
  static StrongRef<Entity> make(Segment* segment, const IBinaryReadStream* stream, const VisitorContext& context,
                                uint64 expectedId = anyId);
  static StrongRef<Entity> make(Segment* segment, const XMLNode& node);  // does the same for an XML stream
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
  // A second header, for entities whose class isn't core. It stands before the members of their first core base class.
  void loadCommonDataInfo(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context);
  void saveCommonDataInfo(Entity* entity, const std::string& metaText, IWriteStreamBase* stream,
                          const VisitorContext& context);
  Status loadFromUndoStream(Visitor* visitor, Entity* entity) { return onLoadFromUndoStream(visitor, entity); }

protected:
  // The steps that the constructors of a class need besides adding its members.
  void markCoreAddIn();  // sets eCore when the class belongs to a core add-in
  MemberSet* baseMemberSet() const;
  // Prepares the entity for reading, if its stored members belong to an older version.
  void prepareMigration(Entity* entity);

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
