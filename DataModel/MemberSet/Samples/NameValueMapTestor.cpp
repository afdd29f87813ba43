/*
 * Defines an entity with one registered string member, and a text command that puts three such
 * entities into the last design segment as roots. The command then gives the first of them an
 * integer, a wide string and a strong reference to the second as named values. These values go
 * through addValue() and have no entry in the member set.
 */
#include "DataModel/MemberSet/Samples/NameValueMapTestor.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/entity/NamedValues.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(NameValueMapTestor, "Qv::NameValueMapTestor", Entity)
QV_IMPLEMENT_ENTITY_CLASS(NameValueMapTestor, Entity, "", "CD5E42C5-CC68-4CEC-B02C-197584BF8869", 0)

NameValueMapTestor::NameValueMapTestor(Segment* segment) : Entity(segment), m_memberData("memberData") {
  initializeMemberSetIfNeeded();
}

// Leaves the string empty, whereas the other constructor sets it to "memberData".
NameValueMapTestor::NameValueMapTestor(Segment* segment, uint64 id) : Entity(segment, id) {
  initializeMemberSetIfNeeded();
}

void NameValueMapTestor::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("memberData", &m_memberData);
}

namespace {
// The entity receives a pointer, so the value is copied to the heap first. If the entity accepts
// it, the copy is left to the entity; if it returns false, the copy is deleted here.
template <class T>
void addValue(Entity& entity, const std::string& name, const T& value) {
  auto* const stored = new T(value);
  if (!entity.addValue(name, stored)) delete stored;
}
}

TextCmdTestHelperCreateNameValueMapTestor::TextCmdTestHelperCreateNameValueMapTestor()
    : TextCommand(L"TestHelper", L"CreateNameValueMapTestor",
                  L"Create an empty entity which contains some name value pairs in active asset") {}

TextCommandResult TextCmdTestHelperCreateNameValueMapTestor::onExecute(const TextCommandParameters&) {
  Segment* const segment = Utility::getLastDesignSegment();
  if (!segment) return {1, L"Design segment does not exist!"};
  StrongRefCreator<NameValueMapTestor> testors[3];
  for (int i = 0; i < 3; ++i) {
    testors[i] = created(new NameValueMapTestor(segment));
    // The names are nameValuePairTestor1 to 3. A second run can use them again, since addRoot()
    // renames the former holders.
    PeopleSamples::addRoot(testors[i], "nameValuePairTestor" + std::to_string(i + 1));
  }
  // The type arguments are needed: 111456 alone would be deduced as int, and the literal as an
  // array of wchar_t.
  addValue<int64>(*testors[0], "int64Value", 111456);
  addValue<std::wstring>(*testors[0], "istringValue", L"IString");
  addValue<StrongRef<Entity>>(*testors[0], "strongRefValue", testors[1]);
  Utility::markChanged(segment->asset());
  return {0, L""};
}
}
