/*
 * Checks that a part gives back what was written to it, as single values, blocks, texts and
 * sub-streams, and how reads behave that find too little. Every test starts with an empty part in
 * a package that has no path. Reading and writing share one position in the part, so the tests
 * seek before they read back what they wrote.
 */
#include "Platform/Base/Status.h"
#include "Platform/Streams/Streams.h"
#include "Platform/Streams/ZipPackage.h"

#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include <vector>

namespace Qv {
namespace {
// The members are initialized in this order, and each needs the one before it: the package reports
// to the status, and the part comes from the package.
struct StreamsTest : testing::Test {
  Status status;
  std::unique_ptr<ZipPackage> package = ZipPackage::create({}, status);
  ZipPart* part = package->getRoot()->createPart(L"Part", 0, 16);

  // Reads from the start and leaves the position at the end, even though the stream is const. An
  // empty stream isn't read at all.
  std::string bytes(const IBinaryReadStream& stream) {
    std::string all(stream.size(), '\0');
    stream.seek(0);
    if (!all.empty()) stream.read(all.data(), all.size());
    return all;
  }
};

// Writes the values one by one and then as a block, but reads the block first. So each half is
// read in the other way than it was written. Two doubles, for example, take 2 * 2 * 8 = 32 bytes.
// The part may already hold other types, hence the start.
template <class T>
void writeAndReadBack(ZipPart& part, const std::vector<T>& values) {
  part.seekToEnd();
  const auto start = part.position();
  for (const T& value : values) EXPECT_TRUE(part.write(value));
  EXPECT_TRUE(part.write(values.data(), values.size()));
  EXPECT_EQ(part.size(), start + 2 * values.size() * sizeof(T));
  part.seek(start);
  std::vector<T> block(values.size());
  EXPECT_TRUE(part.read(block.data(), block.size()));
  EXPECT_EQ(block, values);
  for (const T& expected : values) {
    T value{};
    EXPECT_TRUE(part.read(value));
    EXPECT_EQ(value, expected);
  }
  EXPECT_TRUE(part.eof());
}
}

TEST_F(StreamsTest, EveryTypeComesBack) {
// lowest() is used because min() of a floating-point type is its smallest positive value.
#define X(T) writeAndReadBack(*part, std::vector{std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max()});
  X(double)
  X(float)
  X(uint64)
  X(unsigned)
  X(unsigned short)
  X(unsigned char)
  X(int64)
  X(int)
  X(short)
  X(char)
#undef X
  const std::size_t size = 1ul << 40;  // `long` on this platform, and no type of the streams
  part->write(size);
  // The value takes 8 bytes. Its lower 32 bits are all 0, so a detour through a 32-bit type would
  // show.
  part->seek(part->size() - 8);
  std::size_t sizeRead = 0;
  EXPECT_TRUE(part->read(sizeRead) && sizeRead == size);
}

TEST_F(StreamsTest, BytesAreFixed) {
  part->write(0x01020304);
  part->write(short(-2));
  part->write(true);
  write(part, std::string("a\0b", 3));
  write(part, std::wstring(L"gr\u00fcn"));
  EXPECT_EQ(bytes(*part), std::string("\4\3\2\1\xfe\xff\1\3\0\0\0a\0b\5\0\0\0gr\xc3\xbcn", 23));
  part->seek(6);
  part->write('\7');  // any byte but 0 is true
  part->seek(6);
  bool flag = false;
  EXPECT_TRUE(part->read(flag));
  EXPECT_TRUE(flag == true);
}

TEST_F(StreamsTest, TextsComeBack) {
  const std::vector<std::wstring> texts = {L"",
                                           L"6f9619ff-8b86-d011-b42d-00cf4fc964ff",
                                           std::wstring(L"a\0b", 3),
                                           L"\u00e9\u4e2d\U0001f600",
                                           std::wstring(252, L'x'),
                                           std::wstring(253, L'\u00e9')};
  for (const auto& text : texts) EXPECT_TRUE(write(part, text));
  part->seek(0);
  for (const auto& expected : texts) {
    std::wstring text = L"old";
    EXPECT_TRUE(read(part, text));
    EXPECT_EQ(text, expected);
  }
  std::wstring text = L"old";
  // At the end of the part a read returns false instead of throwing, and it empties the text.
  EXPECT_FALSE(read(part, text));
  EXPECT_EQ(text, L"");
}

// A part and a sub-stream of the same bytes must behave alike.
TEST_F(StreamsTest, ReadsThatFindTooLittle) {
  part->write(5u);  // announces a text of 5 bytes, of which 2 are there
  part->write("ab", 2);
  IBinaryReadStream* sub = part->subStream(0, 6);
  for (const IBinaryReadStream* stream :
       {static_cast<const IBinaryReadStream*>(part), static_cast<const IBinaryReadStream*>(sub)}) {
    int64 wide = 1;
    std::string text;
    stream->seek(0);
    EXPECT_THROW(stream->read(wide), Exception);
    EXPECT_THROW(read(stream, text), Exception);
    // seek() stops at the end, here 6. The first read there returns false and sets the value to 0,
    // the next one throws. A new seek() allows one such read again, as the second round shows. A
    // read that finds some bytes but too few throws at once.
    for (int round = 0; round < 2; ++round) {
      EXPECT_EQ(stream->seek(1000), 6u);
      EXPECT_FALSE(stream->read(wide));
      EXPECT_EQ(wide, 0);
      EXPECT_THROW(stream->read(wide), Exception);
    }
    // The first range would end at 7 of 6 bytes, the second starts behind the end although it is
    // empty. In the third, 2 plus the length wraps around to 1, so a check that simply adds them
    // would let it pass.
    EXPECT_THROW(stream->subStream(2, 5), Exception);
    EXPECT_THROW(stream->subStream(7, 0), Exception);
    EXPECT_THROW(stream->subStream(2, std::numeric_limits<uint64>::max()), Exception);
  }
  sub->release();
}

TEST_F(StreamsTest, WritesInPlaceAndAtTheEnd) {
  part->write("0123456789", 10);
  EXPECT_EQ(part->seek(4), 4u);
  part->write("abc", 3);
  EXPECT_EQ(part->position(), 7u);
  part->seekToEnd();
  part->write('x');
  EXPECT_EQ(bytes(*part), "0123abc789x");
  // Here the source grows while it is read. Its 11 bytes must be appended just once, which makes
  // 22.
  EXPECT_TRUE(part->mergeFrom(part));
  EXPECT_EQ(bytes(*part), "0123abc789x0123abc789x");
}

TEST_F(StreamsTest, GrowingPartsKeepTheirBytes) {
  constexpr int count = 3'000'000;
  for (int i = 0; i < count; ++i) part->write(i);
  std::vector<int> values(count);
  part->seek(0);
  EXPECT_TRUE(part->read(values.data(), count));
  int wrong = 0;
  for (int i = 0; i < count; ++i) wrong += values[i] != i;
  EXPECT_EQ(wrong, 0);
}

TEST_F(StreamsTest, SubStreamsKeepTheirBytes) {
  part->write("0123456789", 10);
  IBinaryReadStream* middle = part->subStream(2, 6);
  // The offset counts within the middle stream, so 1 is the byte '3'. Both streams must outlast
  // the rewriting of the part and the end of the package, and each is released on its own.
  IBinaryReadStream* inner = middle->subStream(1, 2);
  part->seek(0);
  part->write("rewritten and longer", 20);
  package.reset();
  EXPECT_EQ(bytes(*middle), "234567");
  EXPECT_EQ(bytes(*inner), "34");
  middle->release();
  inner->release();
}
}
