/*
 * Converts the meta data of a segment to an XML document and back. A save collects names,
 * versions, meta-type records and the id counter from the segment, and the records must exist by
 * then. A load puts the values straight into the segment in the order of reading, so an exception
 * halfway leaves it partly filled. Versions are compared as soon as they are known, and any
 * difference, newer or older, ends the load.
 */
#include "DataModel/Segment/Impl/SegmentXmlMetaStreamer.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlMetaStream.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Objects/MetaType.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/XmlTexts.h"

#include <algorithm>

namespace Qv {
namespace {
using Names = XmlMetaStream;

// Writes each id with a hyphen behind it.
std::string toText(const std::vector<uint64>& ids) {
  std::string text;
  // The ids 5 and 12 become "5-12-", and an empty list becomes an empty text. The order is kept,
  // and SegmentImpl::isPersisted() relies on its being ascending.
  for (const uint64 id : ids) text += std::to_string(id) + '-';
  return text;
}

std::vector<uint64> idsFromText(std::string_view text) {
  std::vector<uint64> ids;
  while (!text.empty()) {
    // Without a further hyphen, find() gives npos, and the minimum makes the rest of the text the
    // last id. So "5-12" reads like "5-12-".
    const std::size_t length = std::min(text.find('-'), text.size());
    // An empty piece is skipped, so "5--7" gives 5 and 7. Otherwise the number is parsed straight
    // into the new element, and a piece that isn't a number ends the load.
    if (length != 0 && !numberFromText(text.substr(0, length), ids.emplace_back())) throwCorrupt("entity ids");
    text.remove_prefix(std::min(length + 1, text.size()));
  }
  return ids;
}

XMLAttributeProxy get(const XMLNode& node, const XMLString& name) {
  const XMLAttributeProxy attribute = node[name];
  // Attributes read through this function are required. Those read directly from the node, such as
  // the base type, the add-in and the entity ids of a record, may be missing.
  if (!attribute.exists()) throwCorrupt("segment meta data");
  return attribute;
}
}

SegmentXmlMetaStreamer::SegmentXmlMetaStreamer(Segment* segment, IXmlWriteStream* stream)
    : m_pSegment(segment), m_segment(*segment->impl()), m_pWriteStream(stream) {}

// ---- saving ----

void SegmentXmlMetaStreamer::save(Status& status) {
  XmlMetaStream stream(m_pSegment, /*isReading*/ false, m_pWriteStream);
  stream.initialize(status);
  XMLDocument& document = stream.document();
  XMLNode root = document.createNode(Names::metaStreamKey());
  document.setRoot(root);
  root[Names::segmentNameAttr()] = m_segment.userName();
  root[Names::segmentIdAttr()] = m_segment.id();
  root[Names::currentVersionAttr()] = m_segment.currentVersion();
  root[Names::lastSavedSoftwareVerAttr()] = m_segment.lastSavedSoftwareVersion().versionNumber();
  // This is the number of the stream's format, which checkStreamVersion() compares on loading. The
  // current version above is a UUID that belongs to the segment's content.
  root[Names::persistedVersionAttr()] = currentVersion();

  const XMLNode type = root.appendChild(Names::segmentTypeKey().narrow());
  const SegmentImpl::StoredType storedType = m_segment.storedType();
  type[Names::segmentTypeIdAttr()] = storedType.identifier;
  type[Names::addinAttr()] = storedType.addIn;
  type[Names::velkornTypeAttr()] = storedType.kind;

  XMLNode versions = root.appendChild(Names::previousSavedVersionsKey().narrow());
  for (const auto& version : m_segment.previousSavedVersions())
    versions.appendChild(Names::previousSavedVersionKey().narrow(), HStringfromUuid(version));

  XMLNode records = root.appendChild(Names::persistedMetaTypeRecordsKey().narrow());
  for (const MetaTypeRecord& record : m_segment.persistedMetaTypes()) {
    const XMLNode node = records.appendChild(Names::persistedMetaTypeRecordKey().narrow());
    node[Names::metaTypeIdAttr()] = record.identifier ? record.identifier->name() : std::string();
    // An empty text stands for a type without a base, and readMetaTypes() turns it back into a
    // null pointer.
    node[Names::baseMetaTypeIdAttr()] = record.baseIdentifier ? record.baseIdentifier->name() : std::string();
    node[Names::versionAttr()] = record.version;
    node[Names::addinAttr()] = record.addInIdentifier;
    node[Names::entityIdsAttr()] = toText(record.entityIds);
  }

  root.appendChild(Names::rootEntityIdsKey().narrow())[Names::entityIdsAttr()] = toText(m_segment.rootIds());
  root[Names::highestIdAttr()] = m_segment.highestIdToSave();
  stream.terminate(status);
}

// ---- loading ----

// The list of roots is not read, since each entity's own record tells whether it is a root, and its name.
void SegmentXmlMetaStreamer::load(Status& status) {
  XmlMetaStream stream(m_pSegment, /*isReading*/ true, nullptr);
  stream.initialize(status);
  if (status.isError()) return;
  const XMLNode node = stream.metaStreamNode();
  if (!node.isNamed(Names::metaStreamKey().narrow())) throwCorrupt("segment meta data");
  m_segment.userName(get(node, Names::segmentNameAttr()).asHStr());
  m_segment.id(get(node, Names::segmentIdAttr()).asUint32());
  m_segment.currentVersion(get(node, Names::currentVersionAttr()).asUuid());
  m_segment.lastSavedSoftwareVersion(
      SoftwareVersion::VersionInfo(get(node, Names::lastSavedSoftwareVerAttr()).asUint64()));
  m_segment.persistedVersion(get(node, Names::persistedVersionAttr()).asUint32());
  // The check comes after the software version and the stream version are set, since the message
  // takes both from the segment. It comes before the rest, whose layout depends on the stream
  // version.
  checkStreamVersion();
  // Add-in and kind are read only for a type that isn't known here. The identifier is the one the
  // segment already has, not the one in the stream.
  if (const XMLNode type = node.child(Names::segmentTypeKey()); !m_segment.isTypeKnown())
    m_segment.unknownType({m_segment.storedType().identifier, get(type, Names::addinAttr()).asHStr(),
                           get(type, Names::velkornTypeAttr()).asUint32()});
  for (const XMLNode& version : node.child(Names::previousSavedVersionsKey()).getChildren())
    m_segment.previousSavedVersions().push_back(fromString(version.narrowText()));
  readMetaTypes(node.child(Names::persistedMetaTypeRecordsKey()));
  m_segment.xSegRefTable().xSegRefItems({});  // in XML, each reference describes its place itself
  const uint64 nextId = get(node, Names::highestIdAttr()).asUint64();
  // The counter is tested before the segment takes it over, so that no new entity gets an id that
  // can't be stored.
  if (!SegmentImpl::isStorableId(nextId)) throwCorrupt("next entity id");
  m_segment.loadHighestId(nextId);
}

void SegmentXmlMetaStreamer::checkStreamVersion() const {
  const std::uint32_t version = m_segment.persistedVersion();
  // Only an equal version passes. With the current version 1, a stored 2 is refused as newer and a
  // stored 0 as older.
  if (version != currentVersion()) refuse(version > currentVersion(), streamerVersions(m_segment, currentVersion()));
}

void SegmentXmlMetaStreamer::refuse(bool isNewer, const VersionDetails& details) const {
  if (isNewer)
    refuseNewerVersion(
        L"The file you are trying to open was last saved as a new version of the software. It cannot be opened!",
        details, m_segment);
  refuseVersion(
      L"The file you are trying to open was last saved as a previous version of the software. It cannot be opened in "
      L"XML mode!",
      details, "Migration is not supported in XML model!");
}

void SegmentXmlMetaStreamer::readMetaTypes(const XMLNode& records) {
  // Records from before would otherwise stay beside the ones now read.
  m_segment.clearPersistedMetaTypes();
  for (const XMLNode& node : records.getChildren()) {
    MetaTypeRecord record;
    // The identifier is created if need be, so that a type unknown here still has a record with
    // its name, base and add-in for UnknownTypes to describe.
    record.identifier = UniqueString::find(get(node, Names::metaTypeIdAttr()).asHStr(), /*create*/ true);
    if (const std::string baseId = node[Names::baseMetaTypeIdAttr()].asHStr(); !baseId.empty())
      record.baseIdentifier = UniqueString::find(baseId, /*create*/ true);
    record.version = get(node, Names::versionAttr()).asUint32();
    record.addInIdentifier = node[Names::addinAttr()].asHStr();
    record.entityIds = idsFromText(node[Names::entityIdsAttr()].asHStr());
    const MetaType* const metaType = SegmentImpl::findStoredType(record);
    // An unknown type has no version to compare, so its record is kept. For a known class of
    // version 4, a stored 5 is refused as newer and a stored 3 as older, because XML data isn't
    // migrated.
    if (metaType && record.version != metaType->version())
      refuse(record.version > metaType->version(), metaTypeVersions(m_segment, *metaType, record.version));
    m_segment.addPersistedMetaType(std::move(record));
  }
}
}
