/*
 * Declares an entity that covers simple members, pairs, nested values, references and many
 * standard containers. The containers are listed once in a macro, which is expanded first into
 * their access functions and later into the data members, so the two can't drift apart. Read
 * access returns const references, while changes go through functions that open an EntityChange.
 * The constructors are protected, so other code creates persons through make().
 */
#pragma once
// A sample entity with a member of every kind that member sets support.
#include "DataModel/MemberSet/Samples/Raise.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChange.h"

#include <list>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace Qv {
class SimplePerson : public Entity {
public:
  struct Address;  // used only through pointers
  // Orders references by the id of their target, so the order of the map doesn't depend on memory
  // addresses. Two references with the same id count as the same key.
  struct entityIdComparator {
    bool operator()(const PassiveRef<SimplePerson>& a, const PassiveRef<SimplePerson>& b) const {
      return a.getEntityId() < b.getEntityId();
    }
  };
  using ushort = unsigned short;
  using Texts = std::pair<std::wstring, std::wstring>;
  using Memo = std::pair<std::wstring, Date>;
  using Numbers = std::map<std::wstring, ushort>;
  using MultiNumbers = std::multimap<std::wstring, ushort>;
  using HashMap = std::unordered_map<ushort, ushort>;
  using HashMultiMap = std::unordered_multimap<ushort, ushort>;
  using Connections = std::map<PassiveRef<SimplePerson>, StrongRef<SimplePerson>, entityIdComparator>;

  // Sets the five basic members; the others keep their defaults until a setter is called.
  static StrongRefCreator<SimplePerson> make(Segment* segment, const std::wstring& name, std::string ssn, bool isMale,
                                             ushort age);

  // Setters and "ToChange" functions record the change. Write through the returned reference afterwards.
  const std::wstring& name() const { return m_name; }
  void name(const std::wstring& name);
  const std::string& ssn() const { return m_ssn; }
  bool male() const { return m_isMale; }
  ushort age() const { return m_age; }
  void age(ushort age);
  ushort& ageToChange();
  const Date& dob() const { return m_dob; }
  void dob(const Date& date);
  const Raises& raises() const { return m_raises; }
  void raises(const Raises& raises);
  const Texts& parents() const { return m_parents; }
  void parents(const Texts& parents);
  const Memo& memo() const { return m_memo; }
  void memo(const Memo& memo);
  bool isHappyJustNow() const { return m_isHappyJustNow; }
  void isHappyJustNow(bool is);
  const StrongRef<SimplePerson>& bestFriend() const { return m_rBestFriend; }
  void bestFriend(const StrongRef<SimplePerson>& person);

  // The containers. Each gets a function NAME() and a function NAMEToChange().
#define QV_CONTAINERS(X)                             \
  X(std::vector<ushort>, parentsAges)                \
  X(std::list<unsigned int>, parentsIDs)             \
  X(std::set<std::wstring>, children)                \
  X(Numbers, childrenAges)                           \
  X(std::multiset<std::wstring>, friends)            \
  X(MultiNumbers, friendsTels)                       \
  X(std::unordered_set<ushort>, tels)                \
  X(HashMap, childrenTels)                           \
  X(std::unordered_multiset<ushort>, books)          \
  X(HashMultiMap, bookPages)                         \
  X(std::unordered_set<ushort>, unorderedTels)       \
  X(HashMap, unorderedChildrenTels)                  \
  X(std::unordered_multiset<ushort>, unorderedBooks) \
  X(HashMultiMap, unorderedBookPages)                \
  X(Connections, connectSimplePersons)
// Turns one entry of the list into two functions: X(Numbers, childrenAges) gives a const
// childrenAges() and a childrenAgesToChange() that returns a map to write to. The preprocessor
// splits arguments at commas, so a type such as std::map<std::wstring, ushort> needs an alias like
// Numbers before it can be listed.
#define X(Type, name)                           \
  const Type& name() const { return m_##name; } \
  Type& name##ToChange() {                      \
    const EntityChange change(this);            \
    return m_##name;                            \
  }
  // X is undefined after this, because the private part defines it again with another meaning.
  QV_CONTAINERS(X)
#undef X

protected:
  SimplePerson(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, ushort age);
  SimplePerson(Segment* segment, uint64 id);
  // Protected, so code outside the class hierarchy can't delete a person directly or put one on
  // the stack.
  ~SimplePerson() override = default;
  std::wstring onToString() override;
  QV_ENTITY_CLASS(SimplePerson)

private:
  std::wstring m_name;
  std::string m_ssn;
  // The initializers here and below matter for the id constructor, which sets none of these
  // members; without them the numbers and flags would be indeterminate.
  bool m_isMale = false;
  ushort m_age = 0;
  Date m_dob;
  Raises m_raises;
  Texts m_parents;
  Memo m_memo;
// Now an entry becomes a data member: X(Numbers, childrenAges) declares m_childrenAges. A
// container added to the list gets its member and functions this way, but must still be registered
// by hand in initializeMemberSet().
#define X(Type, name) Type m_##name;
  QV_CONTAINERS(X)
#undef X
#undef QV_CONTAINERS
  // This object doesn't own the targets of the pointers in this member and the next one.
  std::multimap<uint64*, Address*> m_addresses;
  Address* m_pAddress = nullptr;
  // Starts as true, unlike m_isMale.
  bool m_isHappyJustNow = true;
  StrongRef<SimplePerson> m_rBestFriend;
};
using SimplePersonMetaType = ConcreteEntityMetaType<SimplePerson>;
}
