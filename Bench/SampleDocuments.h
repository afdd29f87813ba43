#pragma once
// Documents of sample entities, whose files are deleted with their folder. A failure is an exception.
#include "DataModel/Document/Document.h"
#include "Tests/TemporaryFolder.h"

#include <string>

namespace Qv::Bench::SampleDocuments {
class Folder {
public:
  std::wstring file(unsigned int number) const {
    return (m_folder.path() / (std::to_string(number) + ".ovx")).wstring();
  }

private:
  const TemporaryFolder m_folder{std::filesystem::temp_directory_path()};  // on a disk
};

Document* create(unsigned int entities, const std::wstring& path);
void save(Document* document);
void open(const std::wstring& path, unsigned int entities);  // loads all entities, and reads each one
void closeAll();
}
