// Backups of one document with many entities, and of many small ones: what they cost the user.
#include "Bench/Bench.h"
#include "Bench/SampleDocuments.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Host/Types.h"

#include <random>
#include <stdexcept>
#include <thread>

namespace Qv::Bench::SampleDocuments {
namespace {
using SteadyClock = std::chrono::steady_clock;

class BackupWatch : public AutoSaveEventSite {
public:
  BackupWatch() { AutoSaveEventSource::get()->subscribe(this); }
  ~BackupWatch() override {
    AutoSaveEventSource::get()->unsubscribe(this);
    AutoSaveEventSource::get()->waitForCalls(this);
  }

  // Both deliver events as an idle application does, and return how long the longest delivery took.
  template <class Condition>
  static double deliverUntil(Condition isMet) {
    double longest = 0;
    while (!isMet()) {
      longest = std::max(longest, seconds([] { DelayedEventMgr::get()->fireEvents(); }));
      std::this_thread::yield();
    }
    return longest;
  }
  double sweep(unsigned int documents) {
    m_nSaved = 0;
    AutoSaveController::get()->wakeUp();
    return deliverUntil([&] { return m_nSaved == documents && isIdle(); });
  }
  static bool isIdle() {
    return !AutoSaveController::get()->isInAutoSavingProcess() && !AutoSaveGate::isAnythingLent();
  }
  double lastDuration() const { return m_duration; }

private:
  void documentAutoSaveStartedInBackground(AutoSaveEventBase*) override { m_start = SteadyClock::now(); }
  void documentAutoSavedInBackground(AutoSaveEvent*) override {
    m_duration = std::chrono::duration<double>(SteadyClock::now() - m_start).count();
    ++m_nSaved;
  }

  SteadyClock::time_point m_start;
  double m_duration = 0;
  std::atomic<unsigned int> m_nSaved = 0;
};

// Measures `runs` times and sorts the figures. Returns the figure that exactly `above` others exceed.
template <class Measure>
double ranked(unsigned int runs, unsigned int above, Measure measure) {
  std::vector<double> figures(runs);
  std::generate(figures.begin(), figures.end(), measure);
  std::sort(figures.begin(), figures.end());
  return figures[runs - 1 - above];
}

void forceBackup(Document* document) {
  if (!AutoSaveController::get()->forceCrashRecoveryBackup(document)) throw std::runtime_error("A backup has failed");
}

// Measures the first change in the middle of a backup's reading, at a random moment. The reading takes most of the time
// `backup`.
double cancelOnce(Asset* asset, double backup, std::mt19937& random) {
  std::vector<StrongRef<Entity>> roots;
  asset->segment(SegmentType::eDesign)->rootEntities(roots);
  forceBackup(asset->document());  // a backup that has been stopped several times can't be stopped any more
  asset->markDirty(/*newRevision*/ true);
  AutoSaveController::get()->wakeUp();
  // The reading of a small document may be over before anybody sees it.
  BackupWatch::deliverUntil([&] { return AutoSaveGate::isAnythingLent() || !asset->document()->needsAutoSave(); });
  std::this_thread::sleep_for(std::chrono::duration<double>(std::uniform_real_distribution(0.0, 0.8 * backup)(random)));
  const double waited = seconds([&] { static_cast<SampleEntity*>(roots[0].target())->number(1); });
  BackupWatch::deliverUntil(BackupWatch::isIdle);
  return waited;
}

double recoverOnce(unsigned int entities) {
  AutoSaveController* const controller = AutoSaveController::get();
  controller->remoteTermination(true);
  closeAll();
  controller->remoteTermination(false);
  return seconds([&] {
    std::vector<AutoSavedFileInfo> records;
    controller->getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
    const std::wstring& copy = records.at(0).autoSavedFile();
    controller->claimAutoSave(copy);
    open(copy, entities);
    controller->autoSavedFileOpened(DocumentMgr::get()->document(0u), copy);
  });
}

void backUpLargeDocument(unsigned int entities, const Folder& folder) {
  BackupWatch watch;
  Document* const document = create(entities, folder.file(0));
  Asset* const asset = document->activeAsset();
  const auto changed = [&](auto measure) {
    return median(5, [&] {
      asset->markDirty(/*newRevision*/ true);
      return measure();
    });
  };
  report("save", changed([&] { return seconds([&] { save(document); }); }));
  report("forced", changed([&] { return seconds([&] { forceBackup(document); }); }));
  report("held", changed([&] { return watch.sweep(1); }));
  std::mt19937 random;
  report("cancel", ranked(50, 2, [&, backup = watch.lastDuration()] { return cancelOnce(asset, backup, random); }));

  Asset* const small = Asset::create(document, L"Small", asset->assetType(), nullptr, asset->assetSubType());
  forceBackup(document);
  report("again", median(5, [&] {
           small->markDirty(/*newRevision*/ true);
           watch.sweep(1);
           return watch.lastDuration();
         }));
  report("recover", median(5, [&] { return recoverOnce(entities); }));
  report("open", median(5, [&] {
           closeAll();
           return seconds([&] { open(folder.file(0), entities); });
         }));
  closeAll();
}

void backUpSmallDocuments(unsigned int documents, const Folder& folder) {
  BackupWatch watch;
  for (unsigned int i = 0; i < documents; ++i) create(10, folder.file(i + 1));
  report("sweep" + std::to_string(documents), seconds([&] { watch.sweep(documents); }));
  report("force" + std::to_string(documents), seconds([&] {
           for (unsigned int i = 0; i < documents; ++i) forceBackup(DocumentMgr::get()->document(i));
         }));
  report("close" + std::to_string(documents), seconds(closeAll));
}
}

QV_BENCH(autosave, 200000) {
  Host::registerTypes();
  AutoSaveController::get()->restTime(std::chrono::milliseconds(0));
  const Folder folder;
  backUpLargeDocument(n, folder);
  for (const unsigned int documents : {1000, 4000}) backUpSmallDocuments(documents, folder);
}
}
