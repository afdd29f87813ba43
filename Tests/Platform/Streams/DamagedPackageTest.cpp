// Package files whose numbers are wrong. Such a file is refused as a whole, or only in the damaged parts.
#include "Platform/Streams/Zip/Format.h"
#include "Tests/Platform/Streams/PackageFixture.h"

#include <cstring>
#include <random>
#include <set>

namespace Qv {
namespace {
// A package file as bytes, with the places where its numbers stand.
struct Bytes : std::string {
  // The bytes are copied, so a row can change or cut them and leave the good file as it was.
  explicit Bytes(const std::string& bytes) : std::string(bytes) {}
  // Copies with memcpy because the places need not be aligned for T. Nothing checks the range, so
  // at must leave room for a whole T.
  template <class T>
  T get(std::size_t at) const {
    T value;
    std::memcpy(&value, data() + at, sizeof value);
    return value;
  }
  template <class T>
  void set(std::size_t at, T value) {
    std::memcpy(data() + at, &value, sizeof value);
  }
  // Counts back over the 22 bytes of an end record without a comment. It holds only while that
  // record is the last thing in the file, so a change that cuts or appends must not use these
  // places afterwards.
  std::size_t end() const { return size() - 22; }
  // Starts where the end record says the directory begins and steps over index entries: 46 fixed
  // bytes, then the name and the extra field, whose lengths stand at 28 and 30. Comments of
  // entries are not counted, so the file must have none.
  std::size_t entry(int index) const {
    std::size_t at = get<unsigned>(end() + 16);
    while (index-- > 0) at += 46 + get<unsigned short>(at + 28) + get<unsigned short>(at + 30);
    return at;
  }
  std::size_t part(int index) const { return get<unsigned>(entry(index) + 42); }
  // Overwrites as many bytes as the new name has and leaves the length field alone. A new name
  // must therefore be as long as the old one, here the four characters of "ab/1". The name in the
  // part's own head stays unchanged.
  void rename(int index, const char* name) { replace(entry(index) + 46, std::strlen(name), name); }
};
// eCount is counted from end(), the others from entry(), so the two tens are different places.
constexpr std::size_t eCount = 10, eMethod = 10, eChecksum = 16, ePacked = 20, eSize = 24, eOffset = 42;
}

struct DamagedPackageTest : PackageFixture {
  const std::string big = std::string(200, 'x');
  // The text that dump() gives for the undamaged package, with a space behind each part and behind
  // the closing brace.
  const std::string whole = "ab{1=" + big + " 2=text } ";

  std::string original() {
    Status status;
    const auto package = ZipPackage::create(path("good.zip"), status);
    // The same folder is asked for twice, and the expected text has a single "ab" that holds both
    // parts.
    write(package->getRoot()->createFolder(L"ab"), L"1", big);
    write(package->getRoot()->createFolder(L"ab"), L"2", "text");
    EXPECT_TRUE(package->save(status));
    return load(file("good.zip"));
  }
};

TEST_F(DamagedPackageTest, EachKindOfDamage) {
  struct Row {
    const char* damage;
    void (*make)(Bytes&);
    std::string expected;
  };
  // The word must be the one that dumpFile() gives for a package that doesn't open. A "!" marks a
  // part that can't be read while its neighbour still can.
  const std::string refused = "refused", firstDamaged = "ab{1=! 2=text } ", secondDamaged = "ab{1=" + big + " 2=! } ";
  // Wrong names, counts and places refuse the file at opening, while a size of 199 or 201 for 200
  // bytes costs just that part. In "damaged bytes", 30 bytes of head and 4 of the name "ab/2" lead
  // to the first byte of the content.
  const Row rows[] = {
      {"none", [](Bytes&) {}, whole},
      {"junk behind the end", [](Bytes& b) { b += "junk"; }, whole},
      {"a leading slash", [](Bytes& b) { b.rename(0, "/b/1"); }, "b{1=" + big + " } ab{2=text } "},
      {"a backslash", [](Bytes& b) { b.rename(0, "ab\\1"); }, whole},
      {"a name that climbs out", [](Bytes& b) { b.rename(0, "../1"); }, refused},
      {"a drive", [](Bytes& b) { b.rename(0, "C:/1"); }, refused},
      {"a name twice", [](Bytes& b) { b.rename(0, "ab/2"); }, refused},
      {"cut", [](Bytes& b) { b.resize(b.size() / 2); }, refused},
      {"cut at the start", [](Bytes& b) { b.erase(0, 1); }, refused},
      {"one part too few", [](Bytes& b) { b.set<short>(b.end() + eCount, 1); }, refused},
      {"one part too many", [](Bytes& b) { b.set<short>(b.end() + eCount, 3); }, refused},
      {"a directory that starts elsewhere", [](Bytes& b) { b.set(b.end() + 16, 1); }, refused},
      {"an unknown packing method", [](Bytes& b) { b.set<short>(b.entry(0) + eMethod, 12); }, refused},
      {"a claim of 4 GB", [](Bytes& b) { b.set(b.entry(0) + eSize, 0xfffffff0u); }, refused},
      {"packed bytes behind the end", [](Bytes& b) { b.set(b.entry(0) + ePacked, 100000); }, refused},
      {"two parts on the same bytes", [](Bytes& b) { b.set<unsigned>(b.entry(0) + eOffset, b.part(1)); }, refused},
      {"a size too small", [](Bytes& b) { b.set(b.entry(0) + eSize, 199); }, firstDamaged},
      {"a size too large", [](Bytes& b) { b.set(b.entry(0) + eSize, 201); }, firstDamaged},
      {"a wrong checksum", [](Bytes& b) { b.set(b.entry(0) + eChecksum, 1); }, firstDamaged},
      {"a damaged head", [](Bytes& b) { b[b.part(0)] = 'x'; }, firstDamaged},
      {"damaged bytes", [](Bytes& b) { b[b.part(1) + 30 + 4] = 'x'; }, secondDamaged},
      {"encryption", [](Bytes& b) { b[b.entry(1) + 8] |= 1; }, secondDamaged},
  };
  const std::string good = original();
  for (const Row& row : rows) {
    Bytes bytes(good);
    row.make(bytes);
    store(file("a.zip"), bytes);
    EXPECT_EQ(dumpFile(), row.expected) << row.damage;
    // This quick question must agree with opening: a package with one damaged part is still a
    // package.
    EXPECT_EQ(ZipPackage::IsZipPackage(path()), row.expected != refused) << row.damage;
    // Unpacking has to report an error even if a single part is damaged, so a "!" counts like a
    // refusal here.
    const bool sound = row.expected != refused && row.expected.find('!') == std::string::npos;
    EXPECT_EQ(ZipPackage::unzip(path(), path("out")).isOk(), sound) << row.damage;
    // Otherwise the next row would unpack into what this one left.
    std::filesystem::remove_all(file("out"));
  }
}

// The file is 2 GB of zeros, and promises two terabytes. Deflate could really pack that well.
TEST_F(DamagedPackageTest, PartOfTerabytes) {
  using namespace Zip;
  // The ratio is 2'000'000'000'000 / 2'147'483'648, about 931, and deflate reaches about 1032. The
  // claim can't be refused by its ratio alone.
  const std::uint64_t packed = 1ull << 31, size = 2'000'000'000'000;
  std::vector<std::uint8_t> head, end;
  put(head, partMark, std::uint16_t{45}, utf8Flag, deflatedMethod, 0u, 0u, max32, max32, std::uint16_t{1},
      std::uint16_t{0}, 'x');
  // The 32-bit sizes hold their largest value, which sends the reader to the wide field. That
  // field takes 20 bytes: 2 for its mark, 2 for its length 16, and 8 for each size, the unpacked
  // one first.
  put(end, entryMark, std::uint16_t{45}, std::uint16_t{45}, utf8Flag, deflatedMethod, 0u, 0u, max32, max32,
      std::uint16_t{1}, std::uint16_t{20}, std::uint16_t{0}, 0u, 0u, 0u, 'x', wideSizesField, std::uint16_t{16}, size,
      packed);
  // The length has to be taken before the end record is appended to the same vector, as it covers
  // the directory alone. The start is 31 + 2'147'483'648, which still fits in 32 bits.
  const auto length = static_cast<std::uint32_t>(end.size()), start = static_cast<std::uint32_t>(head.size() + packed);
  put(end, endMark, 0u, std::uint16_t{1}, std::uint16_t{1}, length, start, std::uint16_t{0});
  std::ofstream out(file("a.zip"), std::ios::binary);
  out.write(reinterpret_cast<const char*>(head.data()), head.size());
  // Seeking past the packed bytes leaves a gap that reads as zeros, so two gigabytes needn't be
  // written.
  out.seekp(start);
  out.write(reinterpret_cast<const char*>(end.data()), end.size());
  out.close();

  Status status;
  const auto package = ZipPackage::open(path(), status);
  ASSERT_TRUE(package) << ToHString(status.toString());
  const ZipPart* part = package->getRoot()->getPart(L"x");
  EXPECT_EQ(part->size(), size);
  int value;
  // Zeros are no valid deflate data: they announce a stored block whose length 0 isn't matched by
  // its complement.
  EXPECT_THROW(part->read(value), Exception);
  EXPECT_FALSE(package->getRoot()->extractPartToFile(path("x"), L"x"));
  EXPECT_TRUE(ZipPackage::unzip(path(), path("out")).isError());
}

// A file that opens in spite of its damage shows only contents that were written, and can be saved again.
TEST_F(DamagedPackageTest, RandomDamage) {
  Status status;
  auto package = ZipPackage::create(path("good.zip"), status);
  // One byte more than a megabyte, so the content doesn't end at a round size.
  write(package->getRoot(), L"pieces", std::string((1 << 20) + 1, 'x'));
  write(package->getRoot()->createFolder(L"a")->createFolder(L"b"), L"part", std::string(100, 'y') + "end");
  write(package->getRoot(), L"stored", "text");
  package->getRoot()->createFolder(L"empty");
  package->save(status);
  const std::string good = load(file("good.zip"));
  std::set<std::string> contents;
  // Gathers what can be read and passes over parts that throw. The lambda gets itself as self
  // because it can't call itself by name.
  const auto noteContents = [](const ZipFolder* folder, std::set<std::string>& to, const auto& self) -> void {
    for (unsigned int i = 0; i < folder->parts(); ++i) {
      try {
        to.insert(read(folder->part(i)));
      } catch (const Exception&) {}
    }
    for (unsigned int i = 0; i < folder->folders(); ++i) self(folder->folder(i), to, self);
  };
  noteContents(package->getRoot(), contents, noteContents);
  // Makes sure that the comparison below has the three contents to compare with.
  ASSERT_EQ(contents.size(), 3u);

  std::mt19937 random(1);
  int opened = 0;
  for (int round = 0; round < 3000; ++round) {
    std::string bytes = good;
    for (unsigned int count = 1 + random() % 3; count > 0; --count) {
      // Three of four changes fall in the last 420 bytes, near the directory and the end record,
      // where they matter most. The file must have at least 420 bytes, or the subtraction would
      // wrap.
      const std::size_t at = random() % 4 ? bytes.size() - 1 - random() % 420 : random() % bytes.size();
      bytes[at] = static_cast<char>(random() % 3 ? random() : random() % 2 ? 0xff : 0);
    }
    if (random() % 8 == 0) bytes.resize(random() % bytes.size());
    store(file("a.zip"), bytes);
    package = ZipPackage::open(path(), status);
    if (!package) continue;
    ++opened;
    std::set<std::string> found;
    noteContents(package->getRoot(), found, noteContents);
    // A damaged part may vanish, fail or come out empty, but it must not show bytes that nobody
    // wrote.
    for (const std::string& content : found) ASSERT_TRUE(content.empty() || contents.count(content)) << round;
    if (round % 4) continue;
    const std::string tree = dump(package->getRoot());
    package->setFilePath(path("again.zip"));
    // Saving may fail, and then the tree is compared with itself. If it succeeds, the saved file
    // must show the same tree, damaged parts included.
    const std::string saved = package->save(status) ? dumpFile("again.zip") : tree;
    ASSERT_EQ(saved, tree) << round;
  }
  // The two bounds make sure that the damage is neither so heavy nor so light that one outcome is
  // hardly tested.
  EXPECT_GT(opened, 300);
  EXPECT_LT(opened, 2700);
}
}
