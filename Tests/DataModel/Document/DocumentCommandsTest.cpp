// What the commands of the console answer, in one long session.
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/TemporaryFolder.h"

namespace Qv {
namespace {
// Each test feeds lines to the console's command manager and compares the answers. The run method
// takes a table of cases, builds each full command from the group and the line, executes it, and
// checks both the result code and the message. The rows of a table run in order against the same
// open documents, so a row relies on what the rows above it created, saved or closed. Where only
// part of an answer matters, or the answer is compared with a later one, a test calls the command
// manager directly.
class DocumentCommandsTest : public DocumentsTest {
protected:
  // The body runs after the members are built, so the folder already exists. The destructor's body
  // runs before the members go, so the root is reset while the folder is still there.
  DocumentCommandsTest() { PathInfo::root(m_folder.path().string()); }
  ~DocumentCommandsTest() override { PathInfo::root({}); }

  struct Case {
    std::wstring line;  // FILE: the document's path
    int code;
    std::wstring message;  // the whole message, with plain line ends
  };
  // The group is put before each line with a dot: group DocumentMgt and line "Close FILE" become
  // "DocumentMgt.Close" followed by the path of m_file.
  void run(const std::wstring& group, const std::vector<Case>& cases) const {
    // Takes its text by value, so the case keeps its placeholder. It serves both the command and
    // the expected message, which is how "Path: FILE" can be compared with a path known only at
    // run time.
    const auto filled = [&](std::wstring text) {
      // The search starts again at the front after each replacement, so the path itself must not
      // contain FILE in capitals.
      for (std::size_t at; (at = text.find(L"FILE")) != text.npos;) text.replace(at, 4, m_file);
      return text;
    };
    for (const auto& [line, code, message] : cases) {
      // Names the command line in a failure, as all rows share the same two checks below.
      SCOPED_TRACE(ToHString(line));
      TextCommandResult result = TextCommandMgr::get()->executeCommandWithoutOutput(group + L'.' + filled(line));
      std::erase(result.message, L'\r');
      EXPECT_EQ(result.code, code);
      EXPECT_EQ(ToHString(result.message), ToHString(filled(message)));
    }
  }

  const TemporaryFolder m_folder;
  // Built from m_folder, so it has to be declared after it: members are initialized in the order
  // of their declaration.
  const std::wstring m_file = (m_folder.path() / "a.design").wstring();
};
}

TEST_F(DocumentCommandsTest, OpenSaveAndClose) {
  // This path differs from FILE only in the case of one letter. Closing the document saved there
  // must leave the one at FILE open, which the row "Document is already open" checks.
  const std::wstring none = L"No document exists!", upperCase = (m_folder.path() / "A.design").wstring();
  // The first rows run with no document at all, where some commands fail and the plain dumps
  // succeed with empty or zero answers. A new row belongs where its document is in the right
  // state. The version number in the last part equals 10 * 2^48 + 1 * 2^32, in line with 10.1.0.
  run(L"DocumentMgt",
      {
          {L"Open", 1, L"No path specified on command line"},
          {L"Save", 1, L"You need to create a document by an open or create text command"},
          {L"Close", 1, none},
          {L"CalculateSegmentChecksums", 1, none},
          {L"DumpSegmentMemory", 1, none},
          {L"TraverseDocumentData", 1, none},
          {L"DumpDocTxnEntity", 0, L""},
          {L"DumpDocHierarchy", 0, L"Number of documents open in memory: 0"},
          {L"List /Segments", 0,
           L"==== Segments/Blobs Summary ====\nTotal Segments: 0 (Loaded: 0)\nTotal Blobs: 0 (Loaded: 0)\n\nNumber of "
           L"documents open in memory: "
           L"0\n"},
          {L"Create Nothing", 1, L"No matching asset type found"},
          {L"Create DesignAssetType", 0, L""},
          {L"Save", 1, L"You need to specify a path to save the document to"},
          {L"Save FILE", 0, L"Path: FILE"},
          {L"Create DesignAssetType", 0, L""},
          {L"Save " + upperCase, 0, L"Path: " + upperCase},
          {L"Close " + upperCase, 0, L""},
          {L"Open FILE", 0, L"Document is already open"},
          {L"Close elsewhere", 1, L"No document matches that path"},
          {L"DumpDocTxnEntity", 0,
           L"---------------------\nTop level document: a.design\n\tNumber of Chains: 0\n\tXRef Missing: 0\n"
           L"\tBU Computed Needed: 0\n\n"},
          {L"Close FILE", 0, L""},
          {L"Open FILE", 0, L"Document is now open"},
          {L"List", 0, L"Number of documents open in memory: 1\nDocument display name: a.design\n\n"},
          {L"ValidateDocumentData /r", 0, L"Document data is valid"},
          {L"Open FILE /fullyLoad", 0, L""},
          {L"SoftwareVersion", 1, L"No file path given"},
          {L"SoftwareVersion FILE", 0, L"10.1.0, version number: 2814754062073856"},
          {L"CloseAll", 0, L""},
          {L"ListLeakedDocs", 0, L"Number of leaked documents in memory: 0\n"},
      });
}

TEST_F(DocumentCommandsTest, AScriptBracketsItsEditsAlsoWithoutTransactions) {
  // Switched off before the document is created. Start and Commit still have to succeed, so that a
  // script with such brackets runs unchanged, while Undo and Abort report that there is nothing to
  // go back to.
  run(L"Options", {{L"Transactions /off", 0, L"Transaction system is OFF\n"}});
  const std::wstring asset = std::to_wstring(createDocument()->asset(0u)->sessionWideID());
  EXPECT_EQ(TextCommandMgr::get()->executeCommandWithoutOutput(L"PAsset.SetCurrent " + asset).code, 0);
  run(L"PTransaction", {{L"Start Edit", 0, L"1"},
                        {L"Commit", 0, L"1"},
                        {L"Undo", 1, L"The document has no transactions"},
                        {L"Abort", 1, L"The document has no transactions"}});
  // Nothing else in this class turns the option on again, so the test does it before it ends.
  run(L"Options", {{L"Transactions /on", 0, L"Transaction system is ON\n"}});
}

TEST_F(DocumentCommandsTest, CloseAllClosesWhatIsNotInUse) {
  Document* const used = createDocument();
  createDocument();
  // The lock stands for a user of the document. CloseAll must still close the other document,
  // although it answers with an error because of this one.
  used->addLock(L"");
  {
    Alerts alerts;
    run(L"DocumentMgt",
        {{L"CloseAll", 1, L"Some documents are still in use"}, {L"Close", 1, L"The document is still in use"}});
  }
  EXPECT_EQ(DocumentMgr::get()->documents(), 1u);
  // No further close command follows: the release of the lock alone has to bring the count from 1
  // to 0.
  used->releaseLock(L"");
  EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
}

TEST_F(DocumentCommandsTest, ReferencesFromOtherSegmentsAreDumped) {
  Document* const document = createDocument();
  // The command below finds the document by this path.
  document->path(m_file);
  // Both segments belong to one asset. The manager lives in the first and the node that refers to
  // it in the second, so the reference crosses a segment border.
  Segment *const design = document->asset(0u)->segment(SegmentType::eDesign), *const other =
                                                                                  document->asset(0u)->segment(
                                                                                      SegmentType::eZOR);
  const StrongRef<Manager> manager = Manager::make(design, L"Ann", "", false, 1, Date(), 1, L"", nullptr);
  // Asked before the node exists, so that the same command must change its answer once the
  // reference is made.
  run(L"Entity", {{L"DumpReferencingEntities 0", 1, L"Need Entity Id and Asset name to be specified"},
                  {L"DumpReferencingEntities 0 Design FILE", 0, L"No referencing entities found"}});
  other->addRoot(EmployeeNode::make(other, manager), "node");
  // Called directly because only the start of the answer is compared, not the description of the
  // node after it.
  const std::wstring answer =
      TextCommandMgr::get()->executeCommandWithoutOutput(L"Entity.DumpReferencingEntities 0 Design " + m_file).message;
  EXPECT_TRUE(answer.starts_with(L"Referencing entities: ")) << ToHString(answer);
}

TEST_F(DocumentCommandsTest, EntitiesAreFoundByTheirId) {
  createDocument()->path(m_file);
  run(L"MemberSet", {{L"SimpleSample FILE Design", 0, L""}});
  // The rows add one argument after another, and each lack has its own message. An id that is no
  // number, such as "one", gets the same answer as the unknown id 9. The document is named here by
  // its file name alone.
  run(L"Entity", {
                     {L"Dump", 1, L"No entity information specified"},
                     {L"Dump 0", 1, L"No asset open"},
                     {L"Dump 0 Design", 1, L"No document open"},
                     {L"Dump 0 Nothing a.design", 1, L"No asset found with the given infor"},
                     {L"Dump 9 Design a.design", 1, L"No entity found with the given info"},
                     {L"Dump one Design a.design", 1, L"No entity found with the given info"},
                     {L"Dump 1 Design a.design", 0,
                      L"SimplePerson name: Mike ssn: Mike_ssn male: 1 age: 30 children number: 0 (Base Entity type "
                      L"SimplePersonMetaType id: 1 )"},
                     {L"IsValid 1 Design a.design", 0, L""},
                 });
}

// Lists whose entities own each other may be longer than the stack, and deeper than a line can be indented.
TEST_F(DocumentCommandsTest, LongChainsOfOwnersAreDumpedWhole) {
  using EntityTests::Node;
  Segment* const segment = createDocument()->activeAsset()->segment(SegmentType::eDesign);
  constexpr int length = 20000;
  StrongRef<Node> first;
  const StrongRef<Node> last = Node::make(segment);
  // Builds the chain from its inner end: each turn makes an owner for the node made before, so
  // last stays innermost and first ends as the outermost owner. The count covers all entities of
  // the segment; if last is the only one at the start, there are 19999 turns.
  for (StrongRef<Node> next = last; segment->entities() < length; next = first) {
    // The former first is still held by next, so it survives until the new node owns it.
    first = Node::make(segment);
    first->child(next);
  }
  segment->addRoot(first, "first");
  const auto answer = [](const wchar_t* command) {
    const TextCommandResult result = TextCommandMgr::get()->executeCommandWithoutOutput(command);
    EXPECT_EQ(result.code, 0) << ToHString(command);
    return result.message;
  };
  // The space at the end keeps a longer number from matching: " id: 1 " is not found in " id: 12
  // ".
  const std::wstring lastId = L" id: " + std::to_wstring(last->id()) + L" ";
  for (const wchar_t* const command : {L"DocumentMgt.TraverseDocumentData", L"Segment.TraverseData"}) {
    const std::wstring text = answer(command);
    EXPECT_NE(text.find(lastId), text.npos);
    // The limit is 60,000,000 characters. A single space of indentation for each level would alone
    // give 0 + 1 + ... + 19999 = 199,990,000, so the indentation must stop growing at some depth.
    EXPECT_LT(text.size(), length * 3000u);
  }
  const std::wstring memory = answer(L"DocumentMgt.DumpSegmentMemory");
  EXPECT_GT(std::ranges::count(memory, L'\n'), 4 * length);
  const std::wstring checksum = answer(L"DocumentMgt.CalculateSegmentChecksums");
  // Changes the innermost node, so the checksum can differ only if its calculation reaches the end
  // of the chain.
  last->number(5);
  EXPECT_NE(answer(L"DocumentMgt.CalculateSegmentChecksums"), checksum);
  for (StrongRef<Node> node = first; node;) {  // ends each node before its owner
    // Taken before the link is cut, as the link may be what keeps the rest of the chain alive.
    // Cutting one link per turn spares a release that descends through all the nodes.
    const StrongRef<Node> next = node->child();
    node->child({});
    node = next;
  }
}
}
