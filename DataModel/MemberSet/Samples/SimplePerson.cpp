/*
 * Implements the construction, member registration and plain setters of a sample entity; the
 * access functions of its containers are generated in the header. Registration gives each member a
 * name and, for some, clears a flag that keeps it out of dumps or files. Setters open an
 * EntityChange first and then replace the whole member with a copy of the argument.
 */
#include "DataModel/MemberSet/Samples/SimplePerson.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(SimplePerson, Entity, "ADDINID", "26B76686-ECF4-4A4F-B217-CCAAE94FE10F", 0)

StrongRefCreator<SimplePerson> SimplePerson::make(Segment* segment, const std::wstring& name, std::string ssn,
                                                  bool isMale, ushort age) {
  return created(new SimplePerson(segment, name, std::move(ssn), isMale, age));
}

SimplePerson::SimplePerson(Segment* segment, const std::wstring& name, std::string ssn, bool isMale, ushort age)
    : Entity(segment), m_name(name), m_ssn(std::move(ssn)), m_isMale(isMale), m_age(age) {
  initializeMemberSetIfNeeded();
}

// Members keep the defaults from the header here, such as age 0 and empty containers.
SimplePerson::SimplePerson(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void SimplePerson::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("name", &m_name);
  set->addNewMember("ssn", &m_ssn);
  set->addNewMember("isMale", &m_isMale);
  set->addNewMember("age", &m_age);
  set->addNewMember("parentsAges", &m_parentsAges);
  set->addNewMember("parentsIDs", &m_parentsIDs);
  set->addNewMember("dob", &m_dob);
  set->addNewMember("raises", &m_raises);
  set->addNewMember("parents", &m_parents);
  set->addNewMember("memo", &m_memo);
  set->addNewMember("children", &m_children);
  set->addNewMember("childrenAges", &m_childrenAges);
  set->addNewMember("friends", &m_friends);
  set->addNewMember("friendsTels", &m_friendsTels);
  // Dumps show nothing of hashed containers.
  set->addNewMember("tels", &m_tels)->clear(Member::eDataTraversal);
  // addNewMember() returns the new member, so its flag can be cleared in the same statement.
  set->addNewMember("childrenTels", &m_childrenTels)->clear(Member::eDataTraversal);
  set->addNewMember("books", &m_books)->clear(Member::eDataTraversal);
  set->addNewMember("bookPages", &m_bookPages)->clear(Member::eDataTraversal);
  set->addNewMember("unorderedTels", &m_unorderedTels)->clear(Member::eDataTraversal);
  set->addNewMember("unorderedChildrenTels", &m_unorderedChildrenTels)->clear(Member::eDataTraversal);
  set->addNewMember("unorderedBooks", &m_unorderedBooks)->clear(Member::eDataTraversal);
  set->addNewMember("unorderedBookPages", &m_unorderedBookPages)->clear(Member::eDataTraversal);
  // This is an ordered map, so it keeps the flag that the hashed containers lose.
  set->addNewMember("connectSimplePersons", &m_connectSimplePersons);
  // These members are not stored in files, but they are copied and undone.
  set->addNewMember("address", &m_pAddress)->clear(Member::ePersist);
  // Holds raw pointers to objects that this entity doesn't own.
  set->addNewMember("addresses", &m_addresses)->clear(Member::ePersist);
  // As the value isn't stored, a person made by the id constructor starts with true, whatever it
  // was at the time of saving.
  set->addNewMember("isHappyJustNow", &m_isHappyJustNow)->clear(Member::ePersist);
  set->addNewMember("rBestFriend", &m_rBestFriend)->clear(Member::ePersist);
}

// The EntityChange lives until the end of the function, so the assignment falls within its scope.
void SimplePerson::name(const std::wstring& name) {
  const EntityChange change(this);
  m_name = name;
}

void SimplePerson::age(ushort age) {
  const EntityChange change(this);
  m_age = age;
}

// Here the EntityChange has already ended when the caller writes through the reference.
SimplePerson::ushort& SimplePerson::ageToChange() {
  const EntityChange change(this);
  return m_age;
}

void SimplePerson::dob(const Date& date) {
  const EntityChange change(this);
  m_dob = date;
}

// Replaces the next due date and the past raises together. To add a single raise, copy raises(),
// append to the copy and pass it back here.
void SimplePerson::raises(const Raises& raises) {
  const EntityChange change(this);
  m_raises = raises;
}

// Both names are replaced at once, for example with "Fred" and "Mary".
void SimplePerson::parents(const Texts& parents) {
  const EntityChange change(this);
  m_parents = parents;
}

void SimplePerson::memo(const Memo& memo) {
  const EntityChange change(this);
  m_memo = memo;
}

void SimplePerson::isHappyJustNow(bool is) {
  const EntityChange change(this);
  m_isHappyJustNow = is;
}

// The person shares ownership of the friend through this reference until another one, or a null
// one, replaces it.
void SimplePerson::bestFriend(const StrongRef<SimplePerson>& person) {
  const EntityChange change(this);
  m_rBestFriend = person;
}

// Of the containers, just the number of children is shown: the set A, B, C prints as 3. The text
// of the base class goes in at the end.
std::wstring SimplePerson::onToString() {
  return formatText(L"SimplePerson name: %1% ssn: %2% male: %3% age: %4% children number: %5% (Base %6%)", m_name,
                    m_ssn, m_isMale, m_age, m_children.size(), Entity::onToString());
}
}
