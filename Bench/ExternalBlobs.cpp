// n documents in one folder, each with a file beside its package. All are changed and saved one after the other: each
// is opened for that, or all are open at once.
#include "Bench/Bench.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/Blob/BlobSerializerTrigger.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "Host/Types.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>

namespace Qv::Bench {
namespace {
// Both overrides do nothing: the bytes of a scan come from Scan::store, which copies them from a
// file into the part.
struct ScanSerializer : BlobSerializer {
  ScanSerializer() : BlobSerializer(UniqueString::find(".scan", true), /*shouldAutoload*/ false) {}
  Blob* doLoad(Asset*, BlobPart*, Status&) const override { return nullptr; }
  void doSave(Blob*, Status&) const override {}
};

// An entity whose file is stored anew by each save.
class Scan : public BlobSerializerTrigger {
  QV_ENTITY_CLASS(Scan)

public:
  static StrongRefCreator<Scan> make(Segment* segment) { return created(new Scan(segment)); }
  // Shared by all scans. The bench must set it, and write the file, before the first document is
  // saved.
  static inline std::wstring s_file;

private:
  explicit Scan(Segment* segment) : BlobSerializerTrigger(segment) { initializeMemberSetIfNeeded(); }
  Scan(Segment* segment, uint64 id) : BlobSerializerTrigger(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
  // Runs before each save of the segment, through the callback in initializeMemberSet. It asks for
  // the folder with create set, as the first save of a document finds none.
  void store() {
    IBlobFolder* const folder = asset()->blobFolder(L"Scans", /*isBlobFolder*/ false, /*create*/ true);
    makeBlobPart(folder, L"Scan", L"scan", /*external*/ true, /*owner*/ true, /*exactName*/ false)
        ->createZipPartFromFile(s_file);
  }
};

QV_IMPLEMENT_ENTITY_CLASS(Scan, BlobSerializerTrigger, "", "5A0C7D1E-3B62-4F0E-9C1D-2E8B64A7F913", 0)

void Scan::initializeMemberSet(std::uint32_t, MemberSet*) {
  // Scan has no members of its own to add. The initialization of its type serves to attach this
  // callback, which leads from the save of a segment to store().
  struct Callback : DataModelCallback {
    void onPreSegmentSave(Entity* entity) override { static_cast<Scan*>(entity)->store(); }
  };
  // Static, because the meta type is given its address and uses it after this function has
  // returned.
  static Callback callback;
  callback.performPreSegmentSave();
  s_metaType()->dataModelCallback(&callback);
}

// Turns a status that isn't ok into an exception, which ends the bench instead of letting it
// report the time of a failed step.
void throwUnlessOk(const Status& status) {
  if (!status.isOk()) throw std::runtime_error(ToHString(status.toString()));
}

// Opening alone may leave entities unloaded, so the asset is fully initialized as part of the
// measured work. The first check has to come before the document is used, and the second covers
// the initialization, which writes to the same status.
Document* openToChange(const std::wstring& path) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status, nullptr);
  throwUnlessOk(status);
  document->activeAsset()->fullyInitializeIfNeeded(status);
  throwUnlessOk(status);
  return document;
}

// Nothing in the document has really changed when it has just been opened, so it is marked dirty
// to give the save something to do.
void changeAndSave(Document* document) {
  Status status;
  document->activeAsset()->markDirty(/*newRevision*/ true);
  document->save(status);
  throwUnlessOk(status);
}

// The scan must be a root of the segment before the save, or the callback would have no entity to
// store a file for. The path is set before the save too, since that is where the package goes.
void makeDocument(const std::wstring& path) {
  Status status;
  Document* const document = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("OrvidaAssetType"), status, L"");
  document->path(path);
  Segment* const design = document->activeAsset()->segment(SegmentType::eDesign);
  design->addRoot(Scan::make(design), "scan");
  changeAndSave(document);
  document->close();
}
}

QV_BENCH(externalBlobs, 1000) {
  // Comes first, since makeDocument looks up the asset type by its name.
  Host::registerTypes();
  static const ScanSerializer serializer;
  // The source file has a folder of its own, apart from the documents. Both folders live until the
  // end of the bench, after the last document is closed.
  const TemporaryFolder folder, sources;
  Scan::s_file = (sources.path() / "scan").wstring();
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before a save copies it.
  std::ofstream(ToHString(Scan::s_file)) << "a scan";
  std::vector<std::wstring> paths;
  for (unsigned i = 0; i < n; ++i) paths.push_back((folder.path() / (std::to_string(i) + ".ovx")).wstring());
  report("make", seconds([&] { std::for_each(paths.begin(), paths.end(), makeDocument); }));
  // Has one document open at a time. Its time compares with the sum of openAll, saveAll and
  // closeAll, which do the same work with all n documents open.
  report("oneByOne", seconds([&] {
           for (const std::wstring& path : paths) {
             Document* const document = openToChange(path);
             changeAndSave(document);
             document->close();
           }
         }));
  // Filled by openAll in the order of the paths. The pointers stay in use until closeAll, so
  // saveAll runs while all n documents are open.
  std::vector<Document*> documents;
  report("openAll",
         seconds([&] { std::transform(paths.begin(), paths.end(), std::back_inserter(documents), openToChange); }));
  report("saveAll", seconds([&] { std::for_each(documents.begin(), documents.end(), changeAndSave); }));
  report("closeAll", seconds([&] {
           for (Document* const document : documents) document->close();
         }));
}
}
