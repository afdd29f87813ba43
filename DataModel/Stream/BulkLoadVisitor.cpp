#include "DataModel/Stream/BulkLoadVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/MetaType.h"

#include <utility>

namespace Qv {
// An old file looks damaged when a class has got a new member but no new version, or registers that member for the old
// version, too. So its author has to be told which class it is.
void BulkLoadVisitor::blameClass() {
  if (const MetaType* const type = std::exchange(m_pClassBeingRead, nullptr); type && visitorStatus().isError())
    addStatus(StatusCode::makeError(formatText(
        L"An object of type %1% does not fit its stored data. If its class has changed, was the version raised, and "
        L"do the older ones still register just their own members?",
        type->name())));
}

void BulkLoadVisitor::readMember(MemberMetaType* meta, void* data, bool returnPass) {
  if (!meta) return;  // a field of unknown type is only listed
  if (!returnPass) return meta->load(data, stream(), visitorContext());
  meta->postLoad(data, visitorContext());
  if (visitorContext().isMigrating()) meta->postMigrate(data, stream(), visitorContext());
}

VisitorResult BulkLoadVisitor::onVisit(Member* member, bool returnPass) {
  readMember(member->meta(), member->realAddress(visitorContext()), returnPass);
  return {};
}

VisitorResult BulkLoadVisitor::onVisit(NestedMember* member, bool returnPass) {
  readMember(member->meta(), member->data(), returnPass);
  return {};
}

VisitorResult BulkLoadVisitor::onVisit(NameValueMap* map, bool returnPass) {
  if (returnPass)
    map->rekeyByName();
  else
    map->load(stream(), visitorContext());
  return {};
}

VisitorResult BulkLoadVisitor::onVisit(ValueHolder* holder, bool returnPass) {
  if (!returnPass)
    holder->load(stream(), visitorContext());
  else
    readMember(holder->meta(), holder->value(), returnPass);
  return {};
}
}
