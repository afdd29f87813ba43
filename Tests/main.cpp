#include "DataModel/AutoSave/AutoSaveController.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Tests/CrashReport.h"
#include "Tests/TemporaryFolder.h"

#include <gtest/gtest.h>
#include <iostream>
#include <mutex>

int main(int argc, char** argv) {
  ::testing::InitGoogleTest(&argc, argv);
  Qv::CrashReport::install();
  std::filesystem::current_path(QV_TESTS_FOLDER);  // some tests read files there
  // Neither the tests nor the programs that they start write into the user's folders. Backups are off, and the tests of
  // backups switch them on.
  const TemporaryFolder userData;
  for (const char* const name : {"XDG_DATA_HOME", "QV_TEMPORARY_FOLDERS"})
    ::setenv(name, userData.path().c_str(), /*overwrite*/ 1);
  Qv::AutoSaveController::setDisabledInServiceContext(true);
  std::mutex mutex;
  std::string unexpected;  // repeated at the end, since a random test prints a long list of its steps after an alert
  Qv::setBugAlertReceiver([&](const Qv::BugAlert& alert) {
    const std::string text = "Alert in " + alert.function + " (" + alert.file + ":" + std::to_string(alert.line) +
                             "): " + Qv::ToHString(alert.text);
    ADD_FAILURE() << text;
    const std::lock_guard lock(mutex);
    unexpected += text + "\n";
  });
  const int result = RUN_ALL_TESTS();
  Qv::AutoSaveController::get()->shutdown();
  Qv::setBugAlertReceiver({});
  std::cerr << unexpected;
  return unexpected.empty() ? result : 1;
}
