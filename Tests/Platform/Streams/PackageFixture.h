/*
 * Gives tests a temporary folder and turns packages into short texts, so that a whole tree is
 * compared with one string. Tests store bytes or save a package under file(), open it by the wide
 * path() of the same name, and compare the result of dump() or dumpFile().
 */
#pragma once
// A folder for package files, and packages as texts to compare.
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/TemporaryFolder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>

namespace Qv {
struct PackageFixture : testing::Test {
  std::string file(const std::string& name) const { return (m_folder / name).string(); }
  std::wstring path(const std::string& name = "a.zip") const { return ToIString(file(name)); }

  static std::string load(const std::string& file) {
    // Binary mode keeps the bytes as they are on systems that translate line ends.
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
  static void store(const std::string& file, const std::string& bytes) {
    std::ofstream(file, std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  }
  int filesInFolder() const { return static_cast<int>(m_temporary.files()); }

  static void write(ZipFolder* folder, const std::wstring& name, const std::string& text) {
    folder->createPart(name, 0, 0)->write(text.data(), static_cast<unsigned int>(text.size()));
  }
  static std::string read(const ZipPart* part) {
    // Makes room for the whole size that the part states, so it doesn't suit parts with huge
    // claims.
    std::string text(part->size(), '\0');
    // Reads from the start, wherever an earlier read has stopped.
    part->seek(0);
    if (!text.empty()) part->read(text.data(), static_cast<unsigned int>(text.size()));
    return text;
  }
  // Shows the folder as "part=text folder{...} ", in order. A part that can't be read is shown as "part=! ".
  static std::string dump(const ZipFolder* folder) {
    std::string text;
    for (unsigned int i = 0; i < folder->parts(); ++i) {
      text += ToHString(folder->part(i)->getName()) + "=";
      try {
        text += read(folder->part(i)) + " ";
      } catch (const Exception&) {
        text += "! ";
      }
    }
    // Folders follow behind the parts, whatever order they were made in.
    for (unsigned int i = 0; i < folder->folders(); ++i) {
      text += ToHString(folder->folder(i)->getName()) + "{" + dump(folder->folder(i)) + "} ";
    }
    return text;
  }
  std::string dumpFile(const std::string& name = "a.zip") const {
    Status status;
    const auto package = ZipPackage::open(path(name), status);
    // Tests compare with this word, so it must stay the same there.
    return package ? dump(package->getRoot()) : "refused";
  }

  const TemporaryFolder m_temporary;
  // Refers to the member above, which must be declared first so that it exists by then.
  const std::filesystem::path& m_folder = m_temporary.path();
};
}
