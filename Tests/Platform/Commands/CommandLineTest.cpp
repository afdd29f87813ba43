/*
 * Checks how a command line is split into parameters and flags, and that texts which are quoted or
 * grouped for such a line come out of it unchanged. Strings builds the pieces and
 * TextCommandParameters takes them apart, so a change to the rules of one has to be matched in the
 * other.
 */
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

#include <gtest/gtest.h>

namespace Qv {
namespace {
// Shows how the line is split: "<parameter>" for each parameter, then "/flag" for each flag.
std::string split(const std::wstring& line) {
  const auto parsed = TextCommandParameters::parse(line);
  std::wstring text;
  for (unsigned i = 0; i < parsed.parameters(); ++i) text += L'<' + parsed[i] + L'>';
  for (const std::wstring& flag : parsed.flags()) text += L'/' + flag;
  return ToHString(text);
}

TEST(CommandLine, Splits) {
  // A slash begins a flag unless the word is "/" alone or has another slash, so "/home/ann/a.ovx"
  // is a parameter but "/tmp" is a flag. Quotes make any text a parameter. Text in brackets stays
  // together with its spaces, and a bracket inside a JSON string does not close it. Whatever is
  // still open at the end of the line reaches up to there.
  const struct {
    std::wstring line;
    std::string expected;
  } cases[] = {
      {L"", ""},
      {L"  one\ttwo \r\n", "<one><two>"},
      {L"\"two words\" \"\" \"a \\\"b\\\" \\\\ \\n\"", R"(<two words><><a "b" \ \n>)"},
      {L"\"not closed", "<not closed>"},
      {L"/Full 12 /refCounts", "<12>/Full/refCounts"},
      {L"/home/ann/a.ovx / /tmp", "</home/ann/a.ovx></>/tmp"},
      {L"/DirtyAssets\"/tmp\"", "</tmp>/DirtyAssets"},
      {L"plain\"quoted\"/flag", "<plain><quoted>/flag"},
      {L"{\"a\": [1, \"}\\\"\"]} 5", "<{\"a\": [1, \"}\\\"\"]}><5>"},
      {L"[{\"segId\": 1}] Qv::Entity", "<[{\"segId\": 1}]><Qv::Entity>"},
      {L"[1, 2", "<[1, 2>"},
      {L"(12;Manager) C:\\dir\\", "<(12;Manager)><C:\\dir\\>"},
  };
  for (const auto& [line, expected] : cases) EXPECT_EQ(split(line), expected) << ToHString(line);
}

TEST(CommandLine, QuotedTextIsOneParameter) {
  for (const std::wstring text :
       {L"", L"plain", L"two words", L"/tmp", L"/tmp/a b.ovx", L"say \"hi\"", L"\"a\" \"b\"", L"back\\slash \\",
        L"{\"a\": 1", L"[Active]", L"tab\there", L"\"", L"\x4E2D\x6587 \x1F600"}) {
    const std::wstring quoted = Strings::quoteForSpace(text);
    // The neighbours show that the quoted text neither swallows what follows nor breaks apart.
    // "/x" is a flag, which leaves two parameters.
    const auto parsed = TextCommandParameters::parse(L"/x " + quoted + L" y");
    ASSERT_EQ(parsed.parameters(), 2u) << ToHString(quoted);
    EXPECT_EQ(parsed[0], text) << ToHString(quoted);
    EXPECT_EQ(Strings::quoteForSpace(quoted), quoted);  // callers pass on quoted paths, which are then quoted again
  }
}

TEST(CommandLine, GroupsComeApartAgain) {
  const std::vector<std::wstring> items{L"12", L"", L"100% (a;b) \"c\" /d\\ \x00E9\x4E2D", L"Manager"};
  const std::wstring group = Strings::groupStrings(items);
  // A group has to pass through a command line as one parameter, without quotes around it.
  EXPECT_EQ(split(group), '<' + ToHString(group) + '>');
  std::vector<std::wstring> found;
  ASSERT_TRUE(Strings::ungroupStrings(group, found));
  EXPECT_EQ(found, items);
  ASSERT_TRUE(Strings::ungroupStrings(L"()", found));
  EXPECT_TRUE(found.empty());

  // A group that cannot be read must leave the earlier content alone, even if its first items were
  // fine, as in "(12;a b)".
  found = {L"kept"};
  for (const std::wstring text : {L"", L"(", L"12", L"12;13", L"(12;a b)", L"(a%2)", L"(a%)", L"(%zz)", L"((1;2))"})
    EXPECT_FALSE(Strings::ungroupStrings(text, found)) << ToHString(text);
  EXPECT_EQ(found, std::vector<std::wstring>{L"kept"});
}
}
}
