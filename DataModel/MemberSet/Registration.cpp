#include "DataModel/Registration.h"
#include "DataModel/MemberSet/CollectionMetaTypes.h"
#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/MemberSet/PairMetaType.h"

namespace Qv {
namespace {
template <class... T>
void registerIntrinsics() {
  (IntrinsicMetaType<T>::get(), ...);
}

void registerCollections() {
  CollectionMetaTypeVector::Get();
  CollectionMetaTypeList::Get();
  CollectionMetaTypeArray::Get();
  CollectionMetaTypePrivatePointer::Get();
  CollectionMetaTypeVariableArray::Get();
  CollectionMetaTypeSet::Get();
  CollectionMetaTypeMap::Get();
  CollectionMetaTypeMultiSet::Get();
  CollectionMetaTypeMultiMap::Get();
  CollectionMetaTypeHashSet::Get();
  CollectionMetaTypeHashMap::Get();
  CollectionMetaTypeHashMultiSet::Get();
  CollectionMetaTypeHashMultiMap::Get();
  CollectionMetaTypeUnorderedSet::Get();
  CollectionMetaTypeUnorderedMap::Get();
  CollectionMetaTypeUnorderedMultiSet::Get();
  CollectionMetaTypeUnorderedMultiMap::Get();
}
}

void registerMemberSet() {
  registerIntrinsics<bool, char, short, int, long long, unsigned char, unsigned short, unsigned int, unsigned long long,
                     float, double, std::string, std::wstring, boost::uuids::uuid, void*>();
  registerCollections();
  PairMetaType::get();
}
}
