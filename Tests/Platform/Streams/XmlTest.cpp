/*
 * Checks that names, values and texts survive the way through XML text, and that saving or copying
 * replaces a file as a whole. Most tests fill the root, call reread() and compare. That call
 * parses into the same document and returns the new root, while the member root is not updated.
 * The file tests add a folder of their own, which is removed after each test.
 */
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/Xml.h"

#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <fstream>
#include <gtest/gtest.h>
#include <limits>
#include <sys/stat.h>

namespace Qv {
namespace fs = boost::filesystem;

struct Xml : testing::Test {
  XMLDocument document;
  Status status;
  XMLNode root = document.createNode(L"Root");
  Xml() { document.setRoot(root); }
  // Writes the document and reads it again.
  XMLNode reread() {
    EXPECT_TRUE(document.parse(document.toText(), status)) << ToHString(status.toString());
    return document.root();
  }
};

TEST_F(Xml, TypedAttributesComeBack) {
  const boost::uuids::uuid uuid = UuidGenerator::generateRandomUuid();
  // The sum is 0.30000000000000004 and not 0.3, so it comes back only if all 17 digits are
  // written.
  const double infinity = std::numeric_limits<double>::infinity(), tenth = 0.1 + 0.2;
  root[L"bool"] = true;
  // A char counts as a small number here, not as a character: the attribute reads "-5".
  root[L"char"] = char(-5);
  root[L"uint8"] = static_cast<unsigned char>(200);
  root[L"int64"] = std::numeric_limits<long long>::min();
  root[L"uint64"] = std::numeric_limits<unsigned long long>::max();
  root[L"float"] = 0.1f;
  root[L"double"] = tenth;
  root[L"infinity"] = -infinity;
  root[L"nan"] = std::nan("");
  root[L"uuid"] = uuid;
  root[L"text"] = L"\u00F6 <&\"'>\r\n\t\x01 ";
  // Assigning to an attribute that exists replaces its value. So there are 11 attributes in the
  // end, not 12.
  root[L"text"] = root[L"text"].asStr() + L"!";
  const XMLNode read = reread();
  EXPECT_EQ(read[L"bool"].asHStr(), "1");
  EXPECT_TRUE(read[L"bool"].asBool());
  EXPECT_EQ(read[L"char"].asHStr(), "-5");
  EXPECT_EQ(read[L"char"].asInt8(), -5);
  EXPECT_EQ(read[L"uint8"].asUint8(), 200);
  EXPECT_EQ(read[L"int64"].asInt64(), std::numeric_limits<long long>::min());
  EXPECT_EQ(read[L"uint64"].asUint64(), std::numeric_limits<unsigned long long>::max());
  // Nine significant digits are enough to tell any two floats apart.
  EXPECT_EQ(read[L"float"].asHStr(), "0.100000001");
  EXPECT_EQ(read[L"float"].asFloat(), 0.1f);
  EXPECT_EQ(read[L"double"].asDouble(), tenth);
  EXPECT_EQ(read[L"infinity"].asDouble(), -infinity);
  EXPECT_TRUE(std::isnan(read[L"nan"].asDouble()));
  EXPECT_EQ(read[L"uuid"].asUuid(), uuid);
  EXPECT_EQ(read[L"text"].asStr(), L"\u00F6 <&\"'>\r\n\t\x01 !");
  EXPECT_EQ(read.attributes().size(), 11);

  // An attribute that is missing reads as false, nil or 0. One that is there but doesn't fit the
  // type throws, as the lines below show: a text as a number, the smallest int64 as 32 bits, -5 as
  // a bool.
  EXPECT_TRUE(!read[L"none"].exists() && !read[L"none"].asBool() && read[L"none"].asUuid().is_nil());
  EXPECT_EQ(read[L"none"].asInt32(), 0);
  EXPECT_THROW(read[L"text"].asDouble(), Exception);
  EXPECT_THROW(read[L"int64"].asInt32(), Exception);
  EXPECT_THROW(read[L"char"].asBool(), Exception);
}

TEST_F(Xml, TextsComeBackUnchanged) {
  // An XML parser turns "\r\n" and a lone "\r" into "\n", and many drop texts of blanks only.
  // These texts come back only if the writer protects such characters.
  const std::wstring texts[] = {L"plain", L"  ", L"\r\n", L" a\rb\nc ", L"<&>\"]]>\u00F6\x02", L""};
  for (const std::wstring& text : texts) root.pushBack(document.createNode(L"Text", text));
  XMLNode node = reread().child(0);
  for (const std::wstring& text : texts) {
    EXPECT_EQ(node.text(), text);
    node = node.nextSibling();
  }
  EXPECT_FALSE(node.exists());
}

// Bytes that XML can't hold are written in a way that any XML parser reads.
TEST_F(Xml, AnyBytesComeBack) {
  std::string all;
  for (int byte = 0; byte < 256; ++byte) all += static_cast<char>(byte);
  // After all single bytes come sequences that are cut short, code points that are no characters,
  // a surrogate, and a valid character followed by a stray byte.
  const std::string texts[] = {
      all,    std::string(3, '\0'), "\xEF\xB7", "\xEF\xB7\x90\xEF\xB7\xA1", "\xED\xA0\x80", "\xF0\x9F\x98\x80\xFF",
      "\xC3", "\xEF\xBF\xBF"};
  for (const std::string& text : texts) {
    XMLNode node = root.appendChild("Text", text);
    node.appendAttribute("a", text);
    node[L"b"] = text;
  }
  // XML 1.0 forbids most control characters even as references, so other parsers would reject this
  // one.
  EXPECT_EQ(document.toText().find("&#01;"), std::string::npos);
  XMLNode node = reread().child(0);
  for (const std::string& text : texts) {
    EXPECT_EQ(node.narrowText(), text);
    EXPECT_EQ(node[L"a"].asHStr(), text);
    EXPECT_EQ(node[L"b"].asHStr(), text);
    node = node.nextSibling();
  }
}

TEST_F(Xml, ManyAttributesInAnyOrder) {
  constexpr int kMany = 50000;
  for (int i = 0; i < kMany; ++i) root.appendAttribute("M" + std::to_string(i), std::to_string(i));
  XMLAttributeIndex attributes(reread());
  EXPECT_EQ(attributes.size(), kMany);
  std::string value = "none";
  // "M" is the beginning of every name but no name itself, so it must not be found. A search that
  // fails leaves the value alone.
  EXPECT_FALSE(attributes.find("M", value) || XMLAttributeIndex().find("M0", value));
  EXPECT_EQ(value, "none");
  for (int step : {1, -1})
    for (int i = step < 0 ? kMany - 1 : 0; i >= 0 && i < kMany; i += step)
      ASSERT_TRUE(attributes.find("M" + std::to_string(i), value) && value == std::to_string(i)) << i;
}

TEST_F(Xml, ElementsMoveAndKeepTheirHandles) {
  XMLNode a = document.createNode(L"A"), b = document.createNode(L"B"), c = document.createNode(L"C");
  EXPECT_FALSE(a.nextSibling().exists());
  for (const XMLNode& node : {a, b, c}) root.pushBack(node);
  // A node has one parent, so this takes C away from the root. That is why removing it from the
  // root fails below.
  b.pushBack(c);
  EXPECT_TRUE(root.removeChild(a));
  EXPECT_FALSE(root.removeChild(c));
  // The handle of a removed node stays usable. A now follows B as the last child.
  root.pushBack(a);
  EXPECT_FALSE(document.createNode(L"no name").exists());
  // Asking for a child or sibling that isn't there gives an empty node, and an empty node can be
  // asked again without harm.
  EXPECT_FALSE(root.nextSibling().exists() || root.child(2).exists() || XMLNode().child(0).lastChild().exists());
  EXPECT_EQ(document.toText(),
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
            "<Root>\n\t<B>\n\t\t<C />\n\t</B>\n\t<A />\n</Root>\n");
  XMLDocument other;
  // The node is imported with its children and also stays in its own document, where it becomes
  // the root below.
  other.setRoot(other.importNode(b));
  EXPECT_TRUE(other.root().child(L"C").exists());
  // The old root is no longer part of the document, but its handle and the child that it kept
  // remain valid.
  document.setRoot(b);
  EXPECT_EQ(document.root().key(), L"B");
  EXPECT_TRUE(root.exists() && root.lastChild().key() == L"A");
}

TEST_F(Xml, AnyTextAsName) {
  const struct {
    const wchar_t *text, *name;
  } cases[] = {{L"Gr\u00F6\u00DFe-1.x", L"Gr\u00F6\u00DFe-1.x"},
               {L"Bracket (2).ovx", L"Bracket_x0020__x0028_2_x0029_.ovx"},
               {L"1/2", L"_x0031__x002F_2"},
               {L"a_x0020_b", L"a_x005F_x0020_b"},
               {L"_x_", L"_x_"},
               {L"\U0001F527", L"\U0001F527"},
               {L"\U000F0000", L"_x000F0000_"}};
  for (const auto& [text, name] : cases) {
    EXPECT_EQ(xmlName(std::wstring(text)), name);
    EXPECT_EQ(xmlName(ToHString(text)), ToHString(name));
    EXPECT_EQ(fromXmlName(name), text);
    EXPECT_TRUE(document.createNode(name).exists());
    // The index takes the plain text, and name() gives it back, so the codes appear only in the
    // XML.
    root[std::wstring(text)] = text;
  }
  const std::vector<XMLAttribute> attributes = reread().attributes();
  ASSERT_EQ(attributes.size(), std::size(cases));
  for (const XMLAttribute& attribute : attributes) EXPECT_EQ(attribute.name(), attribute.value());
  EXPECT_TRUE(document.root().removeAttribute(L"1/2"));
  EXPECT_FALSE(document.root()[L"1/2"].exists());
}

struct XmlFile : Xml {
  fs::path folder = fs::temp_directory_path() / fs::unique_path("qv-%%%%%%%%"), file = folder / L"gr\u00F6\u00DFe.xml";
  XmlFile() { fs::create_directory(folder); }
  ~XmlFile() override { fs::remove_all(folder); }
  // stat() follows a link, so this gives the permissions of the file it leads to.
  mode_t mode(const fs::path& path) {
    struct stat info {};
    ::stat(path.c_str(), &info);
    return info.st_mode & 0777;
  }
};

TEST_F(XmlFile, SavesWholeOrNotAtAll) {
  EXPECT_TRUE(document.save(file.wstring(), status));
  ::chmod(file.c_str(), 0640);
  // This stream is opened before the next save and read after it. It still finds the text without
  // a version, so the save must put a new file in place rather than write into the old one.
  std::ifstream open(file.c_str());
  root[L"version"] = 2;
  fs::create_symlink(file, folder / "link");
  // Saving through a link replaces the file behind it. The link stays a link, and the new file
  // takes over the permissions.
  EXPECT_TRUE(document.save((folder / "link").wstring(), status));
  EXPECT_EQ(mode(file), 0640);
  EXPECT_TRUE(fs::is_symlink(folder / "link"));
  const std::string old{std::istreambuf_iterator<char>(open), {}};
  EXPECT_EQ(old.find("<Root version"), old.npos);  // a program that has opened the old file goes on reading that

  ::chmod(file.c_str(), 0440);
  root[L"version"] = 3;
  // Renaming a new file over a read-only one needs no right to write to it, so the refusal has to
  // come from save() itself.
  EXPECT_FALSE(document.save(file.wstring(), status));
  EXPECT_TRUE(status.isError());
  status.clear();
  EXPECT_TRUE(document.load(file.wstring(), status));
  EXPECT_EQ(document.root()[L"version"].asInt32(), 2);
  document.reset();
  // After reset() there is no root to save, and the second path lies in a folder that doesn't
  // exist.
  EXPECT_FALSE(document.save((folder / "new").wstring(), status) ||
               document.save((folder / "no/where").wstring(), status));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);  // nothing is left over
}

TEST_F(XmlFile, RefusesDamagedFiles) {
  for (const char* text : {"", "<Root", "<Root></Rot>", "<Root a=1/>", "no XML"}) {
    std::ofstream(file.c_str()) << text;
    Status damaged;
    EXPECT_FALSE(document.load(file.wstring(), damaged)) << text;
    // The document had a root before, so a load that fails must also discard the old content.
    EXPECT_TRUE(damaged.isError() && !document.root().exists()) << text;
  }
  EXPECT_FALSE(document.load((folder / "missing").wstring(), status));
  EXPECT_FALSE(document.load(folder.wstring(), status));
}

TEST_F(XmlFile, CopiesAsideAndAppends) {
  std::ofstream(file.c_str()) << "new";
  ::chmod(file.c_str(), 0600);
  const fs::path copy = folder / "copy";
  std::ofstream(copy.c_str()) << "the old one";
  // As in the test of saving, a reader of the old copy must go on seeing the old text.
  std::ifstream open(copy.c_str());
  boost::system::error_code error;
  EXPECT_TRUE(copyFileAside(file, copy, error));
  std::string text;
  EXPECT_TRUE(std::getline(open, text) && text == "the old one");
  EXPECT_EQ(fs::file_size(copy), 3);
  EXPECT_EQ(mode(copy), 0600);
  EXPECT_FALSE(copyFileAside(folder / "missing", copy, error));
  EXPECT_EQ(error, boost::system::errc::no_such_file_or_directory);
  ::chmod(copy.c_str(), 0400);
  EXPECT_FALSE(copyFileAside(file, copy, error));
  EXPECT_EQ(error, boost::system::errc::permission_denied);

  // The file object is a temporary that ends with this statement, so "er" is in the file before it
  // is opened again.
  TextFile(file.wstring(), false, true).writeStream()->write("er");
  BinaryFile binary(file.wstring(), false, true);
  IBinaryWriteStream* stream = binary.writeStream();
  // A file opened for appending starts at its end: "newer" has 5 bytes. Seeking back is still
  // possible, and the 'N' replaces the first letter instead of being added.
  EXPECT_EQ(stream->position(), 5);
  stream->write('!');
  stream->seek(0);
  stream->write('N');
  EXPECT_EQ(stream->size(), 6);
  // The file is read while the binary stream is still open, so what it may hold back must be
  // written out first.
  binary.flush();
  std::ifstream(file.c_str()) >> text;
  EXPECT_EQ(text, "Newer!");
}
}
