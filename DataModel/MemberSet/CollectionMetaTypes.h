#pragma once
// The member types of containers. They read and write only the number of elements. The types of the elements read and
// write the elements.
#include "DataModel/MemberSet/MemberMetaType.h"

namespace Qv {
class CollectionMetaTypeBase : public MemberMetaType {
public:
  enum ECollection : std::uint32_t {
    eVector = 1,
    eList,
    eSet,
    eMap,
    eArray,           // an array of fixed size inside the object
    eVariableArray,   // a pointer to an array whose length is in another member
    ePrivatePointer,  // an owning pointer to one element, or null
    eMultiSet,
    eMultiMap,
    eHashSet,
    eHashMap,
    eHashMultiSet,
    eHashMultiMap,
    eUnorderedSet,
    eUnorderedMap,
    eUnorderedMultiSet,
    eUnorderedMultiMap
  };
  // A load refuses a collection that has more elements than the file has bytes. If an element may take no byte, it
  // accepts a million elements, and any number while this is allowed.
  static void allowLoadingOfLargeCollections(bool allow);
  static bool allowLoadingOfLargeCollections();

  ECollection collection() const { return m_collection; }
  bool isSetOrMap() const;
  // Whether a field of this type is a vector or counted array of numbers, which is stored as one block.
  static bool isBlock(const MemberMetaType* meta, const TemplatizedFunctions* functions);
  // Whether a value of this type is read and written at once, without visiting children: a block of numbers, a single
  // value, or a reference that is not followed.
  static bool isWhole(const MemberMetaType* meta, const TemplatizedFunctions* functions) {
    if (!meta) return false;
    return meta->isIntrinsic() || meta->isStrongRef() || meta->isPassiveRef() || isBlock(meta, functions);
  }
  // Whether a field of this type can't contain references or value structs.
  static bool isPlain(const MemberMetaType* meta, const TemplatizedFunctions* functions);

protected:
  CollectionMetaTypeBase(const UniqueString* identifier, const std::string& name, std::uint32_t version,
                         ECollection collection)
      : MemberMetaType(identifier, name, version, eCollection), m_collection(collection) {}

  virtual std::uint64_t doStandardSizeInBytes(const VisitorContext& context);
  virtual void* doStandardConstruct() { return nullptr; }
  virtual void* doStandardConstruct(void* p, const VisitorContext& context);
  virtual void doStandardLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context);
  virtual void doStandardSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context);
  virtual void doStandardPostLoad(void*, const VisitorContext&) {}
  virtual void doStandardPostProcess(void*, const VisitorContext&) {}
  virtual void doStandardVisitChildren(void* p, Visitor* visitor, const VisitorContext& context);
  virtual void doStandardDestruct(void*) {}
  virtual bool doInclude(void* p, JSONGetStream* stream, const VisitorContext& context);
  void doStartGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doEndGetJSON(void* p, JSONGetStream* stream, const VisitorContext& context) override;
  void doStartSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;
  void doSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;
  void doEndSetJSON(void* p, JSONSetStream* stream, const VisitorContext& context) override;

private:
  ECollection m_collection;
};

template <CollectionMetaTypeBase::ECollection kind>
class CollectionMetaType : public CollectionMetaTypeBase {
public:
  static CollectionMetaType* Get();

protected:
  std::uint64_t doSizeInBytes(const VisitorContext& context) override { return doStandardSizeInBytes(context); }
  void* doConstruct() override { return doStandardConstruct(); }
  void* doConstruct(void* p, const VisitorContext& context) override { return doStandardConstruct(p, context); }
  void doLoad(void* p, const IReadStreamBase* stream, const VisitorContext& context) override;
  void doSave(const void* p, IWriteStreamBase* stream, const VisitorContext& context) override;
  void doVisitChildren(void* p, Visitor* visitor, const VisitorContext& context) override;
  std::wstring doToString(const void* p, const VisitorContext& context) override;
  void doPostLoad(void* p, const VisitorContext& context) override;
  void doPostProcess(void* p, const VisitorContext& context) override;
  void doDestruct(void* p) override { doStandardDestruct(p); }

private:
  CollectionMetaType();
};

using CollectionMetaTypeVector = CollectionMetaType<CollectionMetaTypeBase::eVector>;
using CollectionMetaTypeList = CollectionMetaType<CollectionMetaTypeBase::eList>;
using CollectionMetaTypeSet = CollectionMetaType<CollectionMetaTypeBase::eSet>;
using CollectionMetaTypeMap = CollectionMetaType<CollectionMetaTypeBase::eMap>;
using CollectionMetaTypeArray = CollectionMetaType<CollectionMetaTypeBase::eArray>;
using CollectionMetaTypeVariableArray = CollectionMetaType<CollectionMetaTypeBase::eVariableArray>;
using CollectionMetaTypePrivatePointer = CollectionMetaType<CollectionMetaTypeBase::ePrivatePointer>;
using CollectionMetaTypeMultiSet = CollectionMetaType<CollectionMetaTypeBase::eMultiSet>;
using CollectionMetaTypeMultiMap = CollectionMetaType<CollectionMetaTypeBase::eMultiMap>;
using CollectionMetaTypeHashSet = CollectionMetaType<CollectionMetaTypeBase::eHashSet>;
using CollectionMetaTypeHashMap = CollectionMetaType<CollectionMetaTypeBase::eHashMap>;
using CollectionMetaTypeHashMultiSet = CollectionMetaType<CollectionMetaTypeBase::eHashMultiSet>;
using CollectionMetaTypeHashMultiMap = CollectionMetaType<CollectionMetaTypeBase::eHashMultiMap>;
using CollectionMetaTypeUnorderedSet = CollectionMetaType<CollectionMetaTypeBase::eUnorderedSet>;
using CollectionMetaTypeUnorderedMap = CollectionMetaType<CollectionMetaTypeBase::eUnorderedMap>;
using CollectionMetaTypeUnorderedMultiSet = CollectionMetaType<CollectionMetaTypeBase::eUnorderedMultiSet>;
using CollectionMetaTypeUnorderedMultiMap = CollectionMetaType<CollectionMetaTypeBase::eUnorderedMultiMap>;
}
