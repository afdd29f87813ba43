/*
 * Keeps an image's blob part and its file in step by comparing file stamps. m_stamp describes the
 * file when it last matched the part; without it, the next store copies the file again.
 * m_bUnwritten means that a temporary file has been chosen but the stored bytes aren't in it yet.
 * fileName() writes them out on demand, and store() brings a changed file back into the part.
 */
#include "DataModel/Blob/ImageBlob.h"

#include "DataModel/Blob/BlobPart.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"

#include <boost/filesystem/operations.hpp>
#include <chrono>
#include <sys/stat.h>

namespace Qv {
namespace {
// File times are coarse: when a file was written less than this long ago, the next change may leave its time the same.
constexpr std::chrono::seconds settlingTime{2};

bool isSettled(std::int64_t modified) {
  // A file written 1 second ago isn't settled; after 2 seconds it is.
  return std::chrono::nanoseconds(modified) + settlingTime <= std::chrono::system_clock::now().time_since_epoch();
}
}

std::optional<ImageBlob::FileStamp> ImageBlob::FileStamp::of(const std::wstring& path) {
  struct stat info;
  // A folder or a device counts as no file.
  if (::stat(ToHString(path).c_str(), &info) || !S_ISREG(info.st_mode)) return std::nullopt;
  const auto nanoseconds = [](const timespec& time) {
    return time.tv_sec * std::int64_t{1'000'000'000} + time.tv_nsec;
  };
  return FileStamp{info.st_dev, info.st_ino, static_cast<std::uint64_t>(info.st_size), nanoseconds(info.st_mtim),
                   nanoseconds(info.st_ctim)};
}

ImageBlob* ImageBlob::make(Asset* asset, BlobPart* part, const std::wstring& fileName) {
  auto* const blob = new ImageBlob(asset, part);
  blob->m_fileName = fileName;
  return blob;
}

ImageBlob* ImageBlob::make(Asset* asset, BlobPart* part, const BlobSerializer* serializer) {
  return new ImageBlob(asset, part, serializer);
}

ImageBlob::~ImageBlob() = default;

const std::wstring& ImageBlob::fileName() const {
  if (!blobPart()) return m_fileName;
  // Reading the name may write the file and change the mutable members, so it needs the part's
  // mutex.
  const std::lock_guard lock(blobPart()->mutex());
  writeOut();
  return m_fileName;
}

void ImageBlob::fileName(const std::wstring& name) { setFile(name); }

void ImageBlob::setFile(const std::wstring& name) {
  // The same name keeps the stamp: store() notices new content by itself.
  if (name == m_fileName) return;
  m_fileName = name;
  m_bUnwritten = false;
  m_stamp.reset();
}

void ImageBlob::chooseTemporaryFile() {
  m_pTempFile = std::make_unique<TemporaryFile>(blobPart()->extension());
  setFile(*m_pTempFile);
  // Must follow setFile, which clears the flag.
  m_bUnwritten = true;
}

// Writes the stored bytes into the temporary file. If the application has written a file there before, that is the
// newer image and stays.
void ImageBlob::writeOut() const {
  if (!m_bUnwritten) return;
  if (!FileStamp::of(m_fileName)) {
    // After a failure the flag stays set, so the next call tries again.
    if (!blobPart()->extractZipPartToFile(m_fileName)) return;
    boost::system::error_code error;
    // Sets the file's time 4 seconds back, so that a write by the application right after this
    // gets a different time. The stamp is taken afterwards, since this call changes it.
    boost::filesystem::last_write_time(m_fileName, std::time(nullptr) - 2 * settlingTime.count(), error);
    m_stamp = error ? std::nullopt : FileStamp::of(m_fileName);
  }
  m_bUnwritten = false;
}

bool ImageBlob::isCurrent() const {
  // An unwritten image has no stamp, and no file is expected, so two empty values match. Without
  // the middle test, a missing file that was never stamped would match too.
  return blobPart()->isStored() && (m_bUnwritten || m_stamp) && FileStamp::of(m_fileName) == m_stamp;
}

void ImageBlob::store(Status& status) {
  const std::optional<FileStamp> stamp = FileStamp::of(m_fileName);
  if (!stamp) {
    // A deleted file is no loss while the part still has the bytes.
    if (!blobPart()->isStored())
      status.addWarning(formatText(L"The image \"%1%\" was not saved: there is no such file.", m_fileName));
    return;
  }
  if (stamp == m_stamp && blobPart()->isStored() && !blobPart()->isLost()) return;
  // Judged before the copying, like the stamp, so a change during the copying shows up at the next
  // save. A file written 1 second before gets no stamp and is stored again next time.
  const bool settled = isSettled(stamp->modified);
  if (!blobPart()->createZipPartFromFile(m_fileName))
    return status.addError(formatText(L"The image \"%1%\" could not be stored.", m_fileName));
  m_stamp = settled ? stamp : std::nullopt;
  m_bUnwritten = false;
}

void ImageBlob::saveWithoutSerializer(Status& status) {
  if (!blobPart()->isStored())
    status.addWarning(formatText(L"The image \"%1%\" was not saved: its type is not supported.", m_fileName));
}
}
