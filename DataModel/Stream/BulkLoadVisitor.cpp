#include "DataModel/Stream/BulkLoadVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/entity/NameValueMap.h"

namespace Qv {
void BulkLoadVisitor::readMember(MemberMetaType* pMeta, void* pData, bool returnPass) {
  if (!pMeta) return;  // a field of unknown type is only listed
  if (!returnPass) return pMeta->load(pData, stream(), visitorContext());
  pMeta->postLoad(pData, visitorContext());
  if (visitorContext().isMigrating()) pMeta->postMigrate(pData, stream(), visitorContext());
}

VisitorResult BulkLoadVisitor::onVisit(Member* pMember, bool returnPass) {
  readMember(pMember->meta(), pMember->realAddress(visitorContext()), returnPass);
  return {};
}

VisitorResult BulkLoadVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  readMember(pMember->meta(), pMember->data(), returnPass);
  return {};
}

VisitorResult BulkLoadVisitor::onVisit(NameValueMap* pMap, bool returnPass) {
  if (returnPass)
    pMap->rekeyByName();
  else
    pMap->load(stream(), visitorContext());
  return {};
}

VisitorResult BulkLoadVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  if (!returnPass)
    pHolder->load(stream(), visitorContext());
  else if (visitorContext().isMigrating())
    pHolder->meta()->postMigrate(pHolder->value(), stream(), visitorContext());
  return {};
}
}
