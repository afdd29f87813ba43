// One document with n images of 8 MB, whose steps are timed in plain copies of its file; and many small images.
#include "Bench/Bench.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Utility/FileUtilities.h"
#include "Host/Types.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Files.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>
#include <random>

namespace Qv::Bench {
namespace {
class ImageDocument {
public:
  ImageDocument(unsigned images, std::size_t size) : m_images(images), m_words(size / 8) {}
  ~ImageDocument() {
    while (DocumentMgr::get()->documents() != 0) DocumentMgr::get()->document(0u)->close();
  }

  std::wstring path(const std::string& name) const { return (m_folder.path() / name).wstring(); }
  void remove(const std::string& name) const { std::filesystem::remove_all(m_folder.path() / name); }
  Document* document() const { return m_pDocument; }

  template <class Step>
  static double timed(Step step) {
    Status status;
    const double time = seconds([&] { step(status); });
    if (!status.isOk()) throw std::runtime_error(ToHString(status.toString()));
    return time;
  }

  static Document* newDocument() {
    Status status;
    return DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("OrvidaAssetType"), status, L"");
  }

  void make() {
    m_pDocument = newDocument();
    m_pDocument->path(path("a.ovx"));
    for (unsigned i = 0; i < m_images; ++i) design()->addRoot(ImageSerializer::make(design()), std::to_string(i));
    replace(m_images);
  }

  void replace(unsigned images) {
    std::filesystem::create_directory(path("sources"));
    TransactionUtil::Transactor transaction(m_pDocument->activeAsset(), "");
    for (unsigned i = 0; i < images; ++i) {
      const std::wstring file = path("sources/" + std::to_string(m_files++) + ".png");
      std::generate(m_words.begin(), m_words.end(), std::ref(m_random));
      std::ofstream(ToHString(file), std::ios::binary)
          .write(reinterpret_cast<const char*>(m_words.data()), static_cast<std::streamsize>(m_words.size() * 8));
      image(i)->fileName(file, /*recordChange*/ true);
    }
    m_pDocument->activeAsset()->markDirty(/*newRevision*/ true);
    transaction.commit();
  }

  double save() {
    const double time = timed([&](Status& status) { m_pDocument->save(status, nullptr); });
    remove("sources");
    return time;
  }
  double saveCopy() {
    const double time = timed([&](Status& status) { m_pDocument->saveCopyAs(path("copy.ovx"), status, false, false); });
    remove("copy.ovx");
    return time;
  }
  double reopen() {
    const std::wstring file = m_pDocument->path();
    m_pDocument->close();
    return timed([&](Status& status) {
      m_pDocument = DocumentMgr::get()->open(file, status, nullptr);
      m_pDocument->activeAsset()->fullyInitializeIfNeeded(status);
    });
  }
  void extractAll() const {
    for (unsigned i = 0; i < m_images; ++i)
      if (std::filesystem::file_size(image(i)->fileName()) != m_words.size() * 8)
        throw std::runtime_error("An image is lost");
  }

private:
  Segment* design() const { return m_pDocument->activeAsset()->segment(SegmentType::eDesign); }
  StrongRef<ImageSerializer> image(unsigned i) const {
    return StrongRef<ImageSerializer>(design()->rootEntity(std::to_string(i)));
  }

  const TemporaryFolder m_folder;
  const unsigned m_images;
  std::vector<std::uint64_t> m_words;
  std::mt19937_64 m_random;
  unsigned m_files = 0;
  Document* m_pDocument = nullptr;
};

// A plain copy takes its turn after each run of a step, so that both meet the same load of the machine.
void reportInCopies(const std::string& name, const ImageDocument& images, const std::function<double()>& step,
                    int runs = 5) {
  std::vector<double> ratios;
  for (int run = 0; run < runs; ++run) {
    const double time = step();
    boost::system::error_code error;
    ratios.push_back(time / seconds([&] { copyFileAside(images.document()->path(), images.path("plain"), error); }));
    images.remove("plain");
  }
  std::sort(ratios.begin(), ratios.end());
  report(name, ratios[ratios.size() / 2], "copies");
}

void reportLargeImages(unsigned n) {
  ImageDocument images(n, 8'000'000);
  const auto afterChange = [&](const std::string& name, const std::function<void(Status&)>& step,
                               const std::function<void()>& tidy) {
    reportInCopies(name, images, [&] {
      images.replace(1);
      const double time = ImageDocument::timed(step);
      tidy();
      return time;
    });
  };
  reportInCopies(
      "firstSave", images,
      [&] {
        if (images.document()) images.document()->close();
        images.remove("a.ovx");
        images.make();
        return images.save();
      },
      /*runs*/ 3);
  reportInCopies("open", images, [&] { return images.reopen(); });
  reportInCopies("copyAssets", images, [&] {
    Document* const target = ImageDocument::newDocument();
    const double time = ImageDocument::timed([&](Status& status) {
      DocumentMgr::get()->copyAssetsToDocument({images.document()->activeAsset()}, target, status, false, false, false,
                                               nullptr);
    });
    target->close();
    return time;
  });
  afterChange(
      "save", [&](Status& status) { images.document()->save(status, nullptr); }, [] {});
  std::string name = "a.ovx";
  afterChange(
      "saveAs", [&](Status& status) { images.document()->saveAs(images.path("a" + name), status); },
      [&] { images.remove(std::exchange(name, "a" + name)); });
  afterChange(
      "saveCopy", [&](Status& status) { images.document()->saveCopyAs(images.path("copy.ovx"), status, false, false); },
      [&] { images.remove("copy.ovx"); });
  afterChange(
      "backup",
      [&](Status&) {
        if (!AutoSaveController::get()->forceCrashRecoveryBackup(images.document()))
          throw std::runtime_error("A backup has failed");
      },
      [] {});
  images.save();
  reportInCopies("editClosed", images, [&] {
    const std::wstring file = images.path("closed.ovx");
    std::filesystem::copy_file(images.document()->path(), file);
    const double time =
        ImageDocument::timed([&](Status& status) { Utility::writePropertiesStream(file, "{}", status); });
    images.remove("closed.ovx");
    return time;
  });
  reportInCopies(
      "extractAll", images,
      [&] {
        images.reopen();
        return seconds([&] { images.extractAll(); });
      },
      /*runs*/ 3);
}

double secondsForSmallImages(unsigned count) {
  ImageDocument images(count, 1024);
  images.make();
  double time = images.save();
  time += images.reopen();
  images.replace(count / 2);
  time += images.save();
  time += images.saveCopy();
  return time + seconds([&] { images.document()->close(); });
}
}

QV_BENCH(blobs, 64) {
  Host::registerTypes();
  reportLargeImages(n);
  report("peakMemory", peakMegabytes(), "MB");
  const double few = secondsForSmallImages(20'000);
  report("small", few);
  report("smallTimesFour", secondsForSmallImages(80'000) / few, "x");
}
}
