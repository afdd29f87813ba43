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
// Names the class in the status. A class may have got a new member but no new version, or may register the member for
// the old version, too. Then an old file looks damaged, and the author of the class has to be told.
void BulkLoadVisitor::blameClass() {
  if (const MetaType* const type = std::exchange(m_pClassBeingRead, nullptr); type && visitorStatus().isError())
    addStatus(StatusCode::makeError(formatText(
        L"An object of type %1% does not fit its stored data. If its class has changed, was the version raised, and "
        L"do the older ones still register just their own members?",
        type->name())));
}

void BulkLoadVisitor::readMember(MemberMetaType* meta, void* data, bool returnPass) {
  if (!meta) return;  // nothing is known about a field of an unknown type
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
