#include "Platform/Commands/TestFiles.h"

#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace fs = boost::filesystem;

namespace {
auto& sampleMaker() {
  static auto& make = *new std::function<void(const std::wstring&, const std::wstring&)>;
  return make;
}

void createParentFolder(const fs::path& file) {
  boost::system::error_code ignored;  // whoever writes the file reports it
  fs::create_directories(file.parent_path(), ignored);
}

std::wstring scratchPath(const std::wstring& name, bool startClean) {
  fs::path path = fs::path(UnitTestMgr::get()->filesFolder()) / "scratch";
  // Users give names, too, so parts like ".." are left out: they could lead out of the folder.
  for (const fs::path& part : fs::path(name).relative_path())
    if (part != ".." && part != ".") path /= part;
  createParentFolder(path);
  boost::system::error_code ignored;
  if (startClean && fs::is_regular_file(path, ignored)) fs::remove(path, ignored);
  return path.wstring();
}

std::wstring samplePath(std::wstring name) {
  std::erase(name, L'"');
  const fs::path path =
      fs::path(name).is_absolute() ? fs::path(name) : fs::path(UnitTestMgr::get()->filesFolder()) / "samples" / name;
  boost::system::error_code ignored;
  if (!fs::exists(path, ignored) && sampleMaker()) {
    createParentFolder(path);
    sampleMaker()(name, path.wstring());
  }
  return path.wstring();
}

std::wstring temporaryPath(const std::wstring& extension) {
  const std::wstring name = fromUuid(UuidGenerator::generateRandomUuid());
  return (PathInfo::temporaryDirectory() / (name + (extension.starts_with(L'.') ? L"" : L".") + extension)).wstring();
}
}

// Quoted, since the path begins with a slash.
std::wstring TestFile::toQuotedString() const { return Strings::quoteForSpace(m_path); }

TestScratchFile::TestScratchFile(const std::wstring& name, bool startClean, bool)
    : TestFile(scratchPath(name, startClean)) {}

TestSampleFile::TestSampleFile(const std::wstring& name) : TestFile(samplePath(name)) {}

void TestSampleFile::maker(std::function<void(const std::wstring&, const std::wstring&)> make) {
  sampleMaker() = std::move(make);
}

TemporaryFile::TemporaryFile(const std::wstring& extension) : TestFile(temporaryPath(extension)) {}

TemporaryFile::~TemporaryFile() {
  boost::system::error_code ignored;
  fs::remove_all(toString(), ignored);
}
}
