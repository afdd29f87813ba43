/*
 * Builds packages of folders and parts, saves them as zip files and checks that the tree in memory
 * and the tree in the file agree. The tests share one status, one package and its root; save()
 * writes the package, and reopen() reads it back into the same fields. Expected trees are written
 * as text, with folders in braces and parts as name=content. Other tests work on the packed bytes
 * directly, or change a tree from several threads while it is saved.
 */
#include "Platform/Streams/Json.h"
#include "Platform/Streams/Xml.h"
#include "Platform/Streams/Zip/Deflate.h"
#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/ZipContentWriter.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/Platform/Streams/PackageFixture.h"

#include <algorithm>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace Qv {
struct ZipPackageTest : PackageFixture {
  // The order of these three fields matters, since they are initialized from top to bottom:
  // create() takes status, and root comes from package.
  Status status;
  std::unique_ptr<ZipPackage> package = ZipPackage::create(path(), status);
  ZipFolder* root = package->getRoot();

  bool save() {
    const bool saved = package->save(status);
    EXPECT_TRUE(saved) << ToHString(status.toString());
    return saved;
  }
  // The file is opened while the former package still exists, because the assignment releases that
  // one afterwards. Pointers to folders and parts must then be fetched again from the new root.
  void reopen() {
    package = ZipPackage::open(path(), status);
    ASSERT_TRUE(package) << ToHString(status.toString());
    root = package->getRoot();
  }
};

TEST_F(ZipPackageTest, TreeComesBack) {
  // These names clash with path syntax or look as if they were escaped already. Each one names
  // both a folder and the part in it.
  for (const wchar_t* name : {L"1/2 inch", L"A: base", L"..", L".", L"50%2F", L"back\\slash", L"gr\u00fcn\t"}) {
    write(root->createFolder(name), name, "x");
  }
  root->createFolder(L"empty")->createFolder(L"inside");
  write(root, L"empty", "");  // a folder and a part may have the same name
  EXPECT_EQ(package->getOnDiskFileCount(), 0u);
  const std::string tree = dump(root);
  save();
  // Seven parts from the loop and the part "empty" make 8. Folders don't count, not even the empty
  // one.
  EXPECT_EQ(package->getOnDiskFileCount(), 8u);
  EXPECT_EQ(dump(root), tree);
  EXPECT_EQ(dumpFile(), tree);
  EXPECT_TRUE(ZipPackage::IsZipPackage(path()));
}

TEST_F(ZipPackageTest, OtherToolsAndUsersGetWhatTheyExpect) {
  for (int i = 0; i < 40; ++i) write(root, std::to_wstring(i), std::string(i % 3 == 0 ? 200000 : 10, 'x'));
  save();
  const std::string file = ToHString(path());
  // Changing the owner needs privileges. Where it fails, the check below expects that the group
  // isn't 4321, so the test holds for ordinary users too.
  const bool isShared = ::chown(file.c_str(), 1234, 4321) == 0;
  // An access list of version 2. The owner and user 1234 may read and write, the group and others may do nothing.
  const std::uint16_t list[] = {2, 0,      1,      6,  0xffff, 0xffff, 2,      6,  1234, 0,      4,
                                0, 0xffff, 0xffff, 16, 6,      0xffff, 0xffff, 32, 0,    0xffff, 0xffff};
  const char* const accessList = "system.posix_acl_access";
  // A file system may refuse access lists. Then kept stays zero and differs from list, which is
  // what both comparisons with isListed expect.
  const bool isListed = ::setxattr(file.c_str(), accessList, list, sizeof list, 0) == 0;
  // This save has to carry the group and the access list over to the new state of the file.
  save();
  const Zip::Reader reader(file);
  EXPECT_TRUE(std::ranges::is_sorted(reader.entries(), {}, &Zip::Entry::offset));
  struct stat info;
  ASSERT_EQ(::stat(file.c_str(), &info), 0);
  EXPECT_EQ(info.st_gid == 4321, isShared);
  std::uint16_t kept[std::size(list)] = {};
  EXPECT_EQ(::getxattr(file.c_str(), accessList, kept, sizeof kept) == sizeof kept, isListed);
  EXPECT_EQ(std::ranges::equal(kept, list), isListed);
  EXPECT_EQ(Zip::cleanName("./a/b"), "a/b");
}

// The format's default is code page 437. Many tools write UTF-8 without saying so.
TEST_F(ZipPackageTest, NamesThatArentMarkedAsUtf8AreUnderstood) {
  using namespace Zip;
  // The placeholder has 8 bytes, as have both names that replace it: "Gehäuse" takes 8 in UTF-8,
  // and the other one is filled up with a plus. So the name lengths stored in the file stay right.
  write(root, L"Geh__use", "x");
  save();
  std::string bytes = load(file("a.zip"));
  const auto replace = [&](const std::string& name) {
    std::string packed = bytes;
    for (std::size_t at = 0; (at = packed.find("Geh__use", at)) != packed.npos; ++at) packed.replace(at, 8, name);
    // The mark for UTF-8 is bit 11 of the flags, thus in their second byte. The flags are stored
    // once before the part and once in the directory, at different distances from the start of the
    // record.
    for (const auto& [mark, flags] : {std::pair(partMark, 6), {entryMark, 8}})
      packed[packed.find(std::string(reinterpret_cast<const char*>(&mark), 4)) + flags + 1] = '\0';
    store(file("b.zip"), packed);
    return dumpFile("b.zip");
  };
  // Byte 0x84 is ä in code page 437 and isn't valid UTF-8 here.
  EXPECT_EQ(replace("Geh\x84use+"), "Gehäuse+=x ");
  EXPECT_EQ(replace("Gehäuse"), "Gehäuse=x ");
}

TEST_F(ZipPackageTest, LargePartsComeBackWhole) {
  std::string records(5 << 20, '\0'), image(3 << 20, '\0');
  std::uint32_t random = 1;
  for (std::size_t i = 0; i < image.size(); ++i)
    image[i] = static_cast<char>((random = random * 1664525 + 1013904223) >> 24);
  // Bytes repeat in runs of seven, but each thousandth comes from the random image, so that the
  // data packs well without being trivial. The index i / 2 stays below 2.5 MiB, within the image's
  // 3 MiB.
  for (std::size_t i = 0; i < records.size(); ++i) records[i] = static_cast<char>(i % 1000 ? i / 7 : image[i / 2]);
  write(root, L"records", records);
  write(root, L"image", image);
  save();
  reopen();
  // The random image can't shrink, so it counts in full; the records must shrink to about a
  // quarter. The limit is 1310720 + 3145728 + 1000 = 4457448 bytes.
  EXPECT_LT(std::filesystem::file_size(file("a.zip")), records.size() / 4 + image.size() + 1000);
  // Comparing inside EXPECT_TRUE keeps a failure from printing megabytes.
  EXPECT_TRUE(read(root->getPart(L"records")) == records);
  EXPECT_TRUE(read(root->getPart(L"image")) == image);
}

TEST_F(ZipPackageTest, WhatLiesOnTheStackHasNoPartInThePackedSize) {
  std::string text;
  for (int i = 0; i < 10000; ++i) text += std::to_string(i);
  const Zip::Bytes packed = std::make_unique<std::uint8_t[]>(Zip::roomForPiece);
  const auto packedSize = [&](std::uint16_t onTheStack) {
    [onTheStack] {
      // Fills 256 KiB of stack that the call of packPiece can then reuse. Being volatile, the
      // writes aren't optimized away. A table that is read before it is set would show up as a
      // different size.
      volatile std::uint16_t places[1 << 17];
      for (auto& place : places) place = onTheStack;
    }();
    return Zip::packPiece(reinterpret_cast<const std::uint8_t*>(text.data()), text.size(), /*last*/ true, packed.get());
  };
  EXPECT_EQ(packedSize(1), packedSize(0));
}

// Makes every kind of change between two saves. Most parts are still packed in the old file.
TEST_F(ZipPackageTest, EditsOfAnOpenedPackage) {
  for (const wchar_t* folder : {L"A", L"B", L"C"}) {
    for (const wchar_t* part : {L"1", L"2", L"3"}) write(root->createFolder(folder), part, "old");
  }
  save();
  reopen();
  ZipFolder* a = root->getFolder(L"A");
  ZipPart* first = a->getPart(L"1");
  write(a, L"1", "new");
  // Writing to an existing name keeps the ZipPart, so pointers to it stay valid.
  EXPECT_EQ(a->getPart(L"1"), first);
  EXPECT_TRUE(a->deletePart(L"2"));
  // The name "1" is taken, so the renaming fails and changes nothing. The name "2" is free since
  // the deletion above.
  EXPECT_FALSE(a->getPart(L"3")->setName(L"1"));
  EXPECT_TRUE(a->getPart(L"3")->setName(L"2"));
  // After the deletion, index 1 is the former part "3". Writing three bytes from position 1 turns
  // "old" into "oLD+", which also makes it longer.
  a->part(1)->seek(1);
  a->part(1)->write("LD+", 3);
  EXPECT_TRUE(root->getFolder(L"C")->setName(L"D"));
  EXPECT_TRUE(root->deleteFolder(L"B"));
  const std::string tree = "A{1=new 2=oLD+ } D{1=old 2=old 3=old } ";
  EXPECT_EQ(dump(root), tree);
  save();
  EXPECT_EQ(dumpFile(), tree);
  write(a, L"1", "newer");  // the same tree can be changed after a save
  save();
  EXPECT_EQ(dumpFile(), "A{1=newer 2=oLD+ } D{1=old 2=old 3=old } ");
}

TEST_F(ZipPackageTest, PartsOutliveTheirFileAndPackage) {
  write(root->createFolder(L"Asset"), L"1", "packed");
  save();
  reopen();
  write(root->getFolder(L"Asset"), L"2", "written");
  ZipFolder* asset = root->getFolder(L"Asset");
  // The folder is detached but stays alive, and the test holds it until addFolder() gives it back.
  EXPECT_TRUE(root->removeFolder(asset, /*deleteIt*/ false));
  // Part "1" was packed in the file that this save replaces, yet its content must remain readable.
  save();
  EXPECT_EQ(dumpFile(), "");
  EXPECT_TRUE(root->addFolder(asset));
  EXPECT_FALSE(root->addFolder(asset));

  auto backup = ZipPackage::create(path("backup.zip"), status);
  write(backup->getRoot()->createFolder(L"Asset"), L"0", "replaced by the copy");
  // The copy replaces the whole folder of that name, so part "0" is gone from the backup. Later
  // writes to the source don't reach the copy.
  EXPECT_TRUE(asset->copyTo(backup->getRoot()));
  write(asset, L"2", "later");
  save();
  EXPECT_EQ(dumpFile(), "Asset{1=packed 2=later } ");
  package.reset();
  // Package and file are both gone, and the backup must still be able to save "packed".
  std::filesystem::remove(file("a.zip"));
  EXPECT_TRUE(backup->save(status));
  EXPECT_EQ(dumpFile("backup.zip"), "Asset{1=packed 2=written } ");
}

TEST_F(ZipPackageTest, FilesAsParts) {
  store(file("image"), "bytes");
  ZipPart* part = root->createPartFromFile(path("image"), L"image");
  ASSERT_TRUE(part);
  EXPECT_EQ(root->createPartFromFile(path("missing"), L"image"), nullptr);
  // A folder can't become a part. Both failed calls leave the existing part "image" as it was.
  EXPECT_EQ(root->createPartFromFile(ToIString(m_folder.string()), L"image"), nullptr);
  save();
  // The target is longer than the part, so leftovers would show if extraction didn't cut it.
  store(file("copy"), "something longer");
  EXPECT_TRUE(root->extractPartToFile(path("copy"), L"image"));
  EXPECT_EQ(load(file("copy")), "bytes");
  EXPECT_FALSE(root->extractPartToFile(path("copy"), L"missing"));
  EXPECT_FALSE(root->extractPartToFile(path("no folder/copy"), L"image"));
}

TEST_F(ZipPackageTest, DocumentsAsParts) {
  XMLDocument xml;
  xml.setRoot(xml.createNode(L"Manifest", L"gr\u00fcn"));
  ASSERT_TRUE(root->createPartFromXmlDoc(xml, L"xml"));
  ASSERT_TRUE(root->createPartFromJSONNode(L"json", JSONNode("{\"a\":[1,2]}")));
  write(root, L"neither", "<a>{");
  save();
  reopen();
  XMLDocument xmlRead;
  JSONNode jsonRead;
  EXPECT_TRUE(root->extractPartToXmlDoc(xmlRead, L"xml"));
  EXPECT_EQ(xmlRead.root().text(), L"gr\u00fcn");
  EXPECT_TRUE(root->extractPartToJSONNode(L"json", jsonRead));
  EXPECT_EQ(jsonRead.stringify(false), "{\"a\":[1,2]}");
  for (const wchar_t* name : {L"neither", L"missing"}) {
    EXPECT_FALSE(root->extractPartToXmlDoc(xmlRead, name));
    EXPECT_FALSE(root->extractPartToJSONNode(name, jsonRead));
  }
}

TEST_F(ZipPackageTest, UnzipWritesNewFilesBelowItsFolder) {
  write(root->createFolder(L"a")->createFolder(L"b"), L"part", "text");
  root->createFolder(L"empty");
  save();
  EXPECT_TRUE(ZipPackage::unzip(path(), path("out")).isOk());
  EXPECT_EQ(load(file("out/a/b/part")), "text");
  EXPECT_TRUE(std::filesystem::is_directory(file("out/empty")));
  EXPECT_TRUE(ZipPackage::unzip(path(), path("out")).isError());  // nothing is overwritten

  std::filesystem::create_directories(file("trap"));
  std::filesystem::create_directories(file("elsewhere"));
  // Unpacking a/b/part here would lead through the link and out of the target folder. It must fail
  // and leave nothing behind the link.
  std::filesystem::create_directory_symlink(file("elsewhere"), file("trap/a"));
  EXPECT_TRUE(ZipPackage::unzip(path(), path("trap")).isError());
  EXPECT_TRUE(std::filesystem::is_empty(file("elsewhere")));
}

TEST_F(ZipPackageTest, ContentThatIsPackedWhileItIsWritten) {
  constexpr std::size_t block = 4 << 20;
  std::string text(2 * block + 1, '\0');
  // The values change slowly at first and ever faster later: the first 363 bytes are zero, since
  // 362 * 362 is still below 1 << 17.
  for (std::size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(i * i >> 17);
  for (const std::size_t size : {std::size_t{0}, block, block + 1, 2 * block, 2 * block + 1}) {
    ZipContentWriter writer;
    // Pieces of 1, 5, 25 and so on bytes start at 0, 1, 6, 31, so they straddle the block borders.
    // The last piece is cut to fit, and size 0 writes nothing.
    for (std::size_t at = 0, count = 1; at < size; at += count, count *= 5) {
      ASSERT_TRUE(writer.write(text.data() + at, static_cast<unsigned int>(std::min(count, size - at))));
    }
    EXPECT_EQ(writer.position(), size);
    EXPECT_TRUE(read(root->createPart(L"part", writer.finish())) == text.substr(0, size)) << size;
    save();
    reopen();
    EXPECT_TRUE(read(root->getPart(L"part")) == text.substr(0, size)) << size;
  }
}

// The workers of a load and of a save share folders, in which each has parts of its own. Meanwhile backups are copied
// and saved.
TEST_F(ZipPackageTest, ManyThreads) {
  constexpr int workers = 4, rounds = 40;
  for (int i = 0; i < workers; ++i) write(root->createFolder(L"Old"), std::to_wstring(i), std::string(2000, 'a' + i));
  save();
  reopen();
  std::vector<std::thread> threads;
  for (int worker = 0; worker < workers; ++worker) {
    threads.emplace_back([this, worker] {
      const std::wstring name = std::to_wstring(worker);
      for (int round = 0; round < rounds; ++round) {
        ZipPart* part = root->createFolder(L"Shared")->createPart(name, 0, 64);
        for (int i = 0; i < 2000; ++i) part->write(i);
        EXPECT_EQ(read(root->getFolder(L"Old")->getPart(name)), std::string(2000, 'a' + worker));
        // Renaming and deleting leaves the shared folder without this worker's part, so the next
        // round starts afresh.
        EXPECT_TRUE(root->getFolder(L"Shared")->getPart(name)->setName(name + L"'"));
        EXPECT_TRUE(root->getFolder(L"Shared")->deletePart(name + L"'"));
      }
    });
  }
  threads.emplace_back([this] {
    for (int round = 0; round < rounds; ++round) {
      // The fixture's status is in use by save() on the main thread, so this thread needs its own.
      Status own;
      const auto backup = ZipPackage::create(path("backup.zip"), own);
      for (unsigned int i = 0; i < root->folders(); ++i) EXPECT_TRUE(root->folder(i)->copyTo(backup->getRoot()));
      // Saves in rounds 0, 4, 8 and so on, ten times in all; the other rounds just copy.
      EXPECT_TRUE(round % 4 || backup->save(own));
    }
  });
  for (int round = 0; round < rounds / 4; ++round) save();
  for (std::thread& thread : threads) thread.join();
  // The tree no longer changes once the threads are joined, so file and memory can be compared.
  save();
  EXPECT_EQ(dumpFile(), dump(root));
}
}
