// Types of links that are told apart by their attributes, and the question whether links are out of date.
#include "DataModel/Links/Impl/OutOfDateWalk.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"

namespace Qv {
namespace {
bool isAuxiliaryWith(const std::shared_ptr<LinkInfo>& link, const std::string& attribute) {
  return link && link->linkType() == LinkMgmtType::ELinkType::eAuxiliary && link->attributeExists(attribute);
}
}

bool LinkUtility::isECADLink(const std::shared_ptr<LinkInfo>& link) {
  return link && link->attributeExists("SembrovaLink");
}

bool LinkUtility::isEIPBackReferenceLink(const std::shared_ptr<LinkInfo>& link) {
  return isAuxiliaryWith(link, "EIPDerivedContextToAssemblyLinks");
}

bool LinkUtility::isIndirectLink(const std::shared_ptr<LinkInfo>& link) {
  return isAuxiliaryWith(link, IndirectLinkAttribute);
}

bool LinkUtility::isRecoveryCDLink(const std::shared_ptr<LinkInfo>& link) {
  return link && link->attributeExists(RecoverCDLinkAttribute);
}

bool LinkUtility::isBUComputeNeededForOAL(const std::shared_ptr<LinkInfo>& link) {
  return link && link->attributeValue(strBUComputeNeeded_OAL()) == L"true";
}

bool LinkUtility::isTargetDocumentLatest(const std::shared_ptr<LinkInfo>& link) {
  return link && link->isLatestVersion();
}

bool LinkUtility::isSourceDocDirectlyOOD(const std::shared_ptr<LinkInfo>& link) {
  return link && !link->isLatestVersion();
}

bool LinkUtility::isSourceDocIndirectlyOOD(const std::shared_ptr<LinkInfo>& link, bool includeTransient) {
  return OutOfDateWalk(includeTransient).isIndirectlyOutOfDate(link);
}
}
