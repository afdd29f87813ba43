/*
 * Records missing references at two levels, as attributes of links and as flags of open documents.
 * A link is missing while it has a non-empty record of the reason; once
 * removeUnresolvedAttribute() has taken that away, it counts as returning as long as its
 * BUComputeNeeded attribute is "true". The flags of a document are read from its transactor
 * entity, or from DocumentImpl when it has none; setting can only raise them, and the reset
 * functions clear both places. A switch for the whole process and a store of mocked records for
 * replayed scripts complete this.
 */
#include "DataModel/Utility/MissingXRefUtil.h"

#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"

#include <atomic>

namespace Qv::MissingXRefUtil {
namespace {
constinit std::atomic<bool> s_bIgnoreAllXRefs = false;

// A null link reads as having no attributes, so the tests built on this accept null and return
// false.
std::wstring attributeOf(const std::shared_ptr<LinkInfo>& link, const std::string& key) {
  return link ? link->attributeValue(key) : std::wstring();
}
}

// ---- Links ----

std::string unresolvedLinkReasonAndDetailsAttribute() { return "UnresolvedLinkReasonAndDetails"; }
std::string strBUComputeNeeded() { return "BUComputeNeeded"; }
std::string strBUComputed() { return "BUComputed"; }

bool isMissingXRefLink(const std::shared_ptr<LinkInfo>& link) {
  // Only the presence of the text counts. It isn't parsed, so even a record without a reason,
  // "{}", marks the link as missing.
  return !attributeOf(link, unresolvedLinkReasonAndDetailsAttribute()).empty();
}

LinkMgmtType::EMissingLinkReason getMissingXRefReason(const std::shared_ptr<LinkInfo>& link) {
  return MissingLinkData(attributeOf(link, unresolvedLinkReasonAndDetailsAttribute())).getReason();
}

bool removeUnresolvedAttribute(const std::shared_ptr<LinkInfo>& link) {
  // This test also keeps a null link from being dereferenced below.
  if (!isMissingXRefLink(link)) return false;
  link->removeAttribute(unresolvedLinkReasonAndDetailsAttribute());
  return true;
}

bool buComputeNeeded(const std::shared_ptr<LinkInfo>& link) {
  return attributeOf(link, strBUComputeNeeded()) == L"true";
}
bool isBUComputed(const std::shared_ptr<LinkInfo>& link) { return attributeOf(link, strBUComputed()) == L"true"; }
bool isReturningXRefLink(const std::shared_ptr<LinkInfo>& link) {
  return buComputeNeeded(link) && !isMissingXRefLink(link);
}

void hasMissingXRefs(const Document* document, bool& found) {
  // Lets a caller go through several documents with one flag, without walking the rest after the
  // first hit.
  if (found) return;
  for (const Document* const current : walkLinks(document, {LinkMgmtType::ELinkType::eAssociative}))
    if (const LinkMgr* const mgr = LinkMgr::find(current))
      for (const auto& [name, link] : mgr->allLinkInfos())
        found |= link->linkType() == LinkMgmtType::ELinkType::eAssociative && isMissingXRefLink(link);
}

void sendAnalyticsForBlockedOperationsDueToMissingXRefs(const std::wstring& operation) {
  Analytics::Report report(L"UnresolvedReference");
  report.application = ToIString(Application::get()->name());
  report.setOption(0, operation + L" True", operation + L" True");
  WNRWrapper::get()->initialize();
  Analytics::trackEvent(report);
}

// Documents. The flags lie in the document's transactor entity while it has one.

bool xrefMissing(const Document* document) {
  const StrongRef<DocTransactorEntity>& entity = document->impl()->docTransactorEntity();
  return entity ? entity->xrefMissing() : document->impl()->flags().xrefMissing;
}

void xrefMissing(Document* document, bool missing) {
  if (const StrongRef<DocTransactorEntity> entity = document->impl()->docTransactorEntity())
    entity->xrefMissing(missing);
  else
    document->impl()->flags().xrefMissing |= missing;
}

void resetXRefMissing(Document* document) {
  // Cleared even when there is an entity: a flag raised before the document got one would
  // otherwise be seen again if the entity went away.
  document->impl()->flags().xrefMissing = false;
  if (const StrongRef<DocTransactorEntity> entity = document->impl()->docTransactorEntity()) entity->resetXRefMissing();
}

bool buComputeNeeded(const Document* document) {
  const StrongRef<DocTransactorEntity>& entity = document->impl()->docTransactorEntity();
  return entity ? entity->buComputeNeeded() : document->impl()->flags().buComputeNeeded;
}

void buComputeNeeded(Document* document, bool needed) {
  if (const StrongRef<DocTransactorEntity> entity = document->impl()->docTransactorEntity())
    entity->buComputeNeeded(needed);
  else
    document->impl()->flags().buComputeNeeded |= needed;
}

void resetBUComputeNeeded(Document* document) {
  document->impl()->flags().buComputeNeeded = false;
  if (const StrongRef<DocTransactorEntity> entity = document->impl()->docTransactorEntity())
    entity->resetBUComputeNeeded();
}

bool ignoreAllXRefs() { return s_bIgnoreAllXRefs; }
void ignoreAllXRefs(bool ignore) { s_bIgnoreAllXRefs = ignore; }

// ---- Mocks ----

MissingXRefMockHelper& MissingXRefMockHelper::get() {
  static MissingXRefMockHelper helper;
  return helper;
}

// Copies of a MissingLinkData share their content, so a later change to `data` changes the mock as
// well. Registering a URN again replaces its record.
void MissingXRefMockHelper::registerMissingXRefMock(const std::wstring& versionUrn, const MissingLinkData& data) {
  get().m_verUrnToMXMocks.insert_or_assign(versionUrn, data);
}

void MissingXRefMockHelper::addMockedMissingXRefsIfAny(std::map<std::string, MissingLinkData>& missing) {
  for (const auto& [urn, data] : get().m_verUrnToMXMocks) missing.insert_or_assign(ToHString(urn), data);
}

void MissingXRefMockHelper::clear() { get().m_verUrnToMXMocks.clear(); }
}
