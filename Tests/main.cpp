#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <gtest/gtest.h>

int main(int argc, char** argv) {
  ::testing::InitGoogleTest(&argc, argv);
  Qv::setBugAlertReceiver([](const Qv::BugAlert& alert) {
    ADD_FAILURE() << "Alert in " << alert.function << ": " << Qv::ToHString(alert.text);
  });
  return RUN_ALL_TESTS();
}
