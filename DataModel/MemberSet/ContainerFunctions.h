#pragma once
// The callbacks of TemplatizedFunctions for each family of containers.
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Visitor/VisitorContext.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Qv {
// Functions for a field of type T, or an array of T.
template <class T>
struct StorageFunctions {
  using Table = TemplatizedFunctions::Table;
  using Context = TemplatizedFunctions::Context;

  static std::uint64_t size(std::uint32_t count, bool) { return std::max(count, 1u) * sizeof(T); }
  static void* construct(void* p, std::uint32_t count, bool) {
    std::uninitialized_value_construct_n(static_cast<T*>(p), std::max(count, 1u));
    return p;
  }
  static void destruct(void* p, std::uint32_t count, bool variable) {
    std::destroy_n(variable && count ? *static_cast<T**>(p) : static_cast<T*>(p), std::max(count, 1u));
  }
};

// vector, list
template <class C>
struct SequenceFunctions : StorageFunctions<C> {
  using typename StorageFunctions<C>::Table;
  using typename StorageFunctions<C>::Context;
  static constexpr bool isBits = std::is_same_v<C, std::vector<bool>>;

  static std::uint64_t elements(Table, const void* p, Context, bool) { return static_cast<const C*>(p)->size(); }
  static void instances(Table table, const void* p, Context, bool, Visitor* visitor) {
    std::uint32_t index = 0;
    for (auto&& element : *const_cast<C*>(static_cast<const C*>(p))) {
      if constexpr (isBits) {  // a bit has no address, so a copy of it is visited
        bool value = element;
        table.visitElement(&value, index++, visitor);
        element = value;
      } else {
        table.visitElement(&element, index++, visitor);
      }
    }
  }
  static void populate(Table, void* p, std::uint64_t count, Context, bool) {
    static_cast<C*>(p)->clear();
    static_cast<C*>(p)->resize(count);
  }
  static void* block(const void* p, bool) {
    if constexpr (!isBits && requires(C c) { c.data(); })
      return const_cast<void*>(static_cast<const void*>(static_cast<const C*>(p)->data()));
    else
      return nullptr;
  }
  static TemplatizedFunctions::Callbacks callbacks() {
    using S = SequenceFunctions;
    return {.size = S::size,
            .construct = S::construct,
            .destruct = S::destruct,
            .instances = instances,
            .elements = elements,
            .populate = populate,
            .block = block};
  }
};

// Functions for an array of fixed size inside the object, and for a pointer to elements on the heap.
template <class T>
struct ArrayFunctions : StorageFunctions<T> {
  using typename StorageFunctions<T>::Table;
  using typename StorageFunctions<T>::Context;

  static T* first(const void* p, bool variable) {
    return variable ? *static_cast<T* const*>(p) : const_cast<T*>(static_cast<const T*>(p));
  }
  static std::uint64_t elements(Table table, const void* p, Context context, bool variable) {
    return first(p, variable) ? table.arraySize(context) : 0;
  }
  static void instances(Table table, const void* p, Context context, bool variable, Visitor* visitor) {
    const std::uint64_t count = elements(table, p, context, variable);
    for (std::uint32_t i = 0; i < count; ++i) table.visitElement(first(p, variable) + i, i, visitor);
  }
  static void populate(Table table, void* p, std::uint64_t count, Context, bool variable) {
    if (!variable) return;
    T*& field = *static_cast<T**>(p);
    if (table.isPrivatePointer()) {
      delete std::exchange(field, nullptr);
      if (count) field = new T();
    } else {
      delete[] std::exchange(field, nullptr);
      if (count) field = new T[count]();
    }
  }
  static void* block(const void* p, bool variable) {
    return const_cast<void*>(static_cast<const void*>(first(p, variable)));
  }
  static TemplatizedFunctions::Callbacks callbacks() {
    using A = ArrayFunctions;
    return {.size = A::size,
            .construct = A::construct,
            .destruct = A::destruct,
            .instances = instances,
            .elements = elements,
            .populate = populate,
            .block = block};
  }
};

template <class K, class V>
struct PairFunctions : StorageFunctions<std::pair<K, V>> {
  using Base = StorageFunctions<std::pair<K, V>>;
  using typename Base::Context;
  using typename Base::Table;

  static void pair(Table, const void* p, std::pair<void*, void*>& halves, Context, bool) {
    auto& both = *const_cast<std::pair<K, V>*>(static_cast<const std::pair<K, V>*>(p));
    halves = {&both.first, &both.second};
  }
  static void populate(Table, void*, std::uint64_t, Context, bool) {}
  static TemplatizedFunctions::Callbacks callbacks() {
    return {.size = Base::size,
            .construct = Base::construct,
            .destruct = Base::destruct,
            .populate = populate,
            .pair = pair};
  }
};

// Functions for sets and maps of all kinds. Their elements can't be changed in place. So a read puts the elements into
// a vector first, which the visitor context keeps until all of them have been read.
template <class C>
struct SetFunctions : StorageFunctions<C> {
  using typename StorageFunctions<C>::Table;
  using typename StorageFunctions<C>::Context;

  template <class Any>
  struct Changeable {
    using type = Any;
  };
  template <class K, class V>
  struct Changeable<std::pair<const K, V>> {
    using type = std::pair<K, V>;
  };
  struct Staged {
    typename Changeable<typename C::value_type>::type value{};
  };
  using Staging = std::vector<Staged>;

  static Staging* staging(Table table, const void* p, Context context) {
    return static_cast<Staging*>(context.staging(&table, p));
  }
  static std::uint64_t elements(Table table, const void* p, Context context, bool) {
    const Staging* const staged = staging(table, p, context);
    return staged ? staged->size() : static_cast<const C*>(p)->size();
  }
  static void instances(Table table, const void* p, Context context, bool, Visitor* visitor) {
    std::uint32_t index = 0;
    if (Staging* const staged = staging(table, p, context)) {
      for (Staged& element : *staged) table.visitElement(&element.value, index++, visitor);
      return;
    }
    const auto visit = [&](const typename C::value_type& element) {
      table.visitElement(const_cast<void*>(static_cast<const void*>(&element)), index++, visitor);
    };
    const C& container = *static_cast<const C*>(p);
    if constexpr (isHashed)
      if (container.size() > 1 && !context.isUndoRedoOrAbort()) return visitSorted(container, visit);
    for (const auto& element : container) visit(element);
  }
  static void populate(Table table, void* p, std::uint64_t count, Context context, bool) {
    auto staging = std::make_unique<Staging>(count);
    context.pushStaging(&table, p, staging.get(), deleteStaging);
    staging.release();
  }
  static void postLoad(Table table, void* p, Context context, bool) {
    if (Staging* const staged = staging(table, p, context)) fill(*static_cast<C*>(p), *staged);
    context.popStaging(&table, p);
  }
  // Inserts all elements again after they may have changed. References change when their targets are loaded.
  static void postProcess(Table, void* p, Context, bool) {
    C& container = *static_cast<C*>(p);
    Staging elements;
    elements.reserve(container.size());
    while (!container.empty()) {
      auto node = container.extract(container.begin());
      if constexpr (std::is_same_v<typename C::key_type, typename C::value_type>)
        elements.push_back({std::move(node.value())});
      else
        elements.push_back({{std::move(node.key()), std::move(node.mapped())}});
    }
    fill(container, elements);
  }
  static void deleteStaging(void* p) { delete static_cast<Staging*>(p); }

  static TemplatizedFunctions::Callbacks callbacks() {
    using S = SetFunctions;
    return {.size = S::size,
            .construct = S::construct,
            .destruct = S::destruct,
            .instances = instances,
            .elements = elements,
            .populate = populate,
            .postLoad = postLoad,
            .postProcess = postProcess};
  }

private:
  static constexpr bool isHashed = requires { typename C::hasher; };
  static constexpr bool takesSeveral =
      std::same_as<decltype(std::declval<C&>().insert(std::declval<typename C::value_type>())), typename C::iterator>;

  // The order of hashed elements depends on their history. So they are visited in the order of their keys, or of the
  // hashes of keys that have no order. Then equal data gives equal files and texts. Elements with the same key keep
  // their order.
  template <class Visit>
  static void visitSorted(const C& container, Visit visit) {
    std::vector<const typename C::value_type*> elements;
    elements.reserve(container.size());
    for (const auto& element : container) elements.push_back(&element);
    std::stable_sort(elements.begin(), elements.end(), [&](auto* a, auto* b) {
      if constexpr (std::totally_ordered<typename C::key_type>)
        return key(*a) < key(*b);
      else
        return container.hash_function()(key(*a)) < container.hash_function()(key(*b));
    });
    for (const auto* const address : elements) visit(*address);
  }
  template <class E>
  static const typename C::key_type& key(const E& element) {
    if constexpr (std::is_same_v<typename C::key_type, typename C::value_type>)
      return element;
    else
      return element.first;
  }
  // If the container allows each key only once, the first element with a key stays. Most elements are stored in order,
  // so the end is the best hint for their place. A hashed container puts a new element before others with the same key,
  // so there they are inserted in reverse order.
  static void fill(C& container, Staging& elements) {
    container.clear();
    if constexpr (isHashed) container.reserve(elements.size());
    if constexpr (isHashed && takesSeveral) std::reverse(elements.begin(), elements.end());
    for (Staged& element : elements) container.insert(container.end(), std::move(element.value));
  }
};
}
