#pragma once
// Typed registration of members: set->addNewMember("name", &m_name) finds the right member type for the field, and
// makes the callbacks of containers. Include this header where a class registers its members.
#include "DataModel/MemberSet/CollectionMetaTypes.h"
#include "DataModel/MemberSet/ContainerFunctions.h"
#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/PairMetaType.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "Platform/Base/BugAlert.h"

#include <bit>
#include <concepts>
#include <tuple>
#include <type_traits>
#include <typeinfo>

namespace Qv {
// Describes a member of type T: its member type, new callbacks or null, and for references the test of their targets.
// This general case is for value structs, whose s_metaType() is their member type.
template <class T>
struct MemberType {
  static MemberMetaType* meta() { return T::s_metaType(); }
  static TemplatizedFunctions* functions() { return nullptr; }
  static constexpr TargetTest acceptsTarget = nullptr;
};

struct PlainMemberType {
  static TemplatizedFunctions* functions() { return nullptr; }
  static constexpr TargetTest acceptsTarget = nullptr;
};

// A pointer is stored as an address. That is useful only for objects that stay in memory.
template <class T>
struct MemberType<T*> : PlainMemberType {
  static MemberMetaType* meta() { return IntrinsicVoidPtrMetaType::get(); }
};

#define X(T, enumerator, text)                                            \
  template <>                                                             \
  struct MemberType<T> : PlainMemberType {                                \
    static MemberMetaType* meta() { return IntrinsicMetaType<T>::get(); } \
  };
QV_INTRINSICS(X)
#undef X

// All other integers, such as std::int64_t and std::size_t, are stored like the intrinsic type of the same size and
// sign. So are enumerations.
template <class T>
requires std::is_integral_v<T>
struct MemberType<T> : PlainMemberType {
  static MemberMetaType* meta() {
    if constexpr (std::is_signed_v<T>)
      return metaOfSameSize<char, short, int, long long>();
    else
      return metaOfSameSize<unsigned char, unsigned short, unsigned int, unsigned long long>();
  }

private:
  template <class... Intrinsics>
  static MemberMetaType* metaOfSameSize() {
    static_assert(sizeof(T) <= sizeof(long long));
    return IntrinsicMetaType<std::tuple_element_t<std::bit_width(sizeof(T)) - 1, std::tuple<Intrinsics...>>>::get();
  }
};
template <class T>
requires std::is_enum_v<T>
struct MemberType<T> : MemberType<std::underlying_type_t<T>> {
};

template <class T>
struct ReferenceMemberType {
  static TemplatizedFunctions* functions() { return nullptr; }
  // Target is Entity. The template allows that Entity is incomplete here.
  template <class Target>
  static bool isOfClass(Target* target) {
    if constexpr (std::same_as<T, Target>)
      return true;
    else
      return typeid(*target) == typeid(T) || dynamic_cast<T*>(target) != nullptr;
  }
  static constexpr TargetTest acceptsTarget = &isOfClass<Entity>;
};
template <class T>
struct MemberType<StrongRef<T>> : ReferenceMemberType<T> {
  static MemberMetaType* meta() { return StrongRefMetaType::get(); }
};
template <class T>
struct MemberType<PassiveRef<T>> : ReferenceMemberType<T> {
  static MemberMetaType* meta() { return PassiveRefMetaType::get(); }
};

// Containers. The functions for a container own the functions for its elements.
template <class T, class Element>
TemplatizedFunctions* makeFunctions() {
  auto* const functions = new TemplatizedFunctions(T::callbacks());
  NestedTypeInfo& nested = *functions->nestedTypeInfo();
  nested.valueMetaType = MemberType<Element>::meta();
  nested.valueTemplatizedFunctions = MemberType<Element>::functions();
  nested.valueAcceptsTarget = MemberType<Element>::acceptsTarget;
  return functions;
}

template <class T, class Element, class Functions, class Meta>
struct ContainerMemberType {
  static MemberMetaType* meta() { return Meta::Get(); }
  static TemplatizedFunctions* functions() { return makeFunctions<Functions, Element>(); }
  static constexpr TargetTest acceptsTarget = nullptr;
};

template <class K, class V>
struct MemberType<std::pair<K, V>> {
  static MemberMetaType* meta() { return PairMetaType::get(); }
  static TemplatizedFunctions* functions() {
    TemplatizedFunctions* const memberFunctions = makeFunctions<PairFunctions<K, V>, V>();
    NestedTypeInfo& nested = *memberFunctions->nestedTypeInfo();
    nested.keyMetaType = MemberType<K>::meta();
    nested.keyTemplatizedFunctions = MemberType<K>::functions();
    nested.keyAcceptsTarget = MemberType<K>::acceptsTarget;
    return memberFunctions;
  }
  static constexpr TargetTest acceptsTarget = nullptr;
};

template <class T, std::size_t N>
struct MemberType<T[N]> {
  static MemberMetaType* meta() { return CollectionMetaTypeArray::Get(); }
  static TemplatizedFunctions* functions() {
    TemplatizedFunctions* const memberFunctions = makeFunctions<ArrayFunctions<T>, T>();
    memberFunctions->fixedArraySize(N);
    return memberFunctions;
  }
  static constexpr TargetTest acceptsTarget = nullptr;
};
template <class T, std::size_t N>
struct MemberType<std::array<T, N>> : MemberType<T[N]> {};

#define X(container, sequence, kind)                                                             \
  template <class T, class... Rest>                                                              \
  struct MemberType<std::container<T, Rest...>>                                                  \
      : ContainerMemberType<std::container<T, Rest...>, T, sequence<std::container<T, Rest...>>, \
                            CollectionMetaType##kind> {};
X(vector, SequenceFunctions, Vector)
X(list, SequenceFunctions, List)
X(set, SetFunctions, Set)
X(multiset, SetFunctions, MultiSet)
X(unordered_set, SetFunctions, HashSet)
X(unordered_multiset, SetFunctions, HashMultiSet)
#undef X

#define X(container, kind)                                                  \
  template <class K, class V, class... Rest>                                \
  struct MemberType<std::container<K, V, Rest...>>                          \
      : ContainerMemberType<std::container<K, V, Rest...>, std::pair<K, V>, \
                            SetFunctions<std::container<K, V, Rest...>>, CollectionMetaType##kind> {};
X(map, Map)
X(multimap, MultiMap)
X(unordered_map, HashMap)
X(unordered_multimap, HashMultiMap)
#undef X

template <class T>
Member* MemberSet::addNewMember(const std::string& id, T* field, const std::string& scriptId, void** impl) {
  Member* const member = addNewMember(id, static_cast<void*>(field), typeid(T).name(), MemberType<T>::meta(),
                                      MemberType<T>::functions(), scriptId, impl);
  member->acceptsTarget(MemberType<T>::acceptsTarget);
  return member;
}

// Adds a field of the implementation object to which the member `impl` of the class points.
template <class T, class Impl>
Member* addImplMember(MemberSet* set, const std::string& id, T* field, std::unique_ptr<Impl>& impl) {
  static_assert(sizeof impl == sizeof(void*), "the member set reads the pointer in its place");
  return set->addNewMember(id, field, {}, reinterpret_cast<void**>(&impl));
}

// Adds a pointer to an array that was made by new[]. The unsigned member `countId` holds its length. The class deletes
// the array. Members are read in the order of their ids, so the id of the count must sort before the id of the array.
// Otherwise there is an alert, and the array is listed but never stored. A null array is read back with the count 0.
template <class T>
Member* addVariableArray(MemberSet* set, const std::string& id, T** field, const std::string& countId) {
  if (!QV_CHECK(countId < id, "The id of a count must sort before the id of its array: " + id))
    return set->addNewMember(id, static_cast<void*>(field), typeid(T*).name(), nullptr, nullptr);
  TemplatizedFunctions* const functions = makeFunctions<ArrayFunctions<T>, T>();
  functions->countId(countId);
  return set->addNewMember(id, static_cast<void*>(field), typeid(T*).name(), CollectionMetaTypeVariableArray::Get(),
                           functions);
}

// Adds a pointer to an object that was made by new, or null. The class deletes the object.
template <class T>
Member* addPrivatePointer(MemberSet* set, const std::string& id, T** field) {
  TemplatizedFunctions* const functions = makeFunctions<ArrayFunctions<T>, T>();
  functions->setPrivatePointer();
  return set->addNewMember(id, static_cast<void*>(field), typeid(T*).name(), CollectionMetaTypePrivatePointer::Get(),
                           functions);
}
}
