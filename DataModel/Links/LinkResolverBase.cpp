/*
 * Keeps the list of LinkResolverMgr in step with the lives of the resolvers.
 */
#include "DataModel/Links/LinkResolverBase.h"

#include "DataModel/Links/LinkResolverMgr.h"

namespace Qv {
LinkResolverBase::LinkResolverBase(LinkMgmtType::EPathType type) : m_type(type) {
  LinkResolverMgr::get()->_addLinkResolver(this);
}

LinkResolverBase::~LinkResolverBase() { LinkResolverMgr::get()->_removeLinkResolver(this); }
}
