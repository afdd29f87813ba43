//   meta   = userName str, segmentId u32, currentVersion uuid,
//            legacy u32                ; 1234; V<=5: software version
//            V u32                     ; 8 is written, above 8 refused, below 8 migrated
//            [V>=6: software u64]
//            typeId str, typeAddIn str, kind u32
//            n u32, uuid{n}            ; earlier versions
//            n u32, record{n}          ; record i has index 256+i
//            n u32, rootEntityId u64{n}                  ; ascending, as all lists below
//            n u32, (entityId u64, position u64){n}
//            n u32, (entityId u64, commonDataPosition u64){n}
//            [V>=2: nextId u64]        ; the counter after a load is one above: each reopening skips an id
//            [V>=5: table]             ; see XSegRefTable.cpp
//            [V>=8: n u32, (module str, number u32){n}]
//   record = id str, baseId str, version u32, addIn str, n u32, entityId u64{n}
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Impl/SegmentVersions.h"
#include "DataModel/Segment/SegmentTestor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Objects/MetaType.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/ZipContentWriter.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace Qv {
namespace {
constexpr const wchar_t* noStream = L"Initializing segment meta stream failed!";

// Reads a value. Throws at the end of the stream, since the segment would get zeros otherwise.
template <class T>
T get(const IBinaryReadStream* stream) {
  T value{};
  bool isThere;
  if constexpr (std::is_arithmetic_v<T>)
    isThere = stream->read(value);
  else
    isThere = read(stream, value);
  if (!isThere) throwCorrupt("segment meta data");
  return value;
}

// Reads a count, and that many groups of numbers.
std::vector<uint64> getList(const IBinaryReadStream* stream, unsigned int groupSize) {
  // The count is widened before it is multiplied. In 32 bits, 0x80000000 pairs would wrap round to
  // 0 and pass the check below.
  const uint64 count = uint64(get<unsigned int>(stream)) * groupSize;
  const uint64 left = (stream->size() - stream->position()) / sizeof(uint64);
  // Checked before the list is allocated, so that a corrupt count can't demand a huge amount of
  // memory. With 80 bytes left there is room for 10 numbers, so a count of 6 pairs, which needs
  // 12, is refused. The second limit keeps the cast to unsigned int below from cutting the count.
  if (count > std::min<uint64>(left, std::numeric_limits<unsigned int>::max())) throwCorrupt("segment meta data");
  std::vector<uint64> list(count);
  stream->read(list.data(), static_cast<unsigned int>(count));
  return list;
}
}

// With a stream, save() writes straight into it. Without one, save() creates a part in the
// segment's folder. Loading doesn't use this stream but finds its own in the stored folder.
SegmentBinaryMetaStreamer::SegmentBinaryMetaStreamer(Segment* segment, IBinaryWriteStream* stream)
    : m_pSegment(segment), m_segment(*segment->impl()), m_pWriteStream(stream) {}

const std::wstring& SegmentBinaryMetaStreamer::metaStreamPartName() {
  // The string is never deleted, so the reference stays valid even while static objects are
  // destroyed at the end of the program.
  static const auto& name = *new std::wstring(L"MetaStream.dat");
  return name;
}

// ---- saving ----

void SegmentBinaryMetaStreamer::save(Status& status) {
  if (status.isError()) return;
  if (m_pWriteStream) return writeAll();
  ZipFolder* const folder = m_segment.streamFolder();
  if (!folder) return status.addError(noStream);
  constexpr std::size_t bytesForEntity = 5 * sizeof(uint64);  // an entity has its id in three lists, and two positions
  ZipContentWriter part(m_segment.entityPositions().size() * bytesForEntity);
  // A second streamer writes into the buffer, since this one has no stream. The part is created
  // only after everything has been written, so an exception on the way doesn't leave half a part
  // in the folder.
  SegmentBinaryMetaStreamer(m_pSegment, &part).writeAll();
  folder->createPart(metaStreamPartName(), part.finish());
}

// The fields carry no tags, so load() must read them in exactly this order. A new field needs a
// higher streamer version and a condition in load(), or older files would be read out of step.
void SegmentBinaryMetaStreamer::writeAll() const {
  write(m_pWriteStream, m_segment.userName());
  m_pWriteStream->write(m_segment.id());
  write(m_pWriteStream, fromUuid(m_segment.currentVersion()));
  // Fills the place where files up to version 5 have their software version. load() always reads
  // it, but uses it only for those files.
  m_pWriteStream->write(1234u);
  m_pWriteStream->write(currentVersion());
  m_pWriteStream->write(m_segment.lastSavedSoftwareVersion().versionNumber());
  const SegmentImpl::StoredType type = m_segment.storedType();
  write(m_pWriteStream, type.identifier);
  write(m_pWriteStream, type.addIn);
  m_pWriteStream->write(type.kind);
  m_pWriteStream->write(static_cast<unsigned int>(m_segment.previousSavedVersions().size()));
  for (const auto& version : m_segment.previousSavedVersions()) write(m_pWriteStream, fromUuid(version));
  writeMetaTypes();
  writePositions();
  m_pWriteStream->write(m_segment.highestIdToSave());
  m_segment.xSegRefTable().save(m_pWriteStream);
  writeMigratorNumbers();
}

void SegmentBinaryMetaStreamer::writeMetaTypes() const {
  m_pWriteStream->write(static_cast<unsigned int>(m_segment.persistedMetaTypes().size()));
  // The index of a record follows from its place in the list, so leaving out or reordering records
  // here would shift the indexes of those after them.
  for (const MetaTypeRecord& record : m_segment.persistedMetaTypes()) {
    write(m_pWriteStream, record.identifier ? record.identifier->name() : std::string());
    // An empty name stands for no base class, and readMetaTypes turns it back into null.
    write(m_pWriteStream, record.baseIdentifier ? record.baseIdentifier->name() : std::string());
    m_pWriteStream->write(record.version);
    write(m_pWriteStream, record.addInIdentifier);
    const auto count = static_cast<unsigned int>(record.entityIds.size());
    m_pWriteStream->write(count);
    if (count) m_pWriteStream->write(record.entityIds.data(), count);
  }
}

void SegmentBinaryMetaStreamer::writePositions() const {
  const std::vector<uint64> rootIds = m_segment.rootIds();
  m_pWriteStream->write(static_cast<unsigned int>(rootIds.size()));
  for (const uint64 id : rootIds) m_pWriteStream->write(id);
  const SegmentImpl::Positions& positions = m_segment.entityPositions();
  // The positions are sorted by id, so an entry for id 0 can only be the first one. If there is
  // one, its position has to be 0.
  QV_CHECK(positions.empty() || positions.front().first != 0 || positions.front().second == 0,
           "zeroEntityIdEntry->second == 0");
  for (const SegmentImpl::Positions* list : {&positions, &m_segment.commonDataPositions()}) {
    m_pWriteStream->write(static_cast<unsigned int>(list->size()));
    for (const auto& [id, position] : *list) {
      // Id and position are written as two neighbouring numbers, which readPositions gets back as
      // groups of two.
      const uint64 pair[] = {id, position};
      m_pWriteStream->write(pair, 2);
    }
  }
}

void SegmentBinaryMetaStreamer::writeMigratorNumbers() const {
  const MaxMigratorNumbers& current = m_segment.segmentType()->maxMigratorNumbers();
  const MaxMigratorNumbers& persisted = m_segment.persistedMaxMigratorNumbers();
  m_pWriteStream->write(static_cast<unsigned int>(persisted.size()));
  for (const auto& [module, number] : persisted) {
    const auto found = current.find(module);
    write(m_pWriteStream, module);
    // The higher number wins, so saving never lowers one: a persisted 3 with a current 5 gives 5,
    // and a persisted 7 stays 7. A module that the segment type doesn't know keeps its number.
    // Modules that are only in the current numbers aren't written.
    m_pWriteStream->write(found == current.end() ? number : std::max(number, found->second));
  }
}

// ---- loading ----

void SegmentBinaryMetaStreamer::load(Status& status) {
  const ZipFolder* const folder = m_segment.storedFolder();
  m_pReadStream = folder ? folder->getPart(metaStreamPartName()) : nullptr;
  if (!m_pReadStream) status.addError(noStream);
  if (status.isError()) return;
  m_pReadStream->seek(0);  // the stream may have been read before
  m_segment.userName(get<std::string>(m_pReadStream));
  m_segment.id(get<unsigned int>(m_pReadStream));
  m_segment.currentVersion(fromString(get<std::wstring>(m_pReadStream)));
  // What this number means depends on the streamer version, which comes after it. So it is kept
  // until readSoftwareVersion can decide.
  const auto legacyVersion = get<unsigned int>(m_pReadStream);
  m_segment.persistedVersion(get<unsigned int>(m_pReadStream));
  readSoftwareVersion(legacyVersion);
  // The software version has to be known by now, because the check for disallowed migration asks
  // for it. Nothing more may be read before the check, since a newer version may have another
  // layout from here on.
  checkStreamerVersion();
  readSegmentType();
  // Loading appends to this list, so without clearing it a second load would double the entries.
  m_segment.previousSavedVersions().clear();
  for (auto count = get<unsigned int>(m_pReadStream); count > 0; --count)
    m_segment.previousSavedVersions().push_back(fromString(get<std::wstring>(m_pReadStream)));
  readMetaTypes();
  readPositions();
  const unsigned int version = m_segment.persistedVersion();
  if (version >= 2) {
    const auto nextId = get<uint64>(m_pReadStream);
    if (!SegmentImpl::isStorableId(nextId)) throwCorrupt("next entity id");
    m_segment.loadHighestId(nextId);
  } else if (const SegmentImpl::Positions& positions = m_segment.entityPositions(); !positions.empty()) {
    m_segment.updatePersistedHighestId(positions.back().first + 1);
    // A reference may be read before its target. If the target's id had never been given away, the reference would
    // become null.
    m_segment._resetNextAvailableId(positions.back().first);
  }
  if (version >= 5) m_segment.xSegRefTable().load(m_pReadStream);
  // If the file doesn't name a module, the data has been through none of its migrators.
  m_segment.clearPersistedMaxMigratorNumbers();
  if (version >= 8) readMigratorNumbers();
}

void SegmentBinaryMetaStreamer::readSoftwareVersion(unsigned int legacyVersion) {
  // Up to version 5 the software version is the number already read, and nothing may be taken from
  // the stream here. From version 6 on, a 64-bit number follows and must be consumed.
  if (m_segment.persistedVersion() <= 5)
    return m_segment.lastSavedSoftwareVersion(SoftwareVersion::versionInfo(legacyVersion));
  m_segment.lastSavedSoftwareVersion(SoftwareVersion::VersionInfo(get<uint64>(m_pReadStream)));
}

void SegmentBinaryMetaStreamer::checkStreamerVersion() const {
  const unsigned int version = m_segment.persistedVersion();
  if (version == currentVersion()) return;
  VersionDetails details = streamerVersions(m_segment, currentVersion());
  // Everything after this branch treats the file as older, so it relies on the refusal not
  // returning.
  if (version > currentVersion())
    refuseNewerVersion(
        L"The file you are trying to open was last saved as a new version of the software. It cannot be opened!",
        details, m_segment);
  const AssetType* const assetType = m_pSegment->asset()->assetType();
  if (!assetType->migrationDisallowed(persistedSoftwareVersion(m_segment))) return markAssetMigrating();
  details.insert(details.begin(), {L"Asset Type: %1%", assetType->name()});
  refuseVersion(
      L"The file you are trying to open contains some data which does not support migration. The open will be aborted!",
      details, "Migration is not supported!");
}

void SegmentBinaryMetaStreamer::readSegmentType() const {
  auto segTypeId = get<std::string>(m_pReadStream);
  auto addIn = get<std::string>(m_pReadStream);
  const auto velkornType = get<unsigned int>(m_pReadStream);
  const Asset* const asset = m_pSegment->asset();
  // For built-in types in files up to version 6, the stored names are replaced by the present
  // ones, so that the checks below compare like with like. If no type is found for the number, the
  // stored identifier stays, but the add-in is still taken from the asset type.
  if (m_segment.persistedVersion() <= 6 && velkornType != SegmentType::eAddIn) {
    const auto type = static_cast<SegmentType::EVelkornType>(velkornType);
    if (const SegmentType* const knownType = SegmentTypeMgr::get()->segmentType(asset, type))
      segTypeId = knownType->identifier();
    addIn = asset->assetType()->addIn();
  }
  // An unknown type keeps the add-in and the kind from the file, together with the identifier that
  // the segment already has. These are the three values that writeAll needs to store the type
  // again.
  if (!m_segment.isTypeKnown())
    return m_segment.unknownType({m_segment.storedType().identifier, std::move(addIn), velkornType});
  if (asset->isAddInMissing()) return;
  QV_CHECK(m_pSegment->segmentType()->identifier() == segTypeId);
  QV_CHECK(m_pSegment->segmentType()->addIn() == addIn);
  QV_CHECK(static_cast<unsigned int>(m_pSegment->segmentType()->velkornType()) == velkornType,
           "(uint32)m_pSegment->segmentType()->velkornType() == velkornType");
}

void SegmentBinaryMetaStreamer::readMetaTypes() {
  // The asset is marked only after the loop, because a later record may still refuse the
  // migration.
  bool needsMigration = false;
  m_segment.clearPersistedMetaTypes();
  for (auto count = get<unsigned int>(m_pReadStream); count > 0; --count) {
    MetaTypeRecord record;
    // The name is created if it isn't known yet, so that a class without a meta type keeps its
    // identifier and can be saved again.
    record.identifier = UniqueString::find(get<std::string>(m_pReadStream), /*create*/ true);
    if (const auto baseId = get<std::string>(m_pReadStream); !baseId.empty())
      record.baseIdentifier = UniqueString::find(baseId, /*create*/ true);
    record.version = get<unsigned int>(m_pReadStream);
    record.addInIdentifier = get<std::string>(m_pReadStream);
    const MetaType* const metaType = SegmentImpl::findStoredType(record);
    // An unknown class has no version to compare with, so it neither refuses the file nor starts a
    // migration.
    if (metaType && record.version != metaType->version()) {
      checkMigration(*metaType, record.version);
      needsMigration = true;
    }
    record.entityIds = getList(m_pReadStream, 1);
    m_segment.addPersistedMetaType(std::move(record));
  }
  if (needsMigration) markAssetMigrating();
}

void SegmentBinaryMetaStreamer::checkOlderFileIsWanted() const {
  // Without a testor, older files are accepted.
  if (m_segment.segmentTestor() && m_segment.segmentTestor()->refusesOlderFiles())
    throw Exception(L"The file is of an older version. Only a whole document can be migrated.");
}

void SegmentBinaryMetaStreamer::markAssetMigrating() const {
  // This may throw, so it comes before the asset is changed.
  checkOlderFileIsWanted();
  m_pSegment->asset()->markMigrating();
}

// Returns only if the stored version may be migrated. With a present version of 4, a stored 5 is
// refused as newer. A stored 2 passes if neither the meta type disallows migration from 2 nor the
// asset type disallows it from the software version that saved the file.
void SegmentBinaryMetaStreamer::checkMigration(const MetaType& metaType, std::uint32_t persistedVersion) const {
  VersionDetails details = metaTypeVersions(m_segment, metaType, persistedVersion);
  if (persistedVersion > metaType.version())
    refuseNewerVersion(
        L"The file you are trying to open was last saved in a newer version of the software. It cannot be opened!",
        details, m_segment);
  const AssetType* const assetType = m_pSegment->asset()->assetType();
  if (!metaType.migrationDisallowed(persistedVersion) &&
      !assetType->migrationDisallowed(persistedSoftwareVersion(m_segment)))
    return;
  details.insert(details.begin(), {L"Asset Type: %1%", assetType->name()});
  refuseVersion(L"The file you are trying to open contains some non-migratable data. The open will be aborted!",
                details, "Clients don't want to support migration of some of their schema changes!");
}

void SegmentBinaryMetaStreamer::readPositions() {
  getList(m_pReadStream, 1);  // passes over the roots, whose names stand in the records of the entities
  m_segment.clearEntityPositions();
  // Both lists have the same layout and differ only in the setter. Their order must match the one
  // in writePositions.
  for (const auto set : {&SegmentImpl::setEntityPosition, &SegmentImpl::setCommonDataPosition}) {
    const std::vector<uint64> list = getList(m_pReadStream, 2);
    for (std::size_t i = 0; i < list.size(); i += 2) {
      // Ids stand at even indexes, so list[i - 2] is the id before this one. The ids 3 and 8 pass,
      // while 3 and 3 are refused, so duplicates are caught too. The test for i != 0 keeps the
      // index from wrapping below zero at the first pair.
      if (!SegmentImpl::isStorableId(list[i]) || (i != 0 && list[i] <= list[i - 2]))
        throwCorrupt("positions of entities");
      (m_segment.*set)(list[i], list[i + 1]);
    }
  }
}

void SegmentBinaryMetaStreamer::readMigratorNumbers() const {
  MaxMigratorNumbers numbers;
  // If a module is named twice, the later number replaces the earlier one.
  for (auto count = get<unsigned int>(m_pReadStream); count > 0; --count) {
    const auto module = get<std::string>(m_pReadStream);
    numbers[module] = get<unsigned int>(m_pReadStream);
  }
  for (const auto& [module, number] : numbers) m_segment.setPersistedMaxMigratorNumber(module, number);
  const auto isOlder = [&](const std::string& module) {
    const auto found = numbers.find(module);
    // A module that the file doesn't name counts as 0, so it is older as soon as the segment type
    // has a migrator for it. A stored 4 against a present 6 is older, and 6 against 6 isn't.
    const unsigned int number = QV_CHECK(found != numbers.end()) ? found->second : 0;
    return number < m_segment.segmentType()->maxMigratorNumber(module);
  };
  // Asked once the numbers are in the segment but before it is marked, so that a testor refusing
  // older files ends the load without the mark.
  if (m_segment.isBehind()) checkOlderFileIsWanted();
  // Evaluated outside the condition below, where || would skip it if the app module is older. This
  // way a missing server module is always noticed by the check in isOlder.
  const bool isServerOlder = isOlder(SegmentMigrationInfo::serverModuleName());
  if (isOlder(SegmentMigrationInfo::appModuleName()) || isServerOlder) m_segment.markMigrating();
}
}
