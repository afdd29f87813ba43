/*
 * Runs a UnitTest through its manager, makes scratch and sample files below a chosen folder, and
 * validates results against baselines by command. The files folder, the maker of samples and the
 * working directory are shared by the whole process. A test that sets one of them therefore puts
 * it back before its temporary folder and its locals end.
 */
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Commands/TestValidator.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Commands/UnitTest.h"

#include <boost/filesystem.hpp>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

namespace Qv {
namespace {
namespace fs = boost::filesystem;

// The body is a plain function pointer, so a lambda passed here can't capture anything.
class SampleTest : public UnitTest {
public:
  explicit SampleTest(void (*body)()) : UnitTest(L"Ours | Sample", "sample", "Tests/Sample", 0, "", {}), m_body(body) {}
  void run() override { m_body(); }
  void (*const m_body)();
};

TEST(UnitTest, FailuresAreCollected) {
  SampleTest test([] {
    // This check holds, so it counts but leaves no failure. With the two that fail there are 3
    // checks; the exception adds the third failure but no check.
    UnitTest::Assert(Qv::Test::TestMgr::testing(), "testing()", "Tests/Sample", 1);
    UnitTest::Assert(false, "1 == 2", "Tests/Sample", 2);
    // A failure on another thread belongs to the same report. The join comes before the throw,
    // which fixes the order of the failures.
    std::thread([] { UnitTest::Assert(false, "in a thread", "Tests/Sample", 3); }).join();
    throw std::runtime_error("too much");
  });
  auto* manager = UnitTestMgr::get();
  const TestReport report = manager->run(test);
  EXPECT_EQ(report.checks, 3);
  EXPECT_EQ(report.failures,
            (std::vector<std::string>{"Tests/Sample:2: 1 == 2", "Tests/Sample:3: in a thread", "exception: too much"}));
  EXPECT_FALSE(manager->runningTests());
}

TEST(TestFiles, ScratchFilesStayInTheirFolder) {
  const TemporaryFile folder(L"tests");
  UnitTestMgr::get()->filesFolder(folder);
  const fs::path scratch = fs::path(folder.toString()) / "scratch";
  const struct {
    const wchar_t* name;
    const char* expected;
  } cases[] = {{L"a b.zip", "a b.zip"},
               {L"_XRef_/0/child.zip", "_XRef_/0/child.zip"},
               {L"../../x", "x"},
               {L"/etc/passwd", "etc/passwd"}};
  // Leading parent steps and the root are dropped, so "../../x" becomes scratch/x and
  // "/etc/passwd" becomes scratch/etc/passwd. No name in the table leads out of the scratch
  // folder.
  for (const auto& [name, expected] : cases) {
    const TestScratchFile file(name, false, false);
    EXPECT_EQ(fs::path(file.toString()), scratch / expected);
    // The quoted path must come back from the parser as one parameter, even where the name has a
    // space.
    EXPECT_EQ(TextCommandParameters::parse(file.toQuotedString())[0], file.toString());
    std::ofstream(ToHString(file)) << "leftover";
    // With false as the second argument a leftover stays, with true it is removed. The leftover
    // can be written only if the folders in the name, such as _XRef_/0, exist by now.
    EXPECT_TRUE(fs::exists(TestScratchFile(name, false, false).toString()));
    EXPECT_FALSE(fs::exists(TestScratchFile(name, true, false).toString()));
  }
  UnitTestMgr::get()->filesFolder(L"");
}

TEST(TestFiles, MissingSamplesAreMade) {
  const TemporaryFile folder(L".tests");
  UnitTestMgr::get()->filesFolder(folder);
  int made = 0;
  TestSampleFile::maker([&made](const std::wstring&, const std::wstring& path) {
    ++made;
    std::ofstream(ToHString(path)) << "sample";
  });
  // The first file is made, and again finds it there. The third name is the full path of the first
  // as quoted text with a suffix; it is taken as a path of its own, so the maker runs a second
  // time.
  const TestSampleFile first(L"a.ovx"), again(L"a.ovx"), quoted(first.toQuotedString() + L"_copy");
  EXPECT_EQ(made, 2);
  EXPECT_EQ(quoted.toString(), first.toString() + L"_copy");
  // The maker holds a reference to made, so it must go before that local ends.
  TestSampleFile::maker({});
  UnitTestMgr::get()->filesFolder(L"");
}

// A validator that writes its parameter, and compares the texts of the two files.
class SampleValidator : public Test::TestValidator {
public:
  explicit SampleValidator(const std::wstring& parameter) : TestValidator(L"Sample", parameter, L".txt") {}
  static std::string read(const std::wstring& path) {
    std::ifstream file(ToHString(path));
    return {std::istreambuf_iterator<char>(file), {}};
  }
  void writeResult(const std::wstring&, const std::wstring& path, Status&) override {
    std::ofstream(ToHString(path)) << "1";
  }
  // A difference is reported through the status, and its text becomes the message of the command.
  void compareWithBaseline(const std::wstring&, const std::wstring& result, const std::wstring& baseline,
                           Status& status) override {
    if (read(result) != read(baseline)) status.addError(L"differs");
  }
};

TEST(TestValidator, ComparesWithTheBaseline) {
  using Qv::Test::Validation::ValidationDef;
  // The parameter has the default "v0", so the command without a parameter compares with
  // Sample_v0.txt. The result is "1" for every instance, which fits v0, differs from v1, and has
  // no baseline to meet for v2.
  const ValidationDef definition(
      "Sample", "Core", "A sample.",
      [](const TextCommandParameters& parameters, Status& status) { SampleValidator(parameters[0]).validate(status); },
      {}, {{L"Name", L"the instance", "v0", false}}, ValidationDef::defaultValidationFunc());
  const TemporaryFile folder(L"tests");
  fs::create_directories(fs::path(folder.toString()) / "baselines");
  const fs::path before = fs::current_path();
  // The baselines are looked up below the working directory, so it moves to the temporary folder
  // for the length of the test and goes back before that folder ends.
  fs::current_path(folder.toString());
  std::ofstream("baselines/Sample_v0.txt") << "1";
  std::ofstream("baselines/Sample_v1.txt") << "2";
  const auto run = [](const wchar_t* line) { return TextCommandMgr::get()->executeCommandWithoutOutput(line); };
  EXPECT_EQ(run(L"Test.Validate Sample").code, 0);
  EXPECT_EQ(run(L"Test.Validate Sample v1").message, L"differs");
  EXPECT_EQ(run(L"Test.Validate Sample v2").message.substr(0, 21), L"There is no baseline ");
  EXPECT_EQ(run(L"Test.Validate Other").code, 1);
  fs::current_path(before);
}
}
}
