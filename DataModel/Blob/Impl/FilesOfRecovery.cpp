/*
 * Gives a document its own links to external files for as long as the object lives: the
 * constructor makes, locks and fills a folder, and the destructor deletes it.
 */
#include "DataModel/Blob/Impl/FilesOfRecovery.h"

#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "Platform/Base/FolderLock.h"
#include "Platform/Base/Uuid.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
FilesOfRecovery::FilesOfRecovery(const std::vector<ExternalRecord>& records, const std::wstring& copy)
    : m_folder(AutoSaveOptionsGroup::get()->crashRecoveryLocation() + L"/" +
               fromUuid(UuidGenerator::generateRandomUuid()) + L"_"),
      m_base(m_folder + L"/package") {
  boost::system::error_code error;
  boost::filesystem::create_directory(m_folder, error);
  m_pLock = std::make_unique<FolderLock>(m_folder, std::chrono::milliseconds(100));
  // The lock is taken before the links are made, so a clean-up finds the folder locked while it is
  // being filled.
  for (const ExternalRecord& record : records) record.linkIn(record.file(copy), m_base);
}

FilesOfRecovery::~FilesOfRecovery() {
  boost::system::error_code error;
  boost::filesystem::remove_all(m_folder, error);
}
}
