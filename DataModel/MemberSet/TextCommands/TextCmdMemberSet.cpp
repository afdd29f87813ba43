/*
 * Implements text commands that create sample people or raise their pay, and two that exercise
 * language features. Those that work on a segment follow one path: get the segment, return code 1
 * with a message if there is none, change it, and finish with changed(). Three of them use
 * sampleSegment(), which can fall back to a new document. The command that creates the sample for
 * tests takes the last design segment and fails without one.
 */
#include "DataModel/MemberSet/TextCommands/TextCmdMemberSet.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Text.h"

#include <boost/lexical_cast.hpp>
#include <vector>

namespace Qv {
namespace {
// The design segment of the asset that the parameters name. If there is no such asset, a segment of a new document,
// which stays open. Null when the named document doesn't exist.
Segment* sampleSegment(const TextCommandParameters& parameters) {
  const bool isNamed = parameters.parameters() > 0;
  // Without a name the latest document is used. If there is none, the code goes on to a new
  // document, while a name that isn't found ends the command.
  const Document* const document =
      isNamed ? DocumentMgr::get()->bestDocument(parameters[0]) : Utility::getLatestDocument();
  if (isNamed && !document) return nullptr;
  Asset* asset = nullptr;
  // The flag wins over an asset name given as the second parameter.
  if (document && parameters.hasFlag(L"inActiveAsset"))
    asset = document->activeAsset();
  else if (document && parameters.parameters() > 1)
    asset = document->bestAsset(parameters[1]);
  // Must come before the caller adds or changes entities. changed() is the matching step
  // afterwards.
  Utility::prepareChange(asset);
  Segment* const segment = asset ? asset->segment(SegmentType::eDesign) : nullptr;
  // Also reached when the asset exists but has no design segment.
  return segment ? segment : SegmentFinder(SegmentFinder::makeNew()).primarySegment();
}

// Call it after the work on the segment is done. It marks the segment's asset as changed and
// reports success with code 0 and no text.
TextCommandResult changed(const Segment* segment) {
  Utility::markChanged(segment->asset());
  return {0, L""};
}
}

TextCmdMemberSetChangeEmployeeSample::TextCmdMemberSetChangeEmployeeSample()
    : TextCommand(L"MemberSet", L"ChangeEmployeeSample",
                  L"[/inActiveAsset] [<document name>] [<asset name>] Raise the wages of all Employees and Managers in "
                  L"the given asset by the given percentage points") {}

TextCommandResult TextCmdMemberSetChangeEmployeeSample::onExecute(const TextCommandParameters& parameters) {
  // The rate is the third parameter, so a document and an asset name must precede it. It is read
  // before the segment is fetched: text that isn't a number makes lexical_cast throw before a new
  // document can be opened.
  const float rate = parameters.parameters() < 3 ? 0.9f : boost::lexical_cast<float>(parameters[2]);
  Segment* const segment = sampleSegment(parameters);
  if (!segment) return {1, L"Design segment does not exist!"};
  // The visitor is a temporary, so the references it holds to the entities are released before
  // changed() runs.
  WorkerPayRaiseVisitor(segment).raise(Raise(Date(1, 6, 2010), rate));
  return changed(segment);
}

TextCmdMemberSetCreateEmployeeSample::TextCmdMemberSetCreateEmployeeSample()
    : TextCommand(L"MemberSet", L"CreateEmployeeSample",
                  L"[/inActiveAsset] [<document name>] [<asset name>] Create some Employees and Managers in the "
                  L"document specified by the path, in the active asset or the given asset") {}

TextCommandResult TextCmdMemberSetCreateEmployeeSample::onExecute(const TextCommandParameters& parameters) {
  Segment* const segment = sampleSegment(parameters);
  if (!segment) return {1, L"Default segment does not exist!"};
  PeopleSamples::makeEmployees(segment);
  return changed(segment);
}

TextCmdMemberSetCreateSampleForTest::TextCmdMemberSetCreateSampleForTest()
    : TextCommand(L"MemberSet", L"CreateSampleForTest",
                  L"Create an sample (1 simple person, 2 workers, 1 manager) in active asset") {}

TextCommandResult TextCmdMemberSetCreateSampleForTest::onExecute(const TextCommandParameters&) {
  // The parameters are ignored, and no new document is made when there is no segment.
  Segment* const segment = Utility::getLastDesignSegment();
  if (!segment) return {1, L"Design segment does not exist!"};
  PeopleSamples::makeOneOfEach(segment);
  return changed(segment);
}

TextCmdMemberSetSimpleSample::TextCmdMemberSetSimpleSample()
    : TextCommand(L"MemberSet", L"SimpleSample",
                  L"[/inActiveAsset] [<document name>] [<asset name>] Create some very simple objects in the given "
                  L"asset") {}

TextCommandResult TextCmdMemberSetSimpleSample::onExecute(const TextCommandParameters& parameters) {
  Segment* const segment = sampleSegment(parameters);
  if (!segment) return {1, L"Design segment does not exist!"};
  PeopleSamples::makeSimplePersons(segment);
  return changed(segment);
}

TextCmdMemberSetTestMacros::TextCmdMemberSetTestMacros()
    : TextCommand(L"MemberSet", L"TestMacros", L"Tests the macro processor") {}

TextCommandResult TextCmdMemberSetTestMacros::onExecute(const TextCommandParameters&) {
#define QV_HELP(first, second) first second
  // The macro puts two string literals side by side, and the compiler joins them to "Dont help me
  // rather do help me".
  const std::string text = QV_HELP("Dont help me", " rather do help me");
#undef QV_HELP
  return {Status().exitCode(), ToIString(text)};
}

TextCmdMemberSetTestTypeof::TextCmdMemberSetTestTypeof()
    : TextCommand(L"MemberSet", L"TestTypeof", L"Tests std's decltype") {}

TextCommandResult TextCmdMemberSetTestTypeof::onExecute(const TextCommandParameters&) {
  // decltype(0) is int, so this is an empty vector of int. The test lies in compiling it; at run
  // time the command simply succeeds.
  const std::vector<decltype(0)> numbers;
  return {0, L""};
}
}
