// The paths and identifiers of links, and the copies that references are opened from.
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Streams/Files.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

#include <fstream>
#include <stdexcept>
#include <sys/stat.h>

namespace Qv {
namespace {
TEST(LinkUtility, OriginalsOfCopies) {
  // One folder below _XRef_ and an ending of _LV with digits are dropped, so _XRef_/1/Part_LV3
  // becomes Part. The case of _XRef_ does not matter, but it must be the whole folder name. The
  // endings _LVDT and _LV stay, as does _LV3 outside _XRef_, and a file two folders below is no
  // copy.
  const std::pair<std::wstring, std::wstring> cases[] = {{L"/w/_XRef_/Part.ovx", L"/w/Part.ovx"},
                                                         {L"/w/_XRef_/1/Part_LV3.ovx", L"/w/Part.ovx"},
                                                         {L"/w/_xref_/Context/Part.ovx", L"/w/Part.ovx"},
                                                         {L"/w/Hall_XRef_/1/a.ovx", L"/w/Hall_XRef_/1/a.ovx"},
                                                         {L"/w/_XRef_/Valve_LVDT.ovx", L"/w/Valve_LVDT.ovx"},
                                                         {L"/w/_XRef_/Valve_LV.ovx", L"/w/Valve_LV.ovx"},
                                                         {L"/w/_XRef_/a\\b.ovx", L"/w/a\\b.ovx"},
                                                         {L"/w/_XRef_/A/B/Part.ovx", L"/w/_XRef_/A/B/Part.ovx"},
                                                         {L"/w/Part_LV3.ovx", L"/w/Part_LV3.ovx"}};
  for (const auto& [copy, original] : cases) EXPECT_EQ(LinkUtility::originalFilePath(copy), original);
}

TEST(LinkUtility, CloudIdentifiers) {
  const std::string version = LinkUtility::lineageURItoVersionURI("urn:a:dm.lineage:XYZ", 3);
  EXPECT_EQ(version, "urn:a:fs.file:vf.XYZ?version=3");
  EXPECT_EQ(LinkUtility::versionURItoLineageURI(version), "urn:a:dm.lineage:XYZ");
  // Text that does not end in a plain version number comes back unchanged.
  EXPECT_EQ(LinkUtility::versionURItoLineageURI(version + "?"), version + "?");
  try {
    // The number is 2 to the power of 32, one more than 32 bits can hold. The call throws before
    // the failure is recorded, so the line fails only if a number comes back.
    ADD_FAILURE() << LinkUtility::versionNumFromVersionURI("a?version=4294967296");
  } catch (const std::out_of_range& error) {
    EXPECT_STREQ(error.what(), "stoul argument out of range");
  }
  // The start ends at the first equals sign and the number follows the last, so a=b=-4 gives a and
  // -4. An empty start is allowed, but a missing sign or number is not. The cast brings back the
  // minus that the unsigned number has wrapped.
  const std::pair<std::string, std::string> cases[] = {{"a=b=-4", "a -4"}, {"=3", " 3"}, {"a=b", ""}, {"7", ""}};
  for (const auto& [text, expected] : cases) {
    std::string start;
    std::uint32_t number = 0;
    const bool found = LinkUtility::getVersionStrAndNumber(text, start, number);
    EXPECT_EQ(found ? start + " " + std::to_string(static_cast<int>(number)) : start, expected);
  }
}

class XRefCopyTest : public LinkedDocumentsTest {
protected:
  void write(const std::string& name, const std::string& text) const {
    std::filesystem::create_directories(file(name).parent_path());
    std::ofstream(file(name)) << text;
  }
  // Reads only up to the first white space, so the texts that are compared have to be single
  // words.
  static std::string textOf(const std::filesystem::path& file) {
    std::string text;
    std::ifstream(file) >> text;
    return text;
  }
  // Makes or renews the copy, and checks on the way that the path announced for it is the one
  // really used.
  std::filesystem::path copyOf(const std::string& name) const {
    std::wstring copy;
    EXPECT_TRUE(LinkUtility::redirectFileForReference(path(name), copy, L""));
    EXPECT_EQ(copy, LinkUtility::expectedFileForReference(path(name)));
    return copy;
  }
  // A file that is replaced gets another inode, so an equal number shows that the copy was left in
  // place.
  static ino_t inodeOf(const std::filesystem::path& file) {
    struct stat info {};
    ::stat(file.c_str(), &info);
    return info.st_ino;
  }
};

TEST_F(XRefCopyTest, IsWrittenOnlyWhenTheOriginalHasChanged) {
  write("part", "one");
  const ino_t first = inodeOf(copyOf("part"));
  EXPECT_EQ(inodeOf(copyOf("part")), first);
  const auto time = std::filesystem::last_write_time(file("part"));
  write("part", "two");
  // Both texts have three letters, so the size does not tell them apart. A difference of one
  // microsecond has to be enough.
  std::filesystem::last_write_time(file("part"), time + std::chrono::microseconds(1));
  EXPECT_EQ(textOf(copyOf("part")), "two");
  write("part_LV1", "named like the copy of a cloud file");
  // A copy under the plain name would be read back as that of part, since the ending _LV1 is
  // dropped below _XRef_. The name chosen for it must avoid that.
  EXPECT_EQ(LinkUtility::originalFilePath(copyOf("part_LV1").wstring()), path("part_LV1"));
}

TEST_F(XRefCopyTest, OfACloudFileIsNamedAfterItsLocalVersion) {
  const CloudFolder cloud;
  Document* const part = CloudFolder::create(assetType(), "part");
  save(part);
  const std::wstring original = CloudFolder::file("part"), copies = CloudFolder::folder() + L"/_XRef_/";
  std::wstring copy;
  ASSERT_TRUE(LinkUtility::redirectFileForReference(original, copy, L""));
  EXPECT_EQ(copy, copies + L"part_LV1.ovx");
  EXPECT_EQ(LinkUtility::originalFilePath(copy), original);
  EXPECT_EQ(LinkUtility::getXrefFileByLocalVersion(original, 7, L"", /*cloud*/ true), copies + L"part_LV7.ovx");
  const auto time = std::filesystem::last_write_time(copy);
  // The local version is still 1, so the copy keeps its name and time although the original was
  // written again.
  save(part);  // the application has not counted a new local version
  ASSERT_TRUE(LinkUtility::redirectFileForReference(original, copy, L""));
  EXPECT_TRUE(std::filesystem::last_write_time(copy) == time);

  Status status;
  Document* const top = create("top");
  const Document* const edited = DocumentMgr::get()->openForReferenceXA(original, top, status, nullptr);
  // The context 1 gives the copy a folder of its own. Opening the file again for top must return
  // the document that is already open.
  ASSERT_TRUE(edited && LinkUtility::redirectFileForReference(original, copy, L"1"));
  EXPECT_EQ(copy, copies + L"1/part_LV1.ovx");
  EXPECT_EQ(DocumentMgr::get()->openForReferenceXA(original, top, status, nullptr), edited);
  // The documents have to be closed while the cloud folder still exists.
  DocumentMgr::get()->impl()->closeAll();
}

TEST_F(XRefCopyTest, TakesNoPlaceFromADocumentThatWasSavedThere) {
  for (const char* const name : {"bolt", "mine"}) make(name);
  std::filesystem::create_directory(folder() / "_XRef_");
  // A document with other content now lies exactly where the copy of bolt belongs. It must be
  // moved aside under a new name and not overwritten.
  std::filesystem::rename(file("mine"), file("_XRef_/bolt"));
  EXPECT_TRUE(haveSameBytes(copyOf("bolt").string(), file("bolt").string()));
  EXPECT_EQ(root(open("_XRef_/bolt (other version 1)"))->name(), L"mine");
  DocumentMgr::get()->impl()->closeAll();
}

TEST_F(XRefCopyTest, IsNobodysWorkWhenOnlyItsLinksWereEdited) {
  make("bolt");
  make("frame", {"bolt"});
  const std::wstring copy = copyOf("frame").wstring();
  // This changes the copy on the disk without any work of a user in it. The next copy may
  // therefore replace it, and no other version is kept.
  EXPECT_TRUE(DocumentMgr::get()->updateUriForLinkInfoOndisk(copy, L"bolt", L"urn:1?version=2"));
  EXPECT_FALSE(haveSameBytes(copy, path("frame")));
  EXPECT_TRUE(haveSameBytes(copyOf("frame").wstring(), path("frame")));
  EXPECT_FALSE(std::filesystem::exists(file("_XRef_/frame (other version 1)")));
}

TEST_F(XRefCopyTest, NeverWritesThroughASymbolicLink) {
  write("own/part", "precious");
  write("first/part", "sent");
  write("second/part", "sent");
  std::filesystem::create_directory(folder() / "first/_XRef_");
  // In the first folder the copy itself is a link to the precious file, and in the second the
  // whole _XRef_ folder leads there. Writing through either one would change own/part.
  std::filesystem::create_symlink(file("own/part"), file("first/_XRef_/part"));
  std::filesystem::create_directory_symlink(folder() / "own", folder() / "second/_XRef_");
  EXPECT_EQ(textOf(copyOf("first/part")), "sent");
  EXPECT_EQ(textOf(copyOf("second/part")), "sent");
  EXPECT_EQ(textOf(file("own/part")), "precious");

  ::mkfifo(file("pipe").c_str(), 0600);
  std::wstring copy;
  // Reading a named pipe waits until someone writes to it, so the function has to refuse it
  // instead of opening it.
  EXPECT_FALSE(LinkUtility::redirectFileForReference(path("pipe"), copy, L""));
}

TEST_F(XRefCopyTest, ReadOnlyOriginalsOfOneNameGetTheirOwn) {
  for (const std::string name : {"a", "b"}) {
    write(name + "/standard", name);
    OS::platformMakeReadOnly(path(name + "/standard"));
  }
  // Copies of read-only files go to the temporary directory, where both would be called standard.
  // Each must keep its own content, and the copy must not inherit the write protection.
  const std::filesystem::path a = copyOf("a/standard"), b = copyOf("b/standard");
  EXPECT_TRUE(PathInfo::subDirectoryOf(PathInfo::temporaryDirectory(), a.string()));
  EXPECT_EQ(textOf(a) + textOf(b), "ab");
  EXPECT_FALSE(OS::platformIsReadOnly(b.wstring()));
}

TEST_F(XRefCopyTest, WhoseContentIsDamagedIsMadeAgainForTheNextOpen) {
  make("bolt");
  make("top", {"bolt"});
  const std::filesystem::path copy = copyOf("bolt");
  // Overwrites six bytes right behind the first place where the name follows the folder name,
  // which is where an entry's own bytes begin in the package. The size stays the same.
  const auto damage = [&](const std::string& folder, const std::string& name) {
    std::fstream stream(copy, std::ios::in | std::ios::out | std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(stream), {});
    stream.seekp(static_cast<std::streamoff>(bytes.find(name, bytes.find(folder)) + name.size()));
    // The bytes have to reach the file before its time is set, or the later write would change the
    // time again. With the time of the original, the copy looks up to date.
    stream << "damage" << std::flush;
    std::filesystem::last_write_time(copy, std::filesystem::last_write_time(file("bolt")));
  };
  // Damage here is noticed early enough for the same opening to make the copy again.
  damage("", "Properties.dat");
  open("top")->close();
  EXPECT_TRUE(haveSameBytes(copy.wstring(), path("bolt")));
  damage("DesignSegmentType", "BulkStream.dat");
  {
    Alerts alerts;
    // Damage in the segment shows only while it is read, so this opening fails and leaves both
    // files open. They have to be closed before the next opening can replace the copy.
    EXPECT_THROW(open("top"), std::runtime_error);
    ASSERT_EQ(openFiles(), "_XRef_/bolt top");
    DocumentMgr::get()->impl()->closeAll();
  }
  EXPECT_EQ(tree(open("top")), "top(bolt)");
}

TEST_F(XRefCopyTest, StaysWhileItIsOpenAndIsMadeAgainWhenDamaged) {
  make("bolt");
  make("top", {"bolt"});
  Document* const top = open("top");
  const ino_t opened = inodeOf(file("_XRef_/bolt"));
  rename("bolt", L"screw");
  // The original has changed, but the open document still relies on the old copy, so that file
  // must stay.
  EXPECT_EQ(inodeOf(copyOf("bolt")), opened);
  top->close();

  const std::filesystem::path copy = copyOf("bolt");
  // The zeros have the size of the original and the next line gives them its time, so only the
  // content can show the damage. The name screw in the tree shows that the new copy comes from the
  // changed original.
  std::ofstream(copy) << std::string(std::filesystem::file_size(file("bolt")), '\0');
  std::filesystem::last_write_time(copy, std::filesystem::last_write_time(file("bolt")));
  Alerts alerts;
  EXPECT_EQ(tree(open("top")), "top(screw)");
}
}
}
