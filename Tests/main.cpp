#include "DataModel/AutoSave/AutoSaveController.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Tests/TemporaryFolder.h"

#include <gtest/gtest.h>

int main(int argc, char** argv) {
  ::testing::InitGoogleTest(&argc, argv);
  // Neither the tests nor the programs that they start write into the user's folders. Tests of backups switch them on.
  const TemporaryFolder userData;
  ::setenv("XDG_DATA_HOME", userData.path().c_str(), /*overwrite*/ 1);
  Qv::AutoSaveController::setDisabledInServiceContext(true);
  Qv::setBugAlertReceiver([](const Qv::BugAlert& alert) {
    ADD_FAILURE() << "Alert in " << alert.function << ": " << Qv::ToHString(alert.text);
  });
  const int result = RUN_ALL_TESTS();
  Qv::AutoSaveController::get()->shutdown();
  return result;
}
