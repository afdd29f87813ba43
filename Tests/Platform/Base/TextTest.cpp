/*
 * Checks the conversions between narrow UTF-8 text, wide text and UTF-16, and what is built on
 * texts: formatting, numbers, differences, translations, unique strings and uuids. Most tests run
 * a table of inputs, in which malformed ones matter as much as good ones, because some functions
 * mend them and others must throw. The tables of translations and unique strings last beyond a
 * test, so those tests use names of their own.
 */
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"
#include "Platform/Base/Uuid.h"

#include <boost/lexical_cast/bad_lexical_cast.hpp>
#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <set>
#include <thread>

namespace Qv {
TEST(Text, ConvertsAndMendsWhatIsMalformed) {
  // A row that is not valid still converts to wide text, with U+FFFD for what is malformed.
  // Converting back then gives the bytes of U+FFFD and not the original ones, which is why the
  // flag decides whether both must be equal. The row with a null character needs its length, as
  // the text would end there otherwise.
  const struct {
    std::string narrow;
    std::wstring wide;
    bool valid = true;
  } cases[] = {
      {"", L""},
      {"bracket 42", L"bracket 42"},
      {"Gr\xC3\xB6\xC3\x9F"
       "e \xE2\x82\xAC \xF0\x9F\x94\xA7",
       L"Gr\u00F6\u00DFe \u20AC \U0001F527"},
      {std::string("a\0b", 3), std::wstring(L"a\0b", 3)},
      {"a\xFFz", L"a\uFFFDz", false},
      {"cut \xE2\x82", L"cut \uFFFD", false},
  };
  for (const auto& [narrow, wide, valid] : cases) {
    EXPECT_EQ(ToIString(narrow), wide);
    EXPECT_EQ(ToHString(wide) == narrow, valid) << narrow;
  }
  // A lone surrogate and a value above U+10FFFF are no characters, so each becomes U+FFFD.
  EXPECT_EQ(ToHString({L'a', wchar_t(0xD800), wchar_t(0x7FFFFFFF)}), "a\xEF\xBF\xBD\xEF\xBF\xBD");
}

TEST(Text, Utf16KeepsPairsAndLoneSurrogates) {
  // U+1F527 becomes the pair D83D DD27. The two lone surrogates stand with the low one first,
  // since the other order would read as a pair on the way back.
  const std::wstring wide = {L'A', wchar_t(0x1F527), wchar_t(0xDC00), wchar_t(0xD83D)};
  const std::u16string narrow = {u'A', 0xD83D, 0xDD27, 0xDC00, 0xD83D};
  EXPECT_EQ(toUtf16(wide), narrow);
  EXPECT_EQ(fromUtf16(narrow), wide);
}

TEST(Text, FormatNeverThrows) {
  EXPECT_EQ(formatText(L"%2% of %1%: %1%", "\xC3\xB6", L"\u00DF"), L"\u00DF of \u00F6: \u00F6");
  EXPECT_EQ(formatText("%1% %2% %3% %4% %5%", true, -3, 4294967295u, 0.1234567, 'c'), "1 -3 4294967295 0.123457 c");
  // A missing argument leaves an empty place, and one too many is ignored.
  EXPECT_EQ(formatText(L"%1%, %2%.", 1), L"1, .");
  EXPECT_EQ(formatText(L"%1%", 1, 2), L"1");
  // Text that was put in is not searched for places again.
  EXPECT_EQ(formatText("%1%", "100 % %2% sure"), "100 % %2% sure");
  // Only "%%" and a number between percent signs have a meaning; the rest stays as it is. The huge
  // number counts as a missing argument, which leaves two spaces in a row.
  EXPECT_EQ(formatText("100 % wrong %, 5%% %x% %1 %99999999999999999999% %1%", 1), "100 % wrong %, 5% %x% %1  1");
}

TEST(Text, ToUnsigned) {
  // A negative number wraps around, so "-1" gives the largest value. 4294967296 is one more than
  // fits and throws.
  const struct {
    const char* text;
    unsigned value;
  } good[] = {{"42", 42}, {"+7", 7}, {"-1", 4294967295u}, {"4294967295", 4294967295u}};
  for (const auto& [text, value] : good) EXPECT_EQ(Utility::toUnsigned(text), value) << text;
  for (const char* text : {"", "-", "4x", " 4", "+-4", "4294967296"})
    EXPECT_THROW(Utility::toUnsigned(text), boost::bad_lexical_cast) << text;
}

TEST(Text, EssentiallyEqual) {
  const double infinity = std::numeric_limits<double>::infinity();
  // The tolerance lies between 1e-13 and 1e-11. It grows with large numbers but does not shrink to
  // nothing near zero. Infinities need care, as their difference is no number, and the difference
  // of the last pair overflows to infinity.
  const struct {
    double a, b;
    bool equal;
  } cases[] = {{1, 1 + 1e-13, true},
               {1, 1 + 1e-11, false},
               {0, 1e-13, true},
               {1e20, 1e20 * (1 + 1e-13), true},
               {infinity, infinity, true},
               {infinity, 1, false},
               {infinity, -infinity, false},
               {1e308, -1e308, false}};
  for (const auto& [a, b, equal] : cases) EXPECT_EQ(Utility::essentiallyEqual(a, b), equal) << a << ' ' << b;
}

TEST(Strings, Differences) {
  EXPECT_EQ(Strings::differences(L"a\nb", L"a\nb"), L"");
  EXPECT_EQ(Strings::differences(L"a\r\nb\r\nc", L"a\r\nX\r\nY\r\nc"), L"- b\r\n+ X\r\n+ Y\r\n");
  // Equal lines are counted: one of the two remains, so the other is reported as removed.
  EXPECT_EQ(Strings::differences(L"a\na", L"a"), L"- a\r\n");
  // A line break at the end is a difference too.
  EXPECT_NE(Strings::differences(L"a", L"a\n"), L"");
}

TEST(StringTable, AddedTextReplacesTheDefault) {
  EXPECT_EQ(StringTable::getLocalizedString("Test", "size",
                                            "Gr\xC3\xB6\xC3\x9F"
                                            "e"),
            L"Gr\u00F6\u00DFe");
  // The text is replaced for this context and key only; the same key in another context keeps its
  // default.
  StringTable::add("Test", "size", L"taille");
  EXPECT_EQ(StringTable::getLocalizedString("Test", "size", "size"), L"taille");
  EXPECT_EQ(StringTable::getLocalizedString("Other", "size", "size"), L"size");
}

TEST(UniqueString, OneObjectForEachTextOnAllThreads) {
  EXPECT_EQ(UniqueString::find("unique string test: unknown", false), nullptr);
  constexpr int kTexts = 10000;
  std::vector<std::vector<UniqueString*>> found(4, std::vector<UniqueString*>(kTexts));
  std::vector<std::thread> threads;
  // Each thread fills a vector of its own that already has its full size, so the results need no
  // lock.
  for (auto& mine : found)
    threads.emplace_back([&mine, shift = threads.size()] {
      for (int i = 0; i < kTexts; ++i) {
        // The shifts are 0, 2500, 5000 and 7500, and the remainder leads each thread through all
        // texts.
        const auto text = (i + shift * kTexts / 4) % kTexts;  // the threads enter different texts at the same time
        mine[text] = UniqueString::find("unique string test " + std::to_string(text), true);
        EXPECT_EQ(mine[text]->name(), "unique string test " + std::to_string(text));
      }
    });
  for (std::thread& thread : threads) thread.join();
  for (const auto& mine : found) EXPECT_EQ(mine, found[0]);
  // As many different addresses as texts: no two texts share an object.
  EXPECT_EQ(std::set(found[0].begin(), found[0].end()).size(), kTexts);
  EXPECT_EQ(UniqueString::find("unique string test 17", false), found[0][17]);
}

TEST(Uuid, Texts) {
  const std::string text = "0123abcd-4567-89ef-0123-456789abcdef";
  EXPECT_EQ(HStringfromUuid(fromString(text)), text);
  EXPECT_EQ(fromUuid(fromString(L"0123ABCD-4567-89EF-0123-456789ABCDEF")), ToIString(text));
  // An empty text gives the nil uuid, although isValidUUID rejects it.
  EXPECT_TRUE(fromString("").is_nil());
  // The last of these has the right length and characters, but one hyphen stands a place too far
  // to the right.
  for (const wchar_t* wrong : {L"", L"0123abcd456789ef0123456789abcdef", L"{0123abcd-4567-89ef-0123-456789abcdef}",
                               L"0123abcd-4567-89ef-0123-456789abcdeg", L"0123abcd-4567-89ef-01234-56789abcdef"})
    EXPECT_FALSE(isValidUUID(wrong)) << ToHString(wrong);
  try {
    fromString("no uuid");
    ADD_FAILURE();
  } catch (const Exception& exception) {
    EXPECT_EQ(exception.code(), "Invalid uuid");
  }
}

TEST(Uuid, Generators) {
  std::set<boost::uuids::uuid> made;
  for (int i = 0; i < 1000; ++i) made.insert(UuidGenerator::generateRandomUuid());
  EXPECT_EQ(made.size(), 1000);
  // Stored files hold uuids that were made from seeds, so this value must never change.
  EXPECT_EQ(HStringfromUuid(UuidGenerator::generateSeededUuid(L"lineage \u00F6")),
            "7ba486dc-39c3-52b2-bd6c-390176563815");
  // Without a text, two generators must not start from the same seed.
  EXPECT_NE(UuidGenerator().generateSeededUuid(), UuidGenerator().generateSeededUuid());
}
}
