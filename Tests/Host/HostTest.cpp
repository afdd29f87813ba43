// Runs the console program as a user does.
#include "Tests/Host/RunHost.h"
#include "Tests/TemporaryFolder.h"

#include <boost/filesystem.hpp>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <vector>

namespace {
// A shell takes each row's arguments apart, as the quotes, the redirection and the here-document
// in the table need. The exit code is part of what is checked: 0 after success, 1 after a failed
// command or an unreadable file, 2 when the options or the tests asked for make no sense.
TEST(Host, Calls) {
  const std::string on = "Repair mode is on\n", off = "Repair mode is off\n", unknown = "Unknown command: No.Such\n";
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "commands").string();
  std::ofstream(file) << "Options.RepairMode /on\n# a comment\nNo.Such\nOptions.RepairMode\n";
  const struct {
    std::string arguments, output;
    int exitCode;
  } cases[] = {
      {"'Options.RepairMode /on' Options.RepairMode", on + on, 0},
      {"-f " + file, on + unknown + file + ":3: stopped, because this failed: No.Such\n", 1},
      {"No.Such Options.RepairMode", unknown + off, 1},
      {"- <<END\n\n # a comment\r\nOptions.RepairMode /on\r\nOptions.RepairMode\nEND", on + on, 0},
      {"</dev/null", "", 0},
      {"-f /no/such/file", "Cannot read /no/such/file\n", 1},
      {"-f /", "Cannot read /\n", 1},
      {"help options.repairmode",
       "Options.RepairMode  [/on] [/off] Repairs documents while they are opened, or shows whether it does\n", 0},
      {"help Nothing", "There is no group or command Nothing. Type help to see the groups.\n", 1},
      {"--test NoSuchTest", "There is no test NoSuchTest. qvhost --list shows all.\n", 2},
      {"--category NoSuchCategory", "There are no such tests.\n", 2},
      {"--python /no/such/file", "Cannot read /no/such/file\n", 1},
  };
  // Each row runs a console of its own. The mode does not outlast it: the third row expects off
  // although both rows before it turned it on.
  for (const auto& [arguments, output, exitCode] : cases) {
    const HostResult result = runHost(arguments);
    EXPECT_EQ(result.output, output) << arguments;
    EXPECT_EQ(result.exitCode, exitCode) << arguments;
  }
  // Here the exit code alone is compared, so the wording of the usage message may change freely.
  for (const char* wrong : {"--tests", "--home", "--list --all", "--test", "--all x"})
    EXPECT_EQ(runHost(wrong).exitCode, 2) << wrong;
}

// A new document holds its settings already, and still takes the segment.
TEST(Host, LoadsASegmentIntoANewDocument) {
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "segment").string(), create = "'Document.Create OrvidaAssetType' ";
  // This result is not checked. If saving fails, the next console has nothing to load and the
  // checks below fail.
  runHost(create + "'MemberSet.CreateEmployeeSample /inActiveAsset' 'Segment.Save " + file + "'");
  const HostResult result = runHost(create + "'Segment.Load " + file + " /Bulk' Segment.TraverseData");
  EXPECT_EQ(result.exitCode, 0) << result.output;
  // The second console never makes the sample, so this name can come from the segment file alone.
  // The exit code would not show that.
  EXPECT_NE(result.output.find("Karl"), std::string::npos) << result.output;
}

// The design top uses left and right, which both use sub. The part in sub references top again, so the graph has a
// cycle.
TEST(Host, GraphOfAnAssembly) {
  const TemporaryFolder folder;
  const auto file = [&](const std::string& name) { return (folder.path() / name).string() + ".ovx"; };
  const auto use = [&](const std::string& name) { return " 'Orvida.ImportComponent " + file(name) + " /associative'"; };
  // Opens the design if its file exists, otherwise creates it. A new design is saved once before
  // its parts are imported, so that it has a path by then, and again afterwards. Each call is a
  // process of its own, which sees the other designs as they are on the disk.
  const auto make = [&](const std::string& name, const std::string& uses) {
    const std::string save = " 'Document.Save " + file(name) + " 1'";
    const std::string start = std::filesystem::exists(file(name)) ? "'Document.Open " + file(name) + "'"
                                                                  : "'Document.Create OrvidaAssetType'" + save;
    const auto result = runHost(start + uses + save);
    EXPECT_EQ(result.exitCode, 0) << result.output;
  };
  // The cycle arises on the disk alone. The part that uses top is set aside as cyclic, and a plain
  // copy takes its name while sub, left, right and top are built. The last rename puts the cyclic
  // part in place, after the last import. With another order, the imports would already meet the
  // cycle.
  make("part", "");
  make("top", "");
  std::filesystem::copy(file("part"), file("plain"));
  make("part", use("top"));
  std::filesystem::rename(file("part"), file("cyclic"));
  std::filesystem::rename(file("plain"), file("part"));
  make("sub", use("part"));
  make("left", use("sub"));
  make("right", use("sub"));
  make("top", use("left") + use("right"));
  std::filesystem::rename(file("cyclic"), file("part"));

  const std::string openTop = " 'Document.Open " + file("top") + "'";
  const std::string output = runHost(openTop + " RelationshipGraph.BuildGraphForActiveDocument").output;
  const std::size_t root = output.find(" AS_SAVED");
  ASSERT_NE(root, output.npos) << output;
  // Cuts the output at the start of the root's line. If the root stands in the very first line,
  // rfind gives npos, and npos + 1 is 0, which is the start as well.
  std::istringstream graph(output.substr(output.rfind('\n', root) + 1));
  std::string id, depths;
  // This takes the first word and leaves the rest of the line. The first getline below therefore
  // still reads the root's line, which now begins with one space: 1 / 2 gives depth 0.
  graph >> id;
  // Two spaces of indentation make one level, so 8 spaces give 4. An exclamation mark stands for a
  // line without AS_SAVED. An empty line ends the graph.
  for (std::string line; std::getline(graph, line) && !line.empty();)
    depths += std::to_string(line.find_first_not_of(' ') / 2) + (line.find("AS_SAVED") == line.npos ? "! " : " ");
  // In order: top, one of its two parts, sub, part, top again, the other part, sub. The second top
  // is marked and not followed further, which ends the cycle. The second sub is listed without its
  // part.
  EXPECT_EQ(depths, "0 1 2 3 4! 1 2 ") << output;

  const std::string query = openTop + " 'RelationshipGraph.Query " + id + "' RelationshipGraph.List";
  const auto listed = runHost(query);
  EXPECT_EQ(listed.exitCode, 0);
  // The id counts only behind the separator. If there is no separator, the inner find gives npos,
  // the outer one finds nothing from there, and the check fails too.
  EXPECT_NE(listed.output.find(id, listed.output.find("===============")), std::string::npos) << listed.output;
  EXPECT_TRUE(runHost(query + " DocumentMgt.CloseAll RelationshipGraph.List")
                  .output.ends_with("No relationshipGraph exists for active document\n"));
}

// A user makes a design at the console, saves it and opens it again: the design must be as it was.
TEST(Host, DesignIsSavedAndOpened) {
  const auto folder = boost::filesystem::temp_directory_path() / boost::filesystem::unique_path("qvtests-%%%%%%%%");
  const std::string path = (folder / "wing.ovx").string();
  const std::string state = "DocumentMgt.CalculateSegmentChecksums ";
  // Two transactions are committed and the second is undone. The state is printed after the raise,
  // after the undo, and once more after saving, closing and opening.
  const HostResult result =
      runHost("--home " + folder.string() + " 'Document.Create OrvidaAssetType' 'Document.Save " + path +
              " 1' 'PTransaction.Start People' 'MemberSet.CreateEmployeeSample " + path +
              " OrvidaAssetName' PTransaction.Commit 'PTransaction.Start Raise' "
              "'MemberSet.ChangeEmployeeSample " +
              path + " OrvidaAssetName 2' PTransaction.Commit " + state + "PTransaction.Undo " + state +
              "'Document.Save " + path + " 1' VeClientCommands.CloseDocumentCmd 'Document.Open " + path + "' " + state);
  // Comes before the checks, because a failing ASSERT leaves the test at once and the folder would
  // stay.
  boost::filesystem::remove_all(folder);
  EXPECT_EQ(result.exitCode, 0) << result.output;
  std::vector<std::string> states;  // one state after each of the steps: raised, undone, opened
  for (std::size_t at = 0; (at = result.output.find("OrvidaDesignSegmentType: ", at)) != std::string::npos; ++at)
    states.push_back(result.output.substr(at, result.output.find('\n', at) - at));
  // The lines below use the indexes 0 to 2, so a wrong number has to end the test here.
  ASSERT_EQ(states.size(), 3u) << result.output;
  // If the raise did not change the checksum, the comparison of the undone and the opened state
  // would prove little.
  EXPECT_NE(states[0], states[1]);
  EXPECT_EQ(states[1], states[2]);
}

// By default, a write beyond RLIMIT_FSIZE ends the process with SIGXFSZ. The write fails with
// "File too large" only where that signal is ignored or handled, so the expected message also
// shows that the console survives.
TEST(Host, GoesOnAtALimitOnFiles) {
  const TemporaryFolder folder;
  rlimit before;
  ::getrlimit(RLIMIT_FSIZE, &before);
  // Lowers only the soft limit, to 1024 bytes. An unprivileged process could not raise a lowered
  // hard limit again. The limit holds for the test program too until it is restored, so nothing
  // else should be written in between.
  const rlimit small{1024, before.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &small);  // the console inherits this limit
  const HostResult result =
      runHost("'Document.Create OrvidaAssetType' 'DocumentMgt.Save a.ovx' DocumentMgt.List", folder.path());
  ::setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_NE(result.output.find("Writing failed: File too large"), std::string::npos) << result.output;
  // The document must still be open after the failed save, so that its work is not lost.
  EXPECT_NE(result.output.find("Number of documents open in memory: 1"), std::string::npos) << result.output;
}

// The conversion is no step of the undo history. A file that was saved needs no further conversion.
TEST(Host, OldFileIsConvertedOnce) {
  const TemporaryFolder folder;
  // The sample's path is relative, so the tests have to be started in the folder that contains
  // samples.
  std::filesystem::copy("samples/OldStaff.ovx", folder.path());
  const std::string open = "--home home 'Document.Open OldStaff.ovx' ", show = " 'PEntity.Properties manager' ";
  const std::string edit =
      R"( 'PTransaction.Start Edit' 'PEntity.SetProperties manager {"stock":7}' PTransaction.Commit )";
  const auto expect = [&](const std::string& commands, std::initializer_list<const char*> parts) {
    const std::string output = runHost(open + commands, folder.path()).output;
    for (const char* part : parts) EXPECT_NE(output.find(part), output.npos) << part << " in " << output;
  };
  // The edit is one step, so the second undo must find nothing, although the file was converted
  // when it was opened. Nothing is saved here: the next call gets the old file again.
  expect(edit + "PTransaction.Undo PTransaction.Undo" + show + "'DocumentMgt.List /v'",
         {"There is nothing to undo", R"("stock" : 100,)", "Migrated: 1"});
  // Checks nothing itself. It saves the converted and edited file that the next line opens.
  expect(edit + "DocumentMgt.Save", {});
  expect(show + "'PEntity.Properties worker' 'DocumentMgt.List /v'", {R"("stock" : 7,)", "Y5M0", "Migrated: 0"});
}

// A migrator that is added, removed or renumbered changes what files mean. Then the baseline has to be updated on
// purpose.
TEST(Host, MigratorNumbersMatchTheBaseline) {
  const TemporaryFolder folder;
  const std::string validate = "--home " + folder.path().string() + " 'Test.Validate MaxMigratorState v0'";
  EXPECT_EQ(runHost(validate).output, "Valid\n");
  std::filesystem::create_directory(folder.path() / "baselines");
  // These numbers differ from those that the program has, so the same command must now fail when
  // it runs in this folder.
  std::ofstream(folder.path() / "baselines/MaxMigratorState_v0.xml")
      << R"(<MaxMigratorStateNumbers><AssetTypes Server="1"/><DocumentTypes/></MaxMigratorStateNumbers>)";
  EXPECT_EQ(runHost(validate, folder.path()).exitCode, 1);
}

// The assembly has three levels with a shared part, and is typed with relative paths.
TEST(Host, AssemblyIsMovedAndFollowsItsParts) {
  const TemporaryFolder folder;
  // Feeds the lines to standard input through a here-document. Its END is not quoted, so the shell
  // would expand dollar signs and backquotes in the lines.
  const auto typed = [&](const std::string& lines) {
    const HostResult result = runHost("--home home - <<END\n" + lines + "\nEND", folder.path());
    EXPECT_EQ(result.exitCode, 0) << result.output;
    return result.output;
  };
  const auto count = [](const std::string& text, const std::string& part) {
    int found = 0;
    for (std::size_t at = 0; (at = text.find(part, at)) != std::string::npos; ++at) ++found;
    return found;
  };
  const std::string create = "Document.Create OrvidaAssetType\n";
  // The sub-assembly uses the bolt, and the top uses both the sub-assembly and the bolt. That
  // makes three files and three links.
  typed(create + "MemberSet.CreateEmployeeSample /inActiveAsset\nDocumentMgt.Save old/parts/bolt.ovx\n" + create +
        "Orvida.ImportComponent old/parts/bolt.ovx /relative\nDocumentMgt.Save old/sub.ovx\n" + create +
        "Orvida.ImportComponent old/sub.ovx /relative\n"
        "ActiveComponentData.CreateInstance /XDocument Orvida old/parts/bolt.ovx /relative\n"
        "DocumentMgt.Save old/top.ovx");
  // The folder old is gone after this, so a link that still led there could not be resolved.
  std::filesystem::rename(folder.path() / "old", folder.path() / "new");

  const std::string opened = typed(
      "Document.Open new/top.ovx\nDocumentMgt.List\nLinkMgr.List /r\nVeClientCommands.CloseDocumentCmd\n"
      "DocumentMgt.List");
  // Three documents, not four: the bolt is loaded once although two others use it. Closing the top
  // must release all three, as the last count shows.
  EXPECT_EQ(count(opened, "in memory: 3"), 1) << opened;
  EXPECT_EQ(count(opened, "Resolved path: " + folder.path().string() + "/new/"), 3) << opened;
  EXPECT_EQ(count(opened, "Out-of-date?: true"), 0) << opened;
  EXPECT_EQ(count(opened, "in memory: 0"), 1) << opened;

  const std::string changed = typed(
      "Document.Open new/top.ovx\nDocument.Open new/parts/bolt.ovx\nMemberSet.ChangeEmployeeSample /inActiveAsset\n"
      "DocumentMgt.Save\nDocument.Open new/top.ovx\nLinkMgr.List");
  // The top's link to the bolt is directly out of date, its link to the sub-assembly indirectly,
  // because only a part below that changed. The capital D matters: "Indirectly" contains
  // "directly" in lower case, so the two counts do not mix.
  EXPECT_EQ(count(changed, "Directly Out-of-date?: true"), 1) << changed;
  EXPECT_EQ(count(changed, "Indirectly Out-of-date?: true"), 1) << changed;
  const std::string again = typed("Document.Open new/top.ovx\nEntity.Dump 1 OrvidaAssetName bolt.ovx");
  EXPECT_EQ(count(again, "salary: 135000"), 1) << again;
}
}
