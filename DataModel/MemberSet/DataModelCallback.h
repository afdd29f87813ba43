#pragma once
// Hooks that a class attaches to its meta type. They are called around load, save, migration, copy, paste and JSON.
#include <atomic>
#include <cstdint>

namespace Qv {
class CloningContext;
class CloningStream;
class Entity;
class IReadStreamBase;
class IWriteStreamBase;
class JSONGetStream;
class JSONSetStream;
class Segment;
class Visitor;
class VisitorContext;

// Make one static object for each class, and attach it in initializeMemberSet:
// s_metaType()->dataModelCallback(&callback). Hooks of values get the value's address.
// The hooks of a load or a save may run on several threads at once, each for another entity. They may only append to
// their stream. preSave and postSave also run when a state is recorded for undo.
// postSegmentLoad runs when all segments of a load have been read, first for all entities and then for the values. So
// the hook of an entity must not move or delete a value whose hook is still to come.
// postClonePaste isn't called for values in sets and maps. The hook of their entity must take care of them.
class DataModelCallback {
public:
  DataModelCallback() = default;
  explicit DataModelCallback(bool overrideVisitable) : m_bOverrideVisitable(overrideVisitable) {}
  virtual ~DataModelCallback() = default;
  DataModelCallback(const DataModelCallback&) = default;
  DataModelCallback& operator=(const DataModelCallback&) = default;

  // With true, the library calls visit() instead of walking over a value's members.
  void overrideVisitable(bool override) { m_bOverrideVisitable = override; }
  bool overrideVisitable() const { return m_bOverrideVisitable; }

  // These hooks cost time for every object of a segment. So they are called only if the class asks for them here. Don't
  // use preSegmentSave for classes with many objects: each backup calls it for one object after the other, while the UI
  // thread stands still.
  void performPreSegmentSave() {
    m_bPerformPreSegmentSave = true;
    s_bPerformsPreSegmentSave.store(true, std::memory_order_relaxed);
  }
  void performPostSegmentLoad() { m_bPerformPostSegmentLoad = true; }
  void performPreCloneCopy() { m_bPerformPreCloneCopy = true; }
  void performPostClonePaste() { m_bPerformPostClonePaste = true; }
  // Whether any class has asked for preSegmentSave.
  static bool performsPreSegmentSave() { return s_bPerformsPreSegmentSave.load(std::memory_order_relaxed); }
  bool shouldPerformPreSegmentSave() const { return m_bPerformPreSegmentSave; }
  bool shouldPerformPostSegmentLoad() const { return m_bPerformPostSegmentLoad; }
  bool shouldPerformPreCloneCopy() const { return m_bPerformPreCloneCopy; }
  bool shouldPerformPostClonePaste() const { return m_bPerformPostClonePaste; }

  using Context = const VisitorContext&;
  void preSave(const void* p, IWriteStreamBase* stream, Context context) { onPreSave(p, stream, context); }
  void preSave(Entity* p, IWriteStreamBase* stream, Context context) { onPreSave(p, stream, context); }
  void postSave(const void* p, Context context) { onPostSave(p, context); }
  void postSave(Entity* p, IWriteStreamBase* stream, Context context) { onPostSave(p, stream, context); }
  // `version` is the version in which the object was stored.
  void preLoad(void* p, std::uint32_t version, const IReadStreamBase* stream, Context context) {
    onPreLoad(p, version, stream, context);
  }
  void preLoad(Entity* p, std::uint32_t version, const IReadStreamBase* stream, Context context) {
    onPreLoad(p, version, stream, context);
  }
  void postLoad(void* p, std::uint32_t version, Context context) { onPostLoad(p, version, context); }
  void postLoad(Entity* p, std::uint32_t version, const IReadStreamBase* stream, Context context) {
    onPostLoad(p, version, stream, context);
  }
  void postMigrate(void* p, std::uint32_t version, const IReadStreamBase* stream, Context context) {
    onPostMigrate(p, version, stream, context);
  }
  void postMigrate(Entity* p, std::uint32_t version, const IReadStreamBase* stream, Context context) {
    onPostMigrate(p, version, stream, context);
  }
  void preSegmentSave(Entity* p) { onPreSegmentSave(p); }
  void postSegmentLoad(void* p, Segment* segment) { onPostSegmentLoad(p, segment); }
  void postSegmentLoad(Entity* p) { onPostSegmentLoad(p); }
  void preCloneCopy(Entity* p, CloningStream* stream, CloningContext* cloning) { onPreCloneCopy(p, stream, cloning); }
  void postClonePaste(void* p, Segment* segment, CloningStream* stream, CloningContext* cloning) {
    onPostClonePaste(p, segment, stream, cloning);
  }
  void postClonePaste(Entity* p, CloningStream* stream, CloningContext* cloning) {
    onPostClonePaste(p, stream, cloning);
  }
  void save(const void* p, IWriteStreamBase* stream, Context context) { onSave(p, stream, context); }
  void load(void* p, std::uint32_t version, const IReadStreamBase* stream, Context context) {
    onLoad(p, version, stream, context);
  }
  void visit(void* p, Visitor* visitor, Context context) { doVisit(p, visitor, context); }
  bool implementJSON() const { return doImplementJSON(); }
  bool includeJSON(void* p, JSONGetStream* stream, Context context) { return doIncludeJSON(p, stream, context); }
  void getJSON(void* p, JSONGetStream* stream, Context context) { doGetJSON(p, stream, context); }
  void setJSON(void* p, JSONSetStream* stream, Context context) { doSetJSON(p, stream, context); }

private:
  virtual void onPreSave(const void*, IWriteStreamBase*, Context) {}
  virtual void onPreSave(Entity*, IWriteStreamBase*, Context) {}
  virtual void onPostSave(const void*, Context) {}
  virtual void onPostSave(Entity*, IWriteStreamBase*, Context) {}
  virtual void onPreLoad(void*, std::uint32_t, const IReadStreamBase*, Context) {}
  virtual void onPreLoad(Entity*, std::uint32_t, const IReadStreamBase*, Context) {}
  virtual void onPostLoad(void*, std::uint32_t, Context) {}
  virtual void onPostLoad(Entity*, std::uint32_t, const IReadStreamBase*, Context) {}
  virtual void onPostMigrate(void*, std::uint32_t, const IReadStreamBase*, Context) {}
  virtual void onPostMigrate(Entity*, std::uint32_t, const IReadStreamBase*, Context) {}
  virtual void onPreSegmentSave(Entity*) {}
  virtual void onPostSegmentLoad(void*, Segment*) {}
  virtual void onPostSegmentLoad(Entity*) {}
  virtual void onPreCloneCopy(Entity*, CloningStream*, CloningContext*) {}
  virtual void onPostClonePaste(void*, Segment*, CloningStream*, CloningContext*) {}
  virtual void onPostClonePaste(Entity*, CloningStream*, CloningContext*) {}
  virtual void onSave(const void*, IWriteStreamBase*, Context) {}
  virtual void onLoad(void*, std::uint32_t, const IReadStreamBase*, Context) {}
  virtual void doVisit(void*, Visitor*, Context) {}
  virtual bool doImplementJSON() const { return true; }
  virtual bool doIncludeJSON(void*, JSONGetStream*, Context) { return false; }
  virtual void doGetJSON(void*, JSONGetStream*, Context) {}
  virtual void doSetJSON(void*, JSONSetStream*, Context) {}

  static inline constinit std::atomic<bool> s_bPerformsPreSegmentSave = false;
  bool m_bOverrideVisitable = false;
  bool m_bPerformPreSegmentSave = false;
  bool m_bPerformPostSegmentLoad = false;
  bool m_bPerformPreCloneCopy = false;
  bool m_bPerformPostClonePaste = false;
};
}
