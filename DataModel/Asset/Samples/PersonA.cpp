/*
 * A sample entity that keeps its name and its friends in a separate object, which also listens to
 * asset events. Both constructors create that object first and then register its two fields as
 * members of the entity. When a reference from the entity's asset to another asset is deleted, the
 * friends in that other asset are dropped.
 */
#include "DataModel/Asset/Samples/PersonA.h"

#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

#include <vector>

namespace Qv {
class PersonAImpl : public AssetEventSite {
public:
  PersonAImpl(PersonA* owner, const std::wstring& name) : m_pOwner(owner), m_name(name) {
    // The destructor must undo this, or the event source would go on calling a dead object.
    AssetEventSource::get()->subscribe(this);
  }
  ~PersonAImpl() override { AssetEventSource::get()->unsubscribe(this); }

  PersonA* const m_pOwner;
  std::vector<StrongRef<PersonA>> m_friends;
  std::wstring m_name;

protected:
  void assetRefDeleted(AssetRefEvent* event) override {
    if (event->sourceAsset() != m_pOwner->asset()) return;
    // Null friends stay in the list. With friends in the assets B, B and C, deleting the reference
    // to B leaves only the friend in C.
    std::erase_if(m_friends,
                  [&](const auto& companion) { return companion && companion->asset() == event->targetAsset(); });
  }
};

QV_IMPLEMENT_ENTITY_CLASS(PersonA, Entity, "ADDINID", "92A03D92-B368-421F-938C-D67377AA04D3", 0)

StrongRefCreator<PersonA> PersonA::make(Segment* segment, const std::wstring& name) {
  return StrongRefCreator<PersonA>(new PersonA(segment, name));
}

PersonA::PersonA(Segment* segment, const std::wstring& name)
    : Entity(segment), m_pImpl(std::make_unique<PersonAImpl>(this, name)) {
  initializeMemberSetIfNeeded();
}

PersonA::PersonA(Segment* segment, uint64 id)
    : Entity(segment, id), m_pImpl(std::make_unique<PersonAImpl>(this, std::wstring())) {
  initializeMemberSetIfNeeded();
}

// Defined here because unique_ptr needs the complete PersonAImpl to delete it, and the header only
// declares that class.
PersonA::~PersonA() = default;

void PersonA::initializeMemberSet(std::uint32_t, MemberSet* set) {
  auto** const impl = reinterpret_cast<void**>(&m_pImpl);
  set->addNewMember("name", &m_pImpl->m_name, {}, impl);
  set->addNewMember("friends", &m_pImpl->m_friends, {}, impl)->set(Member::eRefToTransientAllowed);
}

void PersonA::addFriend(StrongRef<PersonA> person) { m_pImpl->m_friends.push_back(std::move(person)); }
unsigned int PersonA::getNumberOfFriends() const { return static_cast<unsigned int>(m_pImpl->m_friends.size()); }
std::wstring PersonA::onToString() { return formatText(L"PersonA name: %1% ", m_pImpl->m_name); }
}
