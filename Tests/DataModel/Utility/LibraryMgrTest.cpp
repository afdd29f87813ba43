/*
 * Tests which files a template library picks up and removes, and how libraries persist between
 * runs of the program. The fixture points PathInfo at a temporary folder, so the stored library
 * files end up there. Tests of templates write real files and scan them, while tests of
 * persistence build one RestartedLibraryMgr after another, each of which reads what an earlier one
 * stored at its shutdown(). A manager that is only read from is never shut down here.
 */
#include "DataModel/Utility/LibraryMgr.h"
#include "DataModel/Utility/TemplateLibrary.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <set>

namespace Qv {
namespace {
// A manager of its own beside the singleton, which plays the part of a newly started program.
struct RestartedLibraryMgr : LibraryMgr {
  // Gives each library as "name/displayName:" followed by "item=path," for its items and a space,
  // so a whole state can be compared as one string.
  std::string toString() const {
    std::vector<std::wstring> names;
    libraryNames(names);
    std::wstring text;
    for (const std::wstring& name : names) {
      std::vector<std::wstring> items;
      library(name)->itemNames(items);
      text += name + L"/" + library(name)->displayName() + L":";
      for (const std::wstring& item : items)
        text += item + L"=" + library(name)->item(item)->localPath().wstring() + L",";
      text += L" ";
    }
    return ToHString(text);
  }
};

class LibraryMgrTest : public testing::Test {
protected:
  LibraryMgrTest() { PathInfo::root((m_folder.path() / "home").string()); }
  // The singleton outlives the test, so the scanned library is taken out of it and the root is
  // reset.
  ~LibraryMgrTest() override {
    LibraryMgr::get()->removeLibrary(L"Templates");
    PathInfo::root({});
  }

  // Creates the files, each with its own relative path as content, and then makes a library of
  // those with the extension ovx and thumbnails in png.
  TemplateLibrary* scan(const std::set<std::string>& files) {
    for (const std::string& file : files) {
      create_directories((m_templates / file).parent_path());
      std::ofstream(m_templates / file) << file;
    }
    TemplateLibrary* const library = TemplateLibrary::make(L"Templates", L"", m_templates.string(), "", L"", L"");
    library->createLibraryItems(L"ovx", L"png");
    return library;
  }
  std::set<std::string> files() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(m_templates))
      if (entry.is_regular_file()) names.insert(relative(entry.path(), m_templates).string());
    return names;
  }

  const TemporaryFolder m_folder;
  const std::filesystem::path m_templates = m_folder.path() / "templates";
};
}

TEST_F(LibraryMgrTest, AScanFindsTemplatesWithTheirFiles) {
  // Only two items result. Part.OVX differs in case, the _XRef_ folders are skipped, and of the
  // two files named Bracket.ovx the upper one wins.
  TemplateLibrary* const library =
      scan({"Bracket.ovx", "Bracket.png", "bracket_files/notes", "Part.OVX", "sub/Bracket.ovx", "sub/Bracket.png",
            "sub/Nut.ovx", "SUB/Nut.txt", "_XRef_/Bracket.ovx", "_XRef_/1/Nut.ovx"});
  std::vector<std::wstring> names;
  library->itemNames(names);
  EXPECT_EQ(names, (std::vector<std::wstring>{L"Bracket.ovx", L"Nut.ovx"}));
  const LibraryItem* const bracket = library->item(L"Bracket.ovx");
  EXPECT_EQ(bracket->thumbnailPath().string(), (m_templates / "Bracket.png").string());
  const LibraryItem* const alone = library->createLibraryItem(L"alone", bracket->localPath(), "");
  for (const LibraryItem* const item : {bracket, alone}) {
    std::string associated;
    // Goes one index past the end on purpose. That index yields an empty path, which adds the
    // second space at the end of the expected text.
    for (std::size_t i = 0; i <= item->associatedDocs(); ++i)
      associated += item->associatedDocPath(i).filename().string() + " ";
    EXPECT_EQ(associated, "Bracket.png bracket_files notes  ");
  }
  // SUB/Nut.txt lies in a different folder from sub/Nut.ovx, as the case of the names matters.
  EXPECT_EQ(library->item(L"Nut.ovx")->associatedDocs(), 0u);
  EXPECT_TRUE(library->item(L"Nut.ovx")->thumbnailPath().empty());
  EXPECT_THROW(library->createLibraryItems(L"", L"png"), std::out_of_range);
}

TEST_F(LibraryMgrTest, AFolderThatCannotBeReadHasNoLibraries) {
  create_directories(m_folder.path() / "home");
  create_directory_symlink(std::filesystem::path("velkorn"),
                           m_folder.path() / "home/velkorn");  // the link leads to itself
  RestartedLibraryMgr manager;
  EXPECT_EQ(manager.toString(), "");
  manager.shutdown();
}

TEST_F(LibraryMgrTest, RemovingATemplateSparesTheOthers) {
  // Files that must survive. Bracket_v2.txt also begins with "Bracket" but belongs to the longer
  // Bracket_v2.ovx, whereas Bracket_z.txt below has no closer template and goes with Bracket.ovx.
  std::set<std::string> others{"Bracket_v2.ovx", "Bracket_v2.png", "Bracket_v2.txt", "bracket.ovx",
                               "bracket.png",    "bracket.txt",    "Br.ovx"};
  // The library has no items for Bracket.5.OVX and Bracket7.ovx, although the folder A has a Bracket7.ovx, too.
  others.insert({"Bracket.5.OVX", "Bracket.5.png", "A/Bracket7.ovx", "Bracket7.ovx", "Bracket7.png"});
  std::set<std::string> all = others;
  all.insert({".ovx", "Bracket.ovx", "Bracket.png", "Bracket_z.txt"});
  TemplateLibrary* const library = scan(all);
  EXPECT_TRUE(library->removeLibraryItem(L"Bracket.ovx"));
  // Nothing stands before the extension here, so a comparison by prefix would match every file.
  // Only the template itself may go.
  EXPECT_TRUE(library->removeLibraryItem(L".ovx"));
  EXPECT_FALSE(library->removeLibraryItem(L"Bracket.ovx"));
  EXPECT_EQ(files(), others);
}

TEST_F(LibraryMgrTest, LibrariesOutlastARestartAndRemovedOnesDont) {
  // The temporary stream closes at the end of the statement, so the file is complete before the
  // first manager reads it. Rank, Note and Settings are there to see whether foreign content is
  // kept.
  std::ofstream(PathInfo::cloudCacheDirectory().string() + "/VelkornLibraries.xml")
      << R"(<Libraries><Old TypeName="t" Folder="/old" Rank="1"><a Path="/a"/><Note/></Old><Settings/></Libraries>)";
  {
    RestartedLibraryMgr manager;
    // The name is already taken by the library from the file.
    EXPECT_EQ(manager.createLibrary(L"Old", L"t", "", "", L"", L""), nullptr);
    // The space in this name and the leading digit of the item below are not allowed in XML
    // element names, so storing them takes more than copying the name.
    Library* const mine = manager.createLibrary(L"My Templates", L"t", "/mine", "", L"Zoë's", L"");
    mine->createLibraryItem(L"1 é.ovx", L"/mine/1 é.ovx", "");
    mine->createLibraryItem(L"gone", "/gone", "");
    manager.createLibrary(L"Gone", L"other", "", "", L"", L"");
    EXPECT_EQ(manager.libraries(L"t").size(), 2u);
    manager.shutdown();
  }
  {
    RestartedLibraryMgr manager;
    EXPECT_EQ(manager.toString(), "Gone/: My Templates/Zoë's:1 é.ovx=/mine/1 é.ovx,gone=/gone, Old/Old:a=/a, ");
    EXPECT_TRUE(manager.removeLibrary(L"Gone"));
    EXPECT_TRUE(manager.library(L"My Templates")->removeLibraryItem(L"gone"));
    manager.shutdown();
  }
  {
    RestartedLibraryMgr manager;
    EXPECT_FALSE(manager.renameLibrary(manager.library(L"My Templates"), L"Old"));
    EXPECT_TRUE(manager.renameLibrary(manager.library(L"My Templates"), L"Mine"));
    manager.shutdown();
  }
  EXPECT_EQ(RestartedLibraryMgr().toString(), "Mine/Zoë's:1 é.ovx=/mine/1 é.ovx, Old/Old:a=/a, ");
  {
    // The changes of both must survive although last shuts down after first. Mine stays removed,
    // and Old gains b from first while it loses a and gets its new display name from last.
    RestartedLibraryMgr first, last;  // two programs that run at the same time
    first.createLibrary(L"First", L"", "", "", L"", L"");
    first.library(L"Old")->createLibraryItem(L"b", "/b", "");
    first.removeLibrary(L"Mine");
    last.createLibrary(L"Last", L"", "", "", L"", L"");
    last.library(L"Old")->displayName(L"Older");
    last.library(L"Old")->removeLibraryItem(L"a");
    first.shutdown();
    last.shutdown();
  }
  EXPECT_EQ(RestartedLibraryMgr().toString(), "First/: Last/: Old/Older:b=/b, ");
  std::string file;
  // The text contains no null character, so this reads the whole file and not just its first line.
  std::getline(std::ifstream(PathInfo::unbrandedUserDataDirectoryLocal().string() + "/VelkornLibraries.xml"), file,
               '\0');
  for (const char* const foreign : {"Rank=", "<Note", "<Settings"}) EXPECT_NE(file.find(foreign), file.npos) << foreign;
}
}
