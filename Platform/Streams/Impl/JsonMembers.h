#pragma once
// The values that hold a JSON tree. The JSON library finds a member by walking over all of them. So large objects get
// an index here, at the first search. The index stands before the block of the object's members, and moves and goes
// with that. Members must therefore be added and erased by the functions below.
#include <atomic>
#include <bit>
#include <cassert>
#include <cstdlib>
#include <functional>
#include <memory>
#include <new>
#include <stdexcept>
#include <string_view>
#include <vector>

#define RAPIDJSON_ASSERT(x)                        \
  do {                                             \
    if (!(x)) throw std::logic_error("json: " #x); \
  } while (0)  // without this, a misuse would have undefined behaviour
#define RAPIDJSON_NOEXCEPT_ASSERT(x) assert(x)
#include <rapidjson/document.h>

namespace Qv {
class JSONMemberIndex;

// The memory of the values in a tree. Each value frees its own memory, so that a tree that changes for hours doesn't
// grow. In front of each block there is a place for an index of members.
class JSONMemory {
public:
  static constexpr bool kNeedFree = true;
  void* Malloc(std::size_t size) { return Realloc(nullptr, 0, size); }
  void* Realloc(void* block, std::size_t, std::size_t size) {
    if (size == 0) {
      Free(block);
      return nullptr;
    }
    void* const start = std::realloc(block ? &index(block) : nullptr, sizeof(JSONMemberIndex*) + size);
    if (!start) throw std::bad_alloc();
    void* const moved = static_cast<JSONMemberIndex**>(start) + 1;
    if (!block) index(moved) = nullptr;
    return moved;
  }
  static void Free(void* block);
  static JSONMemberIndex*& index(const void* block) {
    return static_cast<JSONMemberIndex**>(const_cast<void*>(block))[-1];
  }
};

using JSONTree = rapidjson::GenericValue<rapidjson::UTF8<>, JSONMemory>;

inline std::string_view textOf(const JSONTree& value) { return {value.GetString(), value.GetStringLength()}; }

// Finds the members of an object by their names, with a hash table that is at most half full. If several members have
// the same name, it finds the first.
class JSONMemberIndex {
public:
  JSONMemberIndex(const JSONTree::Member* members, unsigned int count) : m_slots(std::bit_ceil(4 * count), nowhere) {
    for (unsigned int position = 0; position < count; ++position) add(members, position);
  }
  bool isFull() const { return 2 * m_taken >= m_slots.size(); }
  void add(const JSONTree::Member* members, unsigned int position) {
    unsigned int& slot = m_slots[slotOf(members, textOf(members[position].name))];
    if (slot != nowhere) return;
    slot = position;
    ++m_taken;
  }
  unsigned int find(const JSONTree::Member* members, std::string_view name) const {
    return m_slots[slotOf(members, name)];
  }
  void erase(unsigned int position) {  // the members after it move up
    for (unsigned int& slot : m_slots) {
      slot = slot == position ? erased : slot;
      slot -= slot > position && slot < erased;
    }
  }
  static constexpr unsigned int nowhere = ~0u;

private:
  static constexpr unsigned int erased = nowhere - 1;
  std::size_t slotOf(const JSONTree::Member* members, std::string_view name) const {
    const std::size_t mask = m_slots.size() - 1;
    std::size_t at = std::hash<std::string_view>()(name) & mask;
    while (m_slots[at] != nowhere && (m_slots[at] == erased || textOf(members[m_slots[at]].name) != name))
      at = (at + 1) & mask;
    return at;
  }
  std::vector<unsigned int> m_slots;
  unsigned int m_taken = 0;  // also counts the slots of erased members
};

inline void JSONMemory::Free(void* block) {
  if (!block) return;
  delete index(block);
  std::free(&index(block));
}

// The first member with that name; null when there is none. Several threads may search in the same tree at once.
inline const JSONTree::Member* findMember(const JSONTree& object, std::string_view name) {
  const unsigned int count = object.IsObject() ? object.MemberCount() : 0;
  if (count == 0) return nullptr;
  const JSONTree::Member* const members = &*object.MemberBegin();
  if (count < 64) {  // for so few members, a walk is as fast
    for (unsigned int i = 0; i < count; ++i)
      if (textOf(members[i].name) == name) return &members[i];
    return nullptr;
  }
  const std::atomic_ref<JSONMemberIndex*> place(JSONMemory::index(members));
  JSONMemberIndex* index = place.load();
  if (!index) {
    auto made = std::make_unique<JSONMemberIndex>(members, count);
    if (place.compare_exchange_strong(index, made.get())) index = made.release();
  }
  const unsigned int position = index->find(members, name);
  return position == JSONMemberIndex::nowhere ? nullptr : &members[position];
}

// Adds a null under a name that the object doesn't have yet.
inline JSONTree& addMember(JSONTree& object, JSONTree name) {
  JSONMemory memory;
  object.AddMember(name, JSONTree().Move(), memory);
  const unsigned int last = object.MemberCount() - 1;
  JSONTree::Member* const members = &*object.MemberBegin();
  if (JSONMemberIndex*& index = JSONMemory::index(members); index && index->isFull()) {
    delete index;  // the next search makes a larger one
    index = nullptr;
  } else if (index) {
    index->add(members, last);
  }
  return members[last].value;
}

// Erases all members with that name, since a text that was read may have several. The other members keep their order.
inline bool eraseMembers(JSONTree& object, std::string_view name) {
  const unsigned int before = object.IsObject() ? object.MemberCount() : 0;
  if (before == 0) return false;
  JSONMemberIndex* const index = JSONMemory::index(&*object.MemberBegin());
  for (auto each = object.MemberBegin(); each != object.MemberEnd();) {
    if (textOf(each->name) != name) {
      ++each;
      continue;
    }
    if (index) index->erase(static_cast<unsigned int>(each - object.MemberBegin()));
    each = object.EraseMember(each);
  }
  return object.MemberCount() != before;
}
}
