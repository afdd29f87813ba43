// link = name wstr, [V <= 10: empty wstr], from wstr, to wstr, resolved wstr, linkType i32, pathType i32, useCount u32,
//        [V >= 7, or a cloud file: timeStamp wstr, n u32, (key wstr, value wstr){n}]
//
// In XML: Link LinkName FromPath ToPath ResolvedToPath LinkType PathType UseCount
#include "DataModel/Links/LinkPersistence.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
namespace {
using LinkMgmtType::ELinkType;
using LinkMgmtType::EPathType;

constexpr const char* targetPointer = "TgtOrvidaDocPtr";  // an address of the session that wrote it

bool hasAttributes(unsigned version, EPathType pathType) {
  return version >= 7 || (version == 6 && pathType == EPathType::eCloudFileItem);
}

template <class Enum>
Enum readEnum(const IBinaryReadStream* stream) {
  int value = 0;
  stream->read(value);
  return static_cast<Enum>(value);
}

// In generic form; empty when there is no relative way.
std::wstring relativePath(const std::wstring& from, const std::wstring& to) {
  boost::filesystem::path result;
  return PathInfo::getRelativePathTo(from, to, result) ? result.generic_wstring() : std::wstring();
}
}

std::shared_ptr<LinkInfo> Link::load(const IBinaryReadStream* stream, const std::string& documentType,
                                     unsigned version) {
  const std::shared_ptr<LinkInfo> link(new LinkInfo);
  QV_CHECK(version >= 6);
  read(stream, link->m_name);
  std::wstring text;
  if (version <= 10) read(stream, text);
  read(stream, link->m_fromPath);
  read(stream, link->m_toPath);
  QV_CHECK(LinkUtility::isReferencedFilePath(link->m_toPath) == false);
  read(stream, link->m_resolvedToPath);
  link->m_resolvedToPathHash = LinkUtility::filePathHash(link->m_resolvedToPath);
  link->m_linkType = readEnum<ELinkType>(stream);
  link->m_pathType = readEnum<EPathType>(stream);
  stream->read(link->m_useCount);
  if (hasAttributes(version, link->m_pathType)) {
    read(stream, link->m_timeStamp);
    unsigned count = 0;
    for (stream->read(count); count > 0; --count) {
      std::string key;
      read(stream, key);
      read(stream, text);
      if (key != targetPointer) link->m_attributeVec.emplace_back(key, text);
    }
  }
  // Kinds that older versions told apart by attributes only.
  if (link->m_linkType == ELinkType::eAuxiliary) {
    if (link->attributeValue("DerivedPart") == L"1") {
      link->m_linkType = ELinkType::eDerived;
      link->removeAttribute("DerivedPart");
    } else if (documentType == "OrvidaDrawingDocType" && !link->attributeExists("Internal_IndirectLinkType") &&
               !link->attributeExists("OrvidaDwgToTessaplan")) {
      link->m_linkType = ELinkType::eRequired;
    }
  }
  link->m_bPersistent = true;
  return link;
}

std::wstring Link::completePaths(LinkInfo& link) {
  QV_CHECK(link.m_bPersistent);
  const bool isRelative = link.m_pathType == EPathType::eRelative;
  if (link.m_fromPath.empty() && link.m_pLinkMgr && link.m_pLinkMgr->document()) {
    link.m_fromPath = link.m_pLinkMgr->document()->path();
    const std::wstring relative = isRelative ? relativePath(link.m_fromPath, link.m_toPath) : std::wstring();
    if (!relative.empty()) link.m_toPath = relative;
  }
  QV_CHECK(!link.m_bPersistent || LinkUtility::isReferencedFilePath(link.m_toPath) == false);
  const Document* const target = link.m_resolvedToPath.empty() ? link.toDocument() : nullptr;
  if (!target) return link.m_resolvedToPath;
  return isRelative ? relativePath(link.m_fromPath, target->path()) : target->path();
}

void Link::save(const std::shared_ptr<LinkInfo>& link, IBinaryWriteStream* stream, unsigned version) {
  const std::wstring resolved = completePaths(*link);
  write(stream, link->m_name);
  if (version <= 10) write(stream, std::wstring());
  write(stream, link->m_fromPath);
  write(stream, link->m_toPath);
  write(stream, resolved);
  stream->write(static_cast<int>(link->m_linkType));
  stream->write(static_cast<int>(link->m_pathType));
  stream->write(link->m_useCount);
  if (!hasAttributes(version, link->m_pathType)) return;
  write(stream, link->m_timeStamp);
  stream->write(static_cast<unsigned>(link->m_attributeVec.size()));
  for (const auto& [key, value] : link->m_attributeVec) {
    write(stream, key);
    write(stream, key == targetPointer ? std::wstring() : value);
  }
}

std::shared_ptr<LinkInfo> Link::load(const XMLNode& node) {
  const std::shared_ptr<LinkInfo> link(new LinkInfo);
  link->m_name = node[XmlManifestStream::linkNameAttr()].asStr();
  link->m_fromPath = node[XmlManifestStream::linkFromPathAttr()].asStr();
  link->m_toPath = node[XmlManifestStream::linkToPathAttr()].asStr();
  link->m_resolvedToPath = node[XmlManifestStream::linkResolvedToPathAttr()].asStr();
  link->m_resolvedToPathHash = LinkUtility::filePathHash(link->m_resolvedToPath);
  link->m_linkType = static_cast<ELinkType>(node[XmlManifestStream::linkTypeAttr()].asUint32());
  link->m_pathType = static_cast<EPathType>(node[XmlManifestStream::linkPathTypeAttr()].asUint32());
  link->m_useCount = node[XmlManifestStream::linkUseCountAttr()].asUint32();
  link->m_bPersistent = true;
  return link;
}

void Link::save(const std::shared_ptr<LinkInfo>& link, const XMLNode& node) {
  const std::wstring resolved = completePaths(*link);
  node[XmlManifestStream::linkNameAttr()] = link->m_name;
  node[XmlManifestStream::linkFromPathAttr()] = link->m_fromPath;
  node[XmlManifestStream::linkToPathAttr()] = link->m_toPath;
  node[XmlManifestStream::linkResolvedToPathAttr()] = resolved;
  node[XmlManifestStream::linkTypeAttr()] = static_cast<unsigned>(link->m_linkType);
  node[XmlManifestStream::linkPathTypeAttr()] = static_cast<unsigned>(link->m_pathType);
  node[XmlManifestStream::linkUseCountAttr()] = link->m_useCount;
}
}
