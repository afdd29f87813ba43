#include "DataModel/MemberSet/Samples/SimplePerson.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(SimplePerson, Entity, "ADDINID", "26B76686-ECF4-4A4F-B217-CCAAE94FE10F", 0)

StrongRefCreator<SimplePerson> SimplePerson::make(Segment* pSegment, const std::wstring& name, std::string ssn,
                                                  bool isMale, ushort age) {
  return created(new SimplePerson(pSegment, name, std::move(ssn), isMale, age));
}

SimplePerson::SimplePerson(Segment* pSegment, const std::wstring& name, std::string ssn, bool isMale, ushort age)
    : Entity(pSegment), m_name(name), m_ssn(std::move(ssn)), m_isMale(isMale), m_age(age) {
  initializeMemberSetIfNeeded();
}

SimplePerson::SimplePerson(Segment* pSegment, uint64 id) : Entity(pSegment, id) { initializeMemberSetIfNeeded(); }

void SimplePerson::initializeMemberSet(std::uint32_t, MemberSet* pSet) {
  pSet->addNewMember("name", &m_name);
  pSet->addNewMember("ssn", &m_ssn);
  pSet->addNewMember("isMale", &m_isMale);
  pSet->addNewMember("age", &m_age);
  pSet->addNewMember("parentsAges", &m_parentsAges);
  pSet->addNewMember("parentsIDs", &m_parentsIDs);
  pSet->addNewMember("dob", &m_dob);
  pSet->addNewMember("raises", &m_raises);
  pSet->addNewMember("parents", &m_parents);
  pSet->addNewMember("memo", &m_memo);
  pSet->addNewMember("children", &m_children);
  pSet->addNewMember("childrenAges", &m_childrenAges);
  pSet->addNewMember("friends", &m_friends);
  pSet->addNewMember("friendsTels", &m_friendsTels);
  // Dumps leave out hashed elements.
  pSet->addNewMember("tels", &m_tels)->clear(Member::eDataTraversal);
  pSet->addNewMember("childrenTels", &m_childrenTels)->clear(Member::eDataTraversal);
  pSet->addNewMember("books", &m_books)->clear(Member::eDataTraversal);
  pSet->addNewMember("bookPages", &m_bookPages)->clear(Member::eDataTraversal);
  pSet->addNewMember("unorderedTels", &m_unorderedTels)->clear(Member::eDataTraversal);
  pSet->addNewMember("unorderedChildrenTels", &m_unorderedChildrenTels)->clear(Member::eDataTraversal);
  pSet->addNewMember("unorderedBooks", &m_unorderedBooks)->clear(Member::eDataTraversal);
  pSet->addNewMember("unorderedBookPages", &m_unorderedBookPages)->clear(Member::eDataTraversal);
  pSet->addNewMember("connectSimplePersons", &m_connectSimplePersons);
  // Not stored, but copied and undone.
  pSet->addNewMember("address", &m_pAddress)->clear(Member::ePersist);
  pSet->addNewMember("addresses", &m_addresses)->clear(Member::ePersist);
  pSet->addNewMember("isHappyJustNow", &m_isHappyJustNow)->clear(Member::ePersist);
  pSet->addNewMember("rBestFriend", &m_rBestFriend)->clear(Member::ePersist);
}

void SimplePerson::name(const std::wstring& name) {
  const EntityChange change(this);
  m_name = name;
}

void SimplePerson::age(ushort age) {
  const EntityChange change(this);
  m_age = age;
}

SimplePerson::ushort& SimplePerson::ageToChange() {
  const EntityChange change(this);
  return m_age;
}

void SimplePerson::dob(const Date& date) {
  const EntityChange change(this);
  m_dob = date;
}

void SimplePerson::raises(const Raises& raises) {
  const EntityChange change(this);
  m_raises = raises;
}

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

void SimplePerson::bestFriend(const StrongRef<SimplePerson>& person) {
  const EntityChange change(this);
  m_rBestFriend = person;
}

std::wstring SimplePerson::onToString() {
  return formatText(L"SimplePerson name: %1% ssn: %2% male: %3% age: %4% children number: %5% (Base %6%)", m_name,
                    m_ssn, m_isMale, m_age, m_children.size(), Entity::onToString());
}
}
