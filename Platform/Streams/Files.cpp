#include "Platform/Streams/Files.h"

#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Xml.h"
#include "Platform/Streams/Zip/AsideFile.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>
#include <vector>

namespace Qv {
// A file with a buffer, which serves as both kinds of stream. When no file is open, every write returns false.
class FileStream final : public IBinaryWriteStream, public IXmlWriteStream {
public:
  FileStream(const std::wstring& path, bool append) {
    const std::string name = ToHString(path);
    if (append) m_file = std::fopen(name.c_str(), "r+be");
    if (!m_file) m_file = std::fopen(name.c_str(), "w+be");
    seekToEnd();
  }
  ~FileStream() override {
    if (m_file) std::fclose(m_file);
  }
  FileStream(const FileStream&) = delete;
  FileStream& operator=(const FileStream&) = delete;

  bool write(const std::string& utf8) override { return put(utf8.data(), utf8.size()); }
  bool binaryFormat() const override { return true; }
#define X(T)                                                                                          \
  bool write(const T* values, unsigned int count) override { return put(values, count * sizeof(T)); } \
  bool write(const T& value) override { return put(&value, sizeof(T)); }
  QV_STREAM_TYPES(X)
#undef X
  void flush() override {
    if (m_file) std::fflush(m_file);
  }
  bool isWritten() { return m_file && std::fflush(m_file) == 0 && !std::ferror(m_file); }
  unsigned long long position() const override {
    return m_file ? static_cast<unsigned long long>(::ftello(m_file)) : 0;
  }
  unsigned long long size() const override {
    const unsigned long long before = position(), end = seekToEnd();
    seek(before);
    return end;
  }
  unsigned long long seek(unsigned long long fromStart) const override {
    if (m_file) ::fseeko(m_file, static_cast<off_t>(fromStart), SEEK_SET);
    return position();
  }
  unsigned long long seekToEnd() const override {
    if (m_file) ::fseeko(m_file, 0, SEEK_END);
    return position();
  }

private:
  bool put(const void* bytes, std::size_t count) { return m_file && std::fwrite(bytes, 1, count, m_file) == count; }
  std::FILE* m_file = nullptr;
};

BinaryFile::BinaryFile(const std::wstring& path, bool, bool append) : m_stream(new FileStream(path, append)) {}
BinaryFile::~BinaryFile() = default;
IBinaryWriteStream* BinaryFile::writeStream() { return m_stream.get(); }
bool BinaryFile::flush() { return m_stream->isWritten(); }

TextFile::TextFile(const std::wstring& path, bool, bool append) : m_stream(new FileStream(path, append)) {}
TextFile::~TextFile() = default;
IXmlWriteStream* TextFile::writeStream() { return m_stream.get(); }
bool TextFile::flush() { return m_stream->isWritten(); }

namespace {
// Throws when the file is read-only. Nothing else would stop a rename, which needs no right to write the old file.
void refuseReadOnly(const std::wstring& path) {
  if (OS::platformIsReadOnly(path)) throw std::system_error(EACCES, std::generic_category());
}

bool copyAside(const boost::filesystem::path& from, const boost::filesystem::path& to, bool replaces, bool isNoted,
               boost::system::error_code& error) {
  error.clear();
  try {
    if (replaces) refuseReadOnly(to.wstring());
    const Zip::File source = Zip::File::openToRead(from.string());
    struct stat info;
    if (::fstat(source.descriptor(), &info)) Zip::throwSystemError("Reading failed");
    Zip::AsideFile target(to.string());
    Zip::copyBytes(source, 0, target.file(), 0, static_cast<std::uint64_t>(info.st_size));
    if (::fchmod(target.file().descriptor(), info.st_mode & 07777)) Zip::throwSystemError("Copying failed");
    target.flush();
    if (isNoted) MadeFiles::note(target.temporaryPath(), to);
    replaces ? target.replace() : target.takeFreeName();
  } catch (const std::system_error& exception) {
    error.assign(exception.code().value(), boost::system::generic_category());
  } catch (const std::exception&) {  // one of the two files isn't a regular file, or was cut short meanwhile
    boost::system::error_code ignored;
    const bool isTaken = !replaces && boost::filesystem::exists(boost::filesystem::symlink_status(to, ignored));
    error.assign(isTaken ? EEXIST : EIO, boost::system::generic_category());
  }
  return !error;
}
}

bool writeFileAside(const std::wstring& path, const std::string& bytes, Status& status) {
  try {
    refuseReadOnly(path);
    Zip::AsideFile target(ToHString(path));
    target.file().writeAt(bytes.data(), bytes.size(), 0);
    target.flush();
    target.replace();
    return true;
  } catch (const std::exception& exception) {
    status.addError(formatText(L"The file \"%1%\" cannot be written. %2%", path, exception.what()));
    return false;
  }
}

bool copyFileAside(const boost::filesystem::path& from, const boost::filesystem::path& to,
                   boost::system::error_code& error, bool isNoted) {
  return copyAside(from, to, /*replaces*/ true, isNoted, error);
}

bool copyFileToFreeName(const boost::filesystem::path& from, const boost::filesystem::path& to,
                        boost::system::error_code& error, bool isNoted) {
  return copyAside(from, to, /*replaces*/ false, isNoted, error);
}

bool copyFileKeepingTime(const boost::filesystem::path& from, const boost::filesystem::path& to,
                         boost::system::error_code& error) {
  error.clear();
  std::string temporary;
  Zip::File target;
  try {
    const Zip::File source = Zip::File::openToRead(from.string());
    struct stat info;
    if (::fstat(source.descriptor(), &info)) Zip::throwSystemError("Reading failed");
    struct stat old;
    target = Zip::AsideFile::createBeside(to.string(), ::lstat(to.c_str(), &old) == 0, 0600, temporary);
    Zip::copyBytes(source, 0, target, 0, static_cast<std::uint64_t>(info.st_size));
    const timespec times[] = {info.st_atim, info.st_mtim};
    if (::fchmod(target.descriptor(), (info.st_mode & 0777) | S_IWUSR) || ::futimens(target.descriptor(), times))
      Zip::throwSystemError("Copying failed");
    MadeFiles::note(temporary, to);
    if (!NetworkDrive::replace(temporary, to.string())) Zip::throwSystemError("Copying failed");
  } catch (const std::system_error& exception) {
    error.assign(exception.code().value(), boost::system::generic_category());
  } catch (const std::exception&) {
    error.assign(EIO, boost::system::generic_category());
  }
  if (error && target) ::unlink(temporary.c_str());
  return !error;
}

bool hasSizeAndTimeOf(const boost::filesystem::path& copy, const boost::filesystem::path& original) {
  struct stat a, b;
  return ::lstat(copy.c_str(), &a) == 0 && ::stat(original.c_str(), &b) == 0 && S_ISREG(a.st_mode) &&
         a.st_size == b.st_size && a.st_mtim.tv_sec == b.st_mtim.tv_sec && a.st_mtim.tv_nsec == b.st_mtim.tv_nsec;
}

bool haveSameBytes(const boost::filesystem::path& a, const boost::filesystem::path& b) {
  try {
    const Zip::File first = Zip::File::openToRead(a.string()), second = Zip::File::openToRead(b.string());
    const std::uint64_t size = first.size();
    if (size != second.size()) return false;
    std::vector<char> ofFirst, ofSecond;
    for (std::uint64_t at = 0; at < size && ofFirst == ofSecond; at += ofFirst.size()) {
      ofFirst.resize(std::min<std::uint64_t>(size - at, 1 << 16));
      ofSecond.resize(ofFirst.size());
      first.readAt(ofFirst.data(), ofFirst.size(), at);
      second.readAt(ofSecond.data(), ofSecond.size(), at);
    }
    return ofFirst == ofSecond;
  } catch (const std::exception&) {
    return false;
  }
}

bool isWritableFolder(const boost::filesystem::path& folder) {
  return ::faccessat(AT_FDCWD, folder.c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}
}
