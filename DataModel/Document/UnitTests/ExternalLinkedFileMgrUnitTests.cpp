#include "DataModel/Document/UnitTests/ExternalLinkedFileMgrUnitTests.h"

#include "DataModel/Document/ExternalLinkedFileMgr.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"

#include <boost/filesystem/operations.hpp>
#include <fstream>

namespace Qv {
void TestexternalLinkedFileMgrUnitTests::run() {
  const TemporaryFile folder(L"");  // the folder is deleted with its last file
  boost::filesystem::create_directory(folder.toString());
  const std::wstring path = folder.toString() + L"/linked.txt";
  std::ofstream(ToHString(path)) << ToHString(path);
  ExternalLinkedFileMgr* const files = DocumentStreamer::pendingFileDeletions();
  const auto registers = [&](bool expected) {
    QV_ASSERT_AS(expected ? "pMgr->registerFile(pDoc, testFilePath)" : "!pMgr->registerFile(pDoc, testFilePath)",
                 files->registerFile(nullptr, path) == expected);
  };
  const auto unregisters = [&](bool expected) {
    QV_ASSERT_AS(expected ? "pMgr->unregisterFile(pDoc, testFilePath)" : "!pMgr->unregisterFile(pDoc, testFilePath)",
                 files->unregisterFile(nullptr, path) == expected);
  };
  unregisters(false);
  registers(true);
  registers(false);
  unregisters(true);
  unregisters(false);
  registers(true);
  DocumentStreamer::clearPendingFileDeletions(nullptr);
  registers(true);
  DocumentStreamer::deletePendingFiles(nullptr);
  QV_ASSERT(!boost::filesystem::exists(path));
  registers(false);
}
}
