#include "DataModel/Blob/Impl/HeldFile.h"

#include "Platform/Base/Text.h"

#include <sys/resource.h>

namespace Qv {
namespace {
// Whether the process has plenty of free descriptors. A new file gets the lowest free one, so its number tells about
// how many are in use.
bool isRoomBeside(const Zip::File& file) {
  rlimit limit;
  return ::getrlimit(RLIMIT_NOFILE, &limit) == 0 && static_cast<rlim_t>(file.descriptor()) < limit.rlim_cur / 4;
}
}

HeldFile::HeldFile(Zip::File file) : m_file(std::move(file)) { ::fstat(m_file.descriptor(), &m_opened); }

std::shared_ptr<const HeldFile> HeldFile::open(const std::wstring& place) try {
  Zip::File file = Zip::File::openToRead(ToHString(place));
  return isRoomBeside(file) ? std::shared_ptr<const HeldFile>(new HeldFile(std::move(file))) : nullptr;
} catch (const std::exception&) {
  return nullptr;
}

bool HeldFile::isAt(const std::wstring& place) const { return m_file.isAt(ToHString(place)); }

bool HeldFile::isUnchanged() const {
  struct stat now;
  return ::fstat(m_file.descriptor(), &now) == 0 && now.st_size == m_opened.st_size &&
         now.st_mtim.tv_sec == m_opened.st_mtim.tv_sec && now.st_mtim.tv_nsec == m_opened.st_mtim.tv_nsec;
}

std::wstring HeldFile::path() const { return L"/proc/self/fd/" + std::to_wstring(m_file.descriptor()); }
}
