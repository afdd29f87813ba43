// The records of manifests in XML. Elements and attributes stand in any order.
//
//   Manifest                                      ; of a document
//     GeLibVersion                                ; texts, like the next four
//     [DocumentType Id Description]
//     CurrentVersion CurrentVersion               ; the document's identifier, then its current version
//     LastSavedSoftwareVersion PersistedVersion
//     maxDocMigratorNumbersKey > maxDocMigratorNumberKey* ...ModuleKey ...ValueKey
//     PreviousSavedVersions > PreviousSavedVersion*
//     Links                                       ; see LinkPersistence.cpp
//     Assets ActiveAsset VisibleAssetSequenceNames HiddenAssetSequenceNames       ; see joined()
//
//   Manifest AssetName AssetGuid AssetRevisionGuid AssetPhysicalChangeGuid AssetTypeId AssetSubTypeId PersistedVersion
//            AssetHidden [ParentAssetGuid] AssetNextAvailableSegmentId            ; of an asset
//     maxAssetMigratorNumbersKey > maxAssetMigratorNumberKey* ...ModuleKey ...ValueKey
//     [AssetProperties > AssetProperty* PropertyName PropertyValue]               ; all but the one above
//     [ReferenceAssets > ReferenceAsset* LinkName AssetGuid AssetRevisionGuid AssetPhysicalChangeGuid
//                                        RefdAssetUseCount RefdAssetLinkType]
//     Segments > Segment* > SegmentId SegmentName SegmentType
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/XmlTexts.h"

#include <algorithm>
#include <sstream>

namespace Qv {
namespace {
using Names = XmlManifestStream;
// This property is stored as an attribute of the root and not in the property list, so writing and
// reading both treat it separately.
constexpr const char* physicalChangeGuid = "physicalChangeGuid";

const XMLString& propertiesKey() {
  static const auto& string = *new XMLString(L"AssetProperties");
  return string;
}

// Returns the new element so that callers can nest others in it. Elements that only hold others or
// attributes get an empty text.
XMLNode add(XMLNode parent, const XMLString& name, const std::string& text = {}) {
  return parent.appendChild(name.narrow(), text);
}

// For elements that must be there. Optional ones are looked up with child() directly, so that
// their absence isn't an error.
XMLNode get(const XMLNode& parent, const XMLString& name) {
  const XMLNode child = parent.child(name);
  if (!child.exists()) throwCorrupt("a manifest");
  return child;
}

// For reading required attributes only. Writers use node[name] directly, since the attribute
// doesn't exist yet at that point and this would throw.
XMLAttributeProxy attribute(const XMLNode& node, const XMLString& name) {
  const XMLAttributeProxy attribute = node[name];
  if (!attribute.exists()) throwCorrupt("a manifest");
  return attribute;
}

// The caller chooses the type to parse, such as uint64 for the software version. Text that can't
// be parsed makes the manifest corrupt.
template <class T>
T number(const XMLNode& node) {
  T value{};
  if (!numberFromText(node.narrowText(), value)) throwCorrupt("a manifest");
  return value;
}

XMLNode makeRoot(XMLDocument& document) {
  document.setRoot(document.createNode(Names::manifestKey()));
  return document.root();
}

// Both read() functions start with this, so XML with another root is refused before any field is
// set.
void checkRoot(const XMLNode& root) {
  if (!root.isNamed(Names::manifestKey().narrow())) throwCorrupt("a manifest");
}

// Holds references, so the key functions must return strings that live on. A key returned by value
// would dangle as soon as ofDocument() or ofAsset() returns.
struct MigratorNames {
  const XMLString &list, &item, &module, &number;
};
MigratorNames ofDocument() {
  return {Names::maxDocMigratorNumbersKey(), Names::maxDocMigratorNumberKey(), Names::maxDocMigratorNumberModuleKey(),
          Names::maxDocMigratorNumberValueKey()};
}
MigratorNames ofAsset() {
  return {Names::maxAssetMigratorNumbersKey(), Names::maxAssetMigratorNumberKey(),
          Names::maxAssetMigratorNumberModuleKey(), Names::maxAssetMigratorNumberValueKey()};
}

// The list element is written even if there are no numbers. Otherwise each module gets one item
// with two attributes, one for its name and one for its number.
void writeNumbers(const XMLNode& root, const MigratorNames& names, const MigratorNumbers& numbers) {
  const XMLNode list = add(root, names.list);
  for (const auto& [module, number] : numbers) {
    const XMLNode item = add(list, names.item);
    item[names.module] = module;
    item[names.number] = number;
  }
}

// An item that lacks its module or number makes the manifest corrupt. If a module is listed twice,
// the later number wins.
void readNumbers(const XMLNode& root, const MigratorNames& names, MigratorNumbers& numbers) {
  for (const XMLNode& item : root.child(names.list).getChildren())
    numbers[attribute(item, names.module).asHStr()] = attribute(item, names.number).asUint32();
}

// Tabs separate the names. A tab inside a name is replaced by this character, which nobody types.
constexpr wchar_t tabInName = L'\x1f';

// The names "A" and "B<tab>C" become "A<tab>B<1F>C", which splitNames() turns back into the same
// two names. The loop copies each name, so the replacement doesn't change the record.
std::wstring joined(const std::vector<std::wstring>& names) {
  std::wstring text;
  for (std::wstring name : names) {
    std::ranges::replace(name, L'\t', tabInName);
    text += (text.empty() ? L"" : L"\t") + name;
  }
  return text;
}

// An empty text gives no names at all, not one empty name, so an empty list comes back as empty.
std::vector<std::wstring> splitNames(const std::wstring& text) {
  std::vector<std::wstring> names;
  std::wistringstream stream(text);
  for (std::wstring name; std::getline(stream, name, L'\t');) {
    std::ranges::replace(name, tabInName, L'\t');
    names.push_back(name);
  }
  return names;
}
}

// ---- Documents ----

XMLNode DocumentManifest::write(XMLDocument& document) const {
  const XMLNode root = makeRoot(document);
  add(root, Names::geLibVersionKey(), m_geLibVersion);
  // Only the id and the description of the type are stored; its name and extension aren't written
  // in this form. Without an id there is no element, and read() leaves the id as it was.
  if (!m_docTypeId.empty()) {
    const XMLNode type = add(root, Names::documentTypeKey());
    type[Names::idAttr()] = m_docTypeId;
    type[Names::descriptionAttr()] = m_docTypeDescription;
  }
  // Two elements with the same name are told apart only by their order: read() takes the first as
  // the identifier and the one right after it as the version. Nothing may be added between them.
  add(root, Names::currentVersionkey(), HStringfromUuid(m_docIdentifier));
  add(root, Names::currentVersionkey(), HStringfromUuid(m_versionGuid));
  add(root, Names::lastSavedSoftwareVerKey(), numberToText(m_softwareVersion));
  add(root, Names::persistedVersionKey(), numberToText(m_nPersistedVersion));
  writeNumbers(root, ofDocument(), m_maxMigratorNumbers);
  const XMLNode versions = add(root, Names::previousSavedVersKey());
  for (const auto& version : m_previousVersions) add(versions, Names::previousSavedVerKey(), HStringfromUuid(version));
  // Left empty here and returned for the caller to fill. It is added now so that it stands before
  // Assets, even though its contents come last.
  const XMLNode links = add(root, Names::linksKey());
  const XMLNode assets = add(root, Names::assetsKey());
  assets[Names::activeAssetGUIDAttr()] = m_activeAssetGuid;
  assets[Names::visibleAssetSequenceNamesAttr()] = joined(m_visibleAssetNames);
  assets[Names::hiddenAssetSequenceNamesAttr()] = joined(m_hiddenAssetNames);
  return links;
}

void DocumentManifest::read(const XMLNode& root) {
  checkRoot(root);
  // The fields down to the migrator numbers are read for every layout, because checkVersions()
  // needs them to refuse a file with the right message.
  m_softwareVersion = number<uint64>(get(root, Names::lastSavedSoftwareVerKey()));
  m_nPersistedVersion = number<unsigned>(get(root, Names::persistedVersionKey()));
  if (const XMLNode type = root.child(Names::documentTypeKey()); type.exists()) {
    m_docTypeId = attribute(type, Names::idAttr()).asHStr();
    m_docTypeDescription = type[Names::descriptionAttr()].asStr();
  }
  readNumbers(root, ofDocument(), m_maxMigratorNumbers);
  // With another layout the record stays incomplete. Callers must check the version before they
  // use the other fields.
  if (m_nPersistedVersion != Document::latestPersistedVersion()) return;

  m_geLibVersion = root.child(Names::geLibVersionKey()).narrowText();
  // The version is expected in the element directly after the identifier. If that element has
  // another name, the identifier serves as the version too.
  const XMLNode identifier = get(root, Names::currentVersionkey()), next = identifier.nextSibling();
  m_docIdentifier = fromString(identifier.narrowText());
  m_versionGuid = next.isNamed(Names::currentVersionkey().narrow()) ? fromString(next.narrowText()) : m_docIdentifier;
  // Appends to the list, so the record should be a new one.
  for (const XMLNode& version : root.child(Names::previousSavedVersKey()).getChildren())
    m_previousVersions.push_back(fromString(version.narrowText()));
  // The element and the active asset's guid are required. The two lists of names are read without
  // that check.
  const XMLNode assets = get(root, Names::assetsKey());
  m_activeAssetGuid = attribute(assets, Names::activeAssetGUIDAttr()).asUuid();
  m_visibleAssetNames = splitNames(assets[Names::visibleAssetSequenceNamesAttr()].asStr());
  m_hiddenAssetNames = splitNames(assets[Names::hiddenAssetSequenceNamesAttr()].asStr());
}

// ---- Assets ----

namespace {
void writeProperties(const XMLNode& root, const std::map<std::string, std::wstring>& properties) {
  XMLNode list;
  for (const auto& [name, value] : properties) {
    if (name == physicalChangeGuid) continue;
    // The list is made for the first property that belongs in it. An asset that has only its
    // change guid thus gets no AssetProperties element.
    if (!list.exists()) list = add(root, propertiesKey());
    XMLNode property = list.appendChild("AssetProperty");
    property.appendAttribute("PropertyName", name);
    property.appendAttribute("PropertyValue", ToHString(value));
  }
}

void writeReferences(const XMLNode& root, const std::vector<AssetManifest::Reference>& references) {
  // Without references the element is left out, which is why read() doesn't insist on it.
  if (references.empty()) return;
  const XMLNode list = add(root, Names::referenceAssetsKey());
  for (const AssetManifest::Reference& reference : references) {
    const XMLNode node = add(list, Names::referenceAssetKey());
    node[Names::linkNameAttr()] = reference.linkName;
    node[Names::assetGuidAttr()] = reference.targetAsset;
    node[Names::assetRevisionGuidAttr()] = reference.targetRevision;
    node[Names::assetPhysicalChangeGuidAttr()] = reference.physicalChange;
    node[Names::refdAssetUseCountAttr()] = reference.useCount;
    node[Names::refdAssetLinkTypeAttr()] = reference.linkType;
  }
}

// The values must follow the order of the fields in Reference, which isn't the order in which the
// attributes are written. The link name and the change guid may be missing; the other four are
// required.
AssetManifest::Reference readReference(const XMLNode& node) {
  return {node[Names::linkNameAttr()].asStr(),
          attribute(node, Names::assetGuidAttr()).asUuid(),
          attribute(node, Names::assetRevisionGuidAttr()).asUuid(),
          attribute(node, Names::refdAssetUseCountAttr()).asUint32(),
          attribute(node, Names::refdAssetLinkTypeAttr()).asUint32(),
          node[Names::assetPhysicalChangeGuidAttr()].asUuid()};
}
}

void AssetManifest::write(XMLDocument& document) const {
  const XMLNode root = makeRoot(document);
  root[Names::assetNameAttr()] = name;
  root[Names::assetGuidAttr()] = guid;
  root[Names::assetRevisionGuidAttr()] = revisionGuid;
  // Throws std::out_of_range if the asset has no such property. XmlDocumentStreamer makes sure of
  // it before the record is built.
  root[Names::assetPhysicalChangeGuidAttr()] = properties.at(physicalChangeGuid);
  root[Names::assetTypeIdAttr()] = typeId;
  root[Names::assetSubTypeIdAttr()] = subTypeId;
  root[Names::persistedVersionKey()] = persistedVersion;
  root[Names::assetHiddenAttr()] = isHidden;
  // Only a hidden asset has this attribute, and read() requires it then. If a visible asset has a
  // parent, the record's parentGuid isn't stored.
  if (isHidden) root[Names::parentAssetGuidAttr()] = parentGuid;
  root[Names::assetNextAvailableSegmentIdAttr()] = nextSegmentId;
  writeNumbers(root, ofAsset(), maxMigratorNumbers);
  writeProperties(root, properties);
  writeReferences(root, references);
  // Written even without segments, because read() takes a missing element as corruption.
  const XMLNode list = add(root, Names::segmentsKey());
  for (const StoredSegment& segment : segments) {
    const XMLNode node = add(list, Names::segmentKey());
    add(node, Names::segmentIdKey(), numberToText(segment.id));
    add(node, Names::segmentNameKey(), segment.name);
    add(node, Names::segmentTypeKey(), segment.typeId);
  }
}

void AssetManifest::read(const XMLNode& root) {
  checkRoot(root);
  // The version, the type and the migrator numbers are read for every layout, since the version
  // check needs them. The other fields are filled only if the layout is the current one.
  persistedVersion = attribute(root, Names::persistedVersionKey()).asUint32();
  typeId = attribute(root, Names::assetTypeIdAttr()).asHStr();
  readNumbers(root, ofAsset(), maxMigratorNumbers);
  if (persistedVersion != Document::latestPersistedVersion()) return;

  name = attribute(root, Names::assetNameAttr()).asStr();
  guid = attribute(root, Names::assetGuidAttr()).asUuid();
  revisionGuid = attribute(root, Names::assetRevisionGuidAttr()).asUuid();
  subTypeId = root[Names::assetSubTypeIdAttr()].asHStr();
  isHidden = attribute(root, Names::assetHiddenAttr()).asBool();
  if (isHidden) parentGuid = attribute(root, Names::parentAssetGuidAttr()).asUuid();
  nextSegmentId = attribute(root, Names::assetNextAvailableSegmentIdAttr()).asUint32();
  for (const XMLNode& property : root.child(propertiesKey()).getChildren())
    properties[property[L"PropertyName"].asHStr()] = property[L"PropertyValue"].asStr();
  // Puts the root's attribute back among the properties, where ensureChangeGuid() and write() look
  // for it. It comes after the loop, so it replaces a listed property of the same name.
  properties[physicalChangeGuid] = fromUuid(root[Names::assetPhysicalChangeGuidAttr()].asUuid());
  for (const XMLNode& reference : root.child(Names::referenceAssetsKey()).getChildren())
    references.push_back(readReference(reference));
  // A child whose id isn't a number is skipped without an error. Once the id has been read, the
  // name and the type are required, and a missing one makes the manifest corrupt.
  for (const XMLNode& node : get(root, Names::segmentsKey()).getChildren())
    if (StoredSegment segment; numberFromText(node.child(Names::segmentIdKey()).narrowText(), segment.id)) {
      segment.name = get(node, Names::segmentNameKey()).narrowText();
      segment.typeId = get(node, Names::segmentTypeKey()).narrowText();
      segments.push_back(std::move(segment));
    }
}
}
