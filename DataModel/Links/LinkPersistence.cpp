// link = name wstr, [V <= 10: empty wstr], from wstr, to wstr, resolved wstr, linkType i32, pathType i32, useCount u32,
//        [V >= 7, or a cloud file: timeStamp wstr, n u32, (key wstr, value wstr){n}]
//
// In XML: Link LinkName FromPath ToPath ResolvedToPath LinkType PathType UseCount [TargetVersions] [RecoverCD]
#include "DataModel/Links/LinkPersistence.h"

#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Streams.h"

#include <cwchar>
#include <string>

namespace Qv {
namespace {
using LinkMgmtType::ELinkType;
using LinkMgmtType::EPathType;

// The stored address is valid only in the process that has written it.
constexpr const char* targetPointer = "TgtOrvidaDocPtr";
// load moves this pair into a field of its own, so that save doesn't write it twice.
constexpr const char* targetVersions = "TargetVersions";

std::string textOf(const LinkInfo::TargetVersions& versions) {
  std::string text;
  for (const std::uint64_t version : versions) text += (text.empty() ? "" : " ") + std::to_string(version);
  return text;
}

// Reverses textOf. wcstoull skips the space before a number and returns 0 when no digits are left,
// which ends the loop: "3 12" gives 3, then 12, then 0. A stored 0 would end the list too, so "2 0
// 5" gives just 2.
LinkInfo::TargetVersions versionsFrom(const std::wstring& text) {
  LinkInfo::TargetVersions versions;
  const wchar_t* rest = text.c_str();
  wchar_t* end = nullptr;
  while (const std::uint64_t version = std::wcstoull(rest, &end, 10)) {
    versions.push_back(version);
    rest = end;
  }
  return versions;
}

// load and save must both ask this, or they disagree on where a record ends. Version 6 has
// attributes for cloud files alone.
bool hasAttributes(unsigned version, EPathType pathType) {
  return version >= 7 || (version == 6 && pathType == EPathType::eCloudFileItem);
}

// The enums' numbers are the stored format. If an enumerator gets another number, existing
// manifests change their meaning.
template <class Enum>
Enum readEnum(const IBinaryReadStream* stream) {
  int value = 0;
  stream->read(value);
  return static_cast<Enum>(value);
}
}

// Reads the fields in the order in which save writes them. The binary record has no field names,
// so a field must be read even if its value is dropped, like the empty text after the name.
std::shared_ptr<LinkInfo> Link::load(const IBinaryReadStream* stream, const std::string& documentType,
                                     unsigned version) {
  const std::shared_ptr<LinkInfo> link(new LinkInfo);
  QV_CHECK(version >= 6);
  read(stream, link->m_name);
  std::wstring text;
  if (version <= 10) read(stream, text);
  read(stream, link->m_fromPath);
  read(stream, link->m_toPath);
  // A stored link must lead to an original, not to a copy in a "_XRef_" folder. prepareSave checks
  // the same before writing.
  QV_CHECK(LinkUtility::isReferencedFilePath(link->m_toPath) == false);
  std::wstring resolved;
  read(stream, resolved);
  link->m_linkType = readEnum<ELinkType>(stream);
  link->m_pathType = readEnum<EPathType>(stream);
  unsigned useCount = 0;
  stream->read(useCount);
  link->m_useCount = useCount;
  // The path type must be known by now, since in version 6 it decides whether this part exists.
  if (hasAttributes(version, link->m_pathType)) {
    read(stream, link->m_timeStamp);
    unsigned count = 0;
    for (stream->read(count); count > 0; --count) {
      std::string key;
      read(stream, key);
      read(stream, text);
      if (key == targetVersions)
        link->m_targetVersions = versionsFrom(text);
      else if (key != targetPointer)
        link->m_attributeVec.emplace_back(key, text);
    }
  }
  // Older versions marked these types only by attributes.
  if (link->m_linkType == ELinkType::eAuxiliary) {
    // DerivedPart is asked first, so a derived link in a drawing doesn't become a required one.
    // Once the attribute is removed, the type alone says that the link is derived.
    if (link->attributeValue("DerivedPart") == L"1") {
      link->m_linkType = ELinkType::eDerived;
      link->removeAttribute("DerivedPart");
    } else if (documentType == "OrvidaDrawingDocType" && !link->attributeExists(LinkUtility::IndirectLinkAttribute) &&
               !link->attributeExists("OrvidaDwgToTessaplan")) {
      link->m_linkType = ELinkType::eRequired;
    }
  }
  finishLoad(*link, resolved);
  return link;
}

// The common end of both loads. A resolved path from the manifest is just a hint, except for cloud
// files.
void Link::finishLoad(LinkInfo& link, const std::wstring& resolvedPath) {
  link.m_bResolvedPathIsHint = link.m_pathType != EPathType::eCloudFileItem;
  link.init(nullptr, resolvedPath);
  link.m_bPersistent = true;
  link.takeVersionNumber(link.versionUrn());
}

// If a relative link was given an absolute path, a relative path is stored as soon as there is one.
void Link::prepareSave(LinkInfo& link) {
  QV_CHECK(link.m_bPersistent, "pLink->m_bPersistent");
  // A link without a manager, such as one just loaded, keeps its path as it is. The check below
  // comes after storePath because that may replace the path.
  if (link.linkMgr()) link.storePath(link.toPath());
  QV_CHECK(!link.m_bPersistent || !LinkUtility::isReferencedFilePath(link.toPath()),
           "!pLink->m_bPersistent || LinkUtility::isReferencedFilePath(pLink->m_toPath) == false");
}

void Link::save(const std::shared_ptr<LinkInfo>& link, IBinaryWriteStream* stream, unsigned version) {
  save(link, link->useCount(), stream, version);
}

void Link::save(const std::shared_ptr<LinkInfo>& link, unsigned useCount, IBinaryWriteStream* stream,
                unsigned version) {
  // Must come before the first write, since it may change the target path that is written below.
  prepareSave(*link);
  write(stream, link->name());
  if (version <= 10) write(stream, std::wstring());
  write(stream, link->fromPath());
  write(stream, link->toPath());
  write(stream, link->resolvedToPath());
  stream->write(static_cast<int>(link->linkType()));
  stream->write(static_cast<int>(link->pathType()));
  stream->write(useCount);
  if (!hasAttributes(version, link->pathType())) return;
  write(stream, link->timeStamp());
  const LinkInfo::Attributes attributes = link->attributes();
  const LinkInfo::TargetVersions versions = link->targetVersionsToSave();
  // The versions count as one more pair. With two attributes and the versions 3 and 12, the count
  // is 3, and load runs its loop three times.
  stream->write(static_cast<unsigned>(attributes.size()) + !versions.empty());
  if (!versions.empty()) {
    write(stream, targetVersions);
    write(stream, textOf(versions));
  }
  for (const auto& [key, value] : attributes) {
    write(stream, key);
    // The pair is counted above, so it must be written, though without the address. load drops it.
    write(stream, key == targetPointer ? std::wstring() : value);
  }
}

std::shared_ptr<LinkInfo> Link::load(const XMLNode& node) {
  const std::shared_ptr<LinkInfo> link(new LinkInfo);
  link->m_name = node[XmlManifestStream::linkNameAttr()].asStr();
  link->m_fromPath = node[XmlManifestStream::linkFromPathAttr()].asStr();
  link->m_toPath = node[XmlManifestStream::linkToPathAttr()].asStr();
  link->m_linkType = static_cast<ELinkType>(node[XmlManifestStream::linkTypeAttr()].asUint32());
  link->m_pathType = static_cast<EPathType>(node[XmlManifestStream::linkPathTypeAttr()].asUint32());
  link->m_useCount = node[XmlManifestStream::linkUseCountAttr()].asUint32();
  link->m_targetVersions = versionsFrom(node[XmlManifestStream::linkTargetVersionsAttr()].asStr());
  // The mark counts by its presence, and its value isn't read. So save must leave it out for other
  // links.
  if (node[XmlManifestStream::linkRecoverCDAttr()].exists())
    link->m_attributeVec.emplace_back(LinkUtility::RecoverCDLinkAttribute, L"true");
  finishLoad(*link, node[XmlManifestStream::linkResolvedToPathAttr()].asStr());
  return link;
}

void Link::save(const std::shared_ptr<LinkInfo>& link, unsigned useCount, const XMLNode& node) {
  prepareSave(*link);
  node[XmlManifestStream::linkNameAttr()] = link->name();
  node[XmlManifestStream::linkFromPathAttr()] = link->fromPath();
  node[XmlManifestStream::linkToPathAttr()] = link->toPath();
  node[XmlManifestStream::linkResolvedToPathAttr()] = link->resolvedToPath();
  node[XmlManifestStream::linkTypeAttr()] = static_cast<unsigned>(link->linkType());
  node[XmlManifestStream::linkPathTypeAttr()] = static_cast<unsigned>(link->pathType());
  node[XmlManifestStream::linkUseCountAttr()] = useCount;
  if (const LinkInfo::TargetVersions versions = link->targetVersionsToSave(); !versions.empty())
    node[XmlManifestStream::linkTargetVersionsAttr()] = textOf(versions);
  if (LinkUtility::isRecoveryCDLink(link)) node[XmlManifestStream::linkRecoverCDAttr()] = true;
}
}
