/*
 * Times the writing, saving, reading and partial replacement of a zip package, with one thread and
 * with eight. fill() makes a package from the prepared data, and its save puts it at the one path
 * that all steps share. readAll() and replaceOne() then open that file, so they depend on the last
 * save before them. Errors become exceptions, and the file is removed at the end.
 */
#include "Bench/Bench.h"
#include "Bench/PackageData.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipPackage.h"

#include <filesystem>
#include <stdexcept>
#include <tbb/global_control.h>
#include <tbb/parallel_for.h>
#include <unistd.h>

using namespace Qv;

namespace {
// The process id keeps two benches that run at the same time from using the same file.
const std::wstring path =
    ToIString((std::filesystem::temp_directory_path() / "qvbench-").string() + std::to_string(::getpid()));

std::wstring partName(std::size_t i) { return L"Part" + std::to_wstring(i); }

void check(const Status& status) {
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
}

// Each thread writes its parts value by value, as the entity streamers do.
std::unique_ptr<ZipPackage> fill(const std::vector<std::string>& data) {
  Status status;
  auto package = ZipPackage::create(path, status);
  tbb::parallel_for(std::size_t{0}, data.size(), [&](std::size_t i) {
    // Spreads the parts over 20 folders: part 25 goes to folder "Part5". Several threads may ask
    // for the same folder at once, so this relies on createFolder to cope with that and to give
    // the same folder for the same name.
    ZipPart* part = package->getRoot()->createFolder(partName(i % 20))->createPart(partName(i), 0, 0x20000);
    std::size_t at = 0;
    for (uint64 value; at + 8 <= data[i].size(); at += 8) {
      std::memcpy(&value, &data[i][at], 8);
      part->write(value);
    }
    // The last 0 to 7 bytes: 20 bytes are two values and a rest of 4. If nothing is left, the
    // address is that of the terminator of the string, which is valid, and the length is 0.
    part->write(&data[i][at], static_cast<unsigned int>(data[i].size() - at));
  });
  return package;
}

void readAll(const ZipFolder& root) {
  // Parallel over the folders and again over the parts of each, so that threads stay busy when a
  // folder has a larger part than the others.
  tbb::parallel_for(0u, root.folders(), [&](unsigned int i) {
    const ZipFolder* folder = root.folder(i);
    tbb::parallel_for(0u, folder->parts(), [&](unsigned int k) {
      const ZipPart* part = folder->part(k);
      part->subStream(0, part->size())->release();  // unpacks and checks it
    });
  });
}

void replaceOne(const std::string& data) {
  Status status;
  // Opens the existing package, makes part 5 anew and saves the whole. Part 5 is in folder 5
  // because fill() uses i % 20.
  auto package = ZipPackage::open(path, status);
  check(status);
  package->getRoot()
      ->folder(partName(5))
      ->createPart(partName(5), data.size(), 0x20000)
      ->write(data.data(), data.size());
  package->save(status);
  check(status);
}
}

QV_BENCH(packages, 400) {
  // There must be more than five parts, since data[5] is the one that is replaced.
  const std::vector<std::string> data = Bench::PackageData::make(n);
  for (int threads : {1, 8}) {
    // Limits the threads of tbb as long as this object lives, which is one round of the loop.
    const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, threads);
    const std::string suffix = "." + std::to_string(threads);
    // Start values above any real time, so that the first run replaces them. These two steps
    // report the fastest of five runs, the others a median.
    double write = 1e9, save = 1e9;
    for (int run = 0; run < 5; ++run) {
      // Declared inside the loop, so the package of one run is gone before the next creates
      // another at the same path.
      std::unique_ptr<ZipPackage> package;
      Status status;
      write = std::min(write, Bench::seconds([&] { package = fill(data); }));
      save = std::min(save, Bench::seconds([&] { package->save(status); }));
      check(status);
    }
    Bench::report("write" + suffix, write);
    Bench::report("save" + suffix, save);
    Bench::report("read" + suffix, Bench::medianSeconds(5, [] {
                    Status status;
                    const auto package = ZipPackage::open(path, status);
                    check(status);
                    readAll(*package->getRoot());
                  }));
    // Writes the same bytes that the part had, so the file keeps its contents from run to run.
    Bench::report("replaceOne" + suffix, Bench::medianSeconds(5, [&] { replaceOne(data[5]); }));
  }
  std::filesystem::remove(ToHString(path));
}
