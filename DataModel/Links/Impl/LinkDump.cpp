#include "DataModel/Links/Impl/LinkDump.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
template <class Enum>
const wchar_t* dumpedName(Enum value, std::initializer_list<const wchar_t*> namesFromOne) {
  const std::size_t index = static_cast<std::size_t>(value) - 1;
  return index < namesFromOne.size() ? namesFromOne.begin()[index] : L"Unknown";
}

const wchar_t* dumpedFlag(bool flag) { return flag ? L"true" : L"false"; }

std::vector<std::shared_ptr<LinkInfo>> linksInOrder(const LinkMgr::Links& links) {
  std::vector<std::shared_ptr<LinkInfo>> list;
  for (const auto& [name, link] : links) list.push_back(link);
  return list;
}
}

LinkDump::LinkDump(bool verbose, bool withAttributes, bool includeTransient)
    : m_bVerbose(verbose),
      m_bWithAttributes(withAttributes),
      m_bIncludeTransient(includeTransient),
      m_outOfDate(includeTransient) {}

std::wstring LinkDump::ofLink(const std::shared_ptr<LinkInfo>& link) {
  if (!link) return {};
  const void* const target = link->toDocument();
  const wchar_t* const status = dumpedName(link->status(), {L"Fully Resolved", L"Partially Resolved", L"Unresolved"});
  const wchar_t* const direct = dumpedFlag(LinkUtility::isSourceDocDirectlyOOD(link));
  const wchar_t* const indirect = dumpedFlag(m_outOfDate.isIndirectlyOutOfDate(link));
  std::wstring reason;
  const std::wstring validity = link->isValid(reason) ? L"true" : L"false. " + reason;
  const std::wstring url = LinkUtility::isEIPBackReferenceLink(link) ? link->lineageUrn() : link->versionUrn();
  const std::wstring stored = LinkUtility::trimmedPath(link->designFilePath());
  const std::wstring resolved = LinkUtility::trimmedPath(link->resolvedToPath());
  std::wstring text;
  if (m_bVerbose)
    text = formatText(
        L"\t# Name: %1%\n\tFrom path: %2%\n\tTo path: %3%\n\tResolved path: %4%\n\tURL: %5%\n\tLinkType: %6%\t"
        L"PathType: %7%\tResolved status: %8%\n\tTargetDocPtr: %9%\tTarget doc: %10%\n\tDirectly Out-of-date?: %11%\t\t"
        L"Indirectly Out-of-date?: %12%\n\tRefCount: %13%\tIs Valid: %14%",
        link->name(), LinkUtility::trimmedPath(link->fromPath()), stored, resolved, url,
        dumpedName(link->linkType(), {L"eAuxiliary", L"eAssociative", L"eRequired", L"eDerived"}),
        dumpedName(link->pathType(), {L"Absolute", L"Relative", L"NoPath", L"Cloud"}), status, target,
        LinkUtility::getDisplayNameWithoutVersion(link), direct, indirect, link->useCount(), validity);
  else
    text = formatText(
        L"\t# Name: %1%\n\tTo path: %2%\n\tResolved path: %3%\n\tURL: %4%\n\tResolved status: %5%\t"
        L"Directly Out-of-date?: %6%\n\tIndirectly Out-of-date?: %7%\t\tIs Valid: %8%",
        link->name(), stored, resolved, url, status, direct, indirect, validity);
  if (!m_bVerbose && !m_bWithAttributes) return text;
  const LinkInfo::Attributes attributes = link->attributes();
  text += formatText(L",\n\tAttributes [n=%1%]:", attributes.size());
  for (const auto& [key, value] : attributes) text += formatText(L"\n\t\t%1% : %2%", key, value);
  return text;
}

std::wstring LinkDump::ofLists(const LinkList& persistent, const LinkList& transient, bool topLevel) {
  std::wstring text = L"\r\n";
  const auto add = [&](const LinkList& links) {
    for (const std::shared_ptr<LinkInfo>& link : links) text += ofLink(link) + (topLevel ? L"\r\n\r\n" : L"\r\n");
  };
  if (topLevel || !persistent.empty()) text += L"Persistent Links\r\n\r\n";
  add(persistent);
  if (!m_bIncludeTransient) return text;
  text += L"Transient Links\r\n";
  add(transient);
  return text;
}

std::wstring LinkDump::ofDocument(const Document* document, bool topLevel) {
  const LinkMgr* const manager = LinkMgr::find(document);
  if (!manager) return {};
  const LinkList persistent = linksInOrder(manager->allLinkInfos());
  const LinkList transient = linksInOrder(manager->allTransientLinkInfos());
  return formatText(L"Document: %1%,\tPersistent Links: %2%,\tTransient Links: %3%", document->displayName(),
                    persistent.size(), transient.size()) +
         ofLists(persistent, transient, topLevel);
}

// Files don't store transient links, so their number is always 0 here.
std::wstring LinkDump::ofFile(const std::wstring& path, bool topLevel) {
  LinkList links;
  LinkMgr::readLinksFromDisk(path, links);
  const std::wstring name = path.substr(path.rfind(L'/') + 1);
  return formatText(L"File Name: %1%, Persistent Links: %2%,\tTransient Links: %3%", name.substr(0, name.rfind(L'.')),
                    links.size(), 0) +
         ofLists(links, {}, topLevel);
}

std::wstring LinkUtility::dumpLinkInfo(const std::shared_ptr<LinkInfo>& link, bool verbose, bool withAttributes,
                                       bool includeTransient) {
  return LinkDump(verbose, withAttributes, includeTransient).ofLink(link);
}

std::wstring LinkUtility::dumpDocDirectLinksInfo(const Document* document, bool topLevel, bool verbose,
                                                 bool withAttributes, bool includeTransient,
                                                 const std::wstring& filePath) {
  LinkDump dump(verbose, withAttributes, includeTransient);
  return filePath.empty() ? dump.ofDocument(document, topLevel) : dump.ofFile(filePath, topLevel);
}
}
