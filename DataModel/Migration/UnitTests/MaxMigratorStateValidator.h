#pragma once
// Compares the migrator numbers of all asset and document types with a baseline, so that a migrator that was added or
// lost is noticed: "Test.Validate MaxMigratorState v0".
#include "Platform/Commands/TestValidator.h"

namespace Qv {
class MaxMigratorStateValidator : public Test::TestValidator {
public:
  explicit MaxMigratorStateValidator(const std::wstring& instanceName);
  static void registerValidation();

private:
  void writeResult(const std::wstring& instanceName, const std::wstring& resultPath, Status& status) override;
  void compareWithBaseline(const std::wstring& instanceName, const std::wstring& resultPath,
                           const std::wstring& baselinePath, Status& status) override;
};
}
