// Opening files of older versions, beside the same data in a current file. Each figure is the median of several runs,
// and the kinds of file take turns. The figures of copy and paste follow.
#include "Bench/Bench.h"
#include "Bench/Cloning.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/UnitTests/MigrationDebugHelper.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "Host/Types.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Tests/TemporaryFolder.h"

#include <stdexcept>

namespace Qv::Bench::Migration {
// Holds the number in its older type, a short, between the load and the conversion. The initial 1
// is also what new parts store when they are written in version 0 or 1.
struct PartHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  short number = 1;
};

// The entity of the other benches in its third version. Its number had another type before. The class itself converts
// the number of version 1, and a migrator that of version 0.
class Part : public Entity {
  QV_ENTITY_CLASS(Part)
  QV_MIGRATION_HELPER(PartHelper)

public:
  Part(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  // New parts have the number 1, while those about to be loaded start with 0. openParts relies on
  // this difference to notice a number that was neither read nor converted.
  Part(Segment* segment, const StrongRef<Part>& next) : Entity(segment), m_number(1), m_next(next) {
    initializeMemberSetIfNeeded();
  }
  int number() const { return m_number; }
  // Needs the helper of this part to be loaded. It is called by postMigrate for version 1 and by
  // PartMigrator for version 0.
  void convertNumber() { m_number = migrationHelper()->number; }

private:
  std::wstring onToString() override { return {}; }
  // For version 0 the part is only queued, and eIncomplete says that its migration is still open
  // until migrate() has run. For version 1 the conversion happens here at once.
  EMigrationStatus postMigrate(std::uint32_t storedVersion) {
    if (storedVersion == 0) {
      // The name must be the one that PartMigrator passes to its base and that the bench adds to
      // the asset type.
      asset()->assetMigrator("PartMigrator")->addEntity(this);
      return EMigrationStatus::eIncomplete;
    }
    convertNumber();
    return EMigrationStatus::eComplete;
  }

  std::wstring m_name = L"Part";
  int m_number = 0;
  double m_size = 2.5;
  StrongRef<Part> m_next;
};
QV_IMPLEMENT_ENTITY_CLASS(Part, Entity, "", "Bench.Migration.Part", 2)

void Part::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("name", &m_name);
  // Versions 0 and 1 have the same layout, with the number taken from the helper. From version 2
  // it is the int of the part itself. One of the two conditions holds for any version, so "number"
  // is added once and stays between "name" and "size".
  if (version <= 1) migrationHelper().addNewMember(set, "number", &PartHelper::number);
  if (version >= 2) set->addNewMember("number", &m_number);
  set->addNewMember("size", &m_size);
  set->addNewMember("next", &m_next);
}

struct PartMigrator : AssetMigrator {
  PartMigrator() : AssetMigrator("PartMigrator") {}
  void migrate() override {
    // Handles in one go the parts that postMigrate has queued for this asset.
    for (const StrongRef<Entity>& part : entitesToMigrate()) static_cast<Part*>(part.target())->convertNumber();
  }
};

namespace {
void require(const Status& status) {
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
}

void saveAndClose(Document* document) {
  Status status;
  // Without this, the document just opened for "openAgain" would have no change to save.
  document->markDirty(/*newVersion*/ true);
  document->save(status, nullptr);
  require(status);
  document->close();
}

void writeParts(AssetType* type, const std::wstring& path, unsigned int parts, unsigned int version) {
  MigrationDebugHelper schema;
  // Comes before the first part is made, since the constructor initializes the member set and the
  // set depends on the version.
  schema.changeMetaTypeVersion(Part::s_metaType(), version);
  Status status;
  Document* const document = DocumentMgr::get()->create(type, status, L"");
  require(status);
  Segment* const segment = document->activeAsset()->segment(SegmentType::eDesign);
  StrongRef<Part> next;
  for (unsigned int i = 1; i <= parts; ++i) {
    next = created(new Part(segment, next));
    // In the old versions the number is saved from the helper, so a new part needs one before the
    // save.
    next->doInitializeMigrationHelpers();
    // Ends a chain after 256 parts and at the last part: 600 parts give the roots "256", "512" and
    // "600", the last with 88 parts. The exchange empties next, so the following part starts a new
    // chain.
    if (i % 256 == 0 || i == parts) segment->addRoot(std::exchange(next, {}), std::to_string(i));
  }
  document->path(path);
  saveAndClose(document);
}

// Opens the document with all its entities, and reads each one.
Document* openParts(const std::wstring& path, unsigned int parts) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status, nullptr);
  require(status);
  document->activeAsset()->fullyInitializeIfNeeded(status);
  require(status);
  std::vector<StrongRef<Entity>> found;
  document->activeAsset()->segment(SegmentType::eDesign)->entities(found);
  // Each part counts 1, so the sum is the number of parts. A missing part, or one whose number is
  // still 0, makes it smaller.
  unsigned long sum = 0;
  for (const StrongRef<Entity>& entity : found) sum += static_cast<const Part*>(entity.target())->number();
  if (sum != parts) throw std::runtime_error("Entities are missing or not converted");
  return document;
}
}

QV_BENCH(migration, 200000) {
  Host::registerTypes();
  AssetType* const type = AssetTypeMgr::get()->assetType("OrvidaAssetType");
  // The migrator must be registered and added to the type before the first file of version 0 is
  // opened.
  AssetMigrator::registerClass<PartMigrator>();
  type->appendAssetMigrator("PartMigrator", 1, "", "", "");
  const TemporaryFolder folder;
  // The step is both the name in the report and the name of the file. The version is the one the
  // file is written in.
  struct {
    const char* step;
    unsigned int version;
    std::vector<double> times = {};
  } files[] = {{"openCurrent", 2}, {"openOld", 1}, {"openMigrator", 0}, {"openAgain", 0}};
  const auto pathOf = [&](const char* step) { return (folder.path() / step).wstring() + L".ovx"; };
  for (const auto& file : files) writeParts(type, pathOf(file.step), n, file.version);
  // Converts the parts and saves them, so that the timed runs of "openAgain" open a file that has
  // been through the migration already.
  saveAndClose(openParts(pathOf("openAgain"), n));

  // With the kinds in turn, a slow phase of the machine affects all of them alike. Nine runs have
  // a true middle, times[4] after sorting.
  for (int run = 0; run < 9; ++run) {
    for (auto& file : files) {
      Document* document = nullptr;
      file.times.push_back(seconds([&] { document = openParts(pathOf(file.step), n); }));
      // Closed outside the measured time, and before the next run opens the same path.
      document->close();
    }
  }
  for (auto& file : files) {
    std::sort(file.times.begin(), file.times.end());
    report(file.step, file.times[file.times.size() / 2]);
  }
  // The asset type is shared and outlives this bench, so the migrator is taken off it again.
  type->eraseAssetMigrator("PartMigrator", /*delayed*/ false);
  timeCopyAndPaste(n);
}
}
