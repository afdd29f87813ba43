// Manifests of every layout that was ever stored, and links in them.
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Document/Impl/Package/ManifestLoaders.h"
#include "DataModel/Document/Impl/Package/ManifestSavers.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Xml.h"
#include "Tests/DataModel/Documents.h"

namespace Qv {
namespace {
// Fills manifests of documents and assets, writes them into a part of a zip package in many of the
// stored layouts, and loads them into new documents. For each layout the size of the part checks
// the writer, and a short text about the loaded object checks the loader. Other tests store a
// loaded document again, pass its links through XML, and load manifests that are cut short. All
// tests write and read through the one pointer to the current part, which is replaced by a fresh
// part before each new case.
struct ManifestTest : DocumentsTest {
  // Reads the whole part, wherever its position was, and rewinds it afterwards, so that the next
  // reader starts at the first byte.
  std::string bytes() const {
    std::string bytes(part->size(), '\0');
    part->seek(0);
    part->read(bytes.data(), static_cast<unsigned>(bytes.size()));
    part->seek(0);
    return bytes;
  }

  // Members are initialised in the order of their declaration. The package is created with the
  // status, and the part comes from the package, so these three must keep this order.
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::create({}, status);
  ZipPart* part = package->getRoot()->createPart(L"Manifest.dat", 0, 0x1000);
};

// Sets the same fields whatever the version is. The version number alone selects the layout, so a
// difference between two loaded documents comes from the layout and not from the input. The random
// identifiers don't disturb the expected sizes, because their stored length doesn't vary.
DocumentManifest documentManifest(unsigned version) {
  DocumentManifest manifest;
  manifest.m_geLibVersion = "3.2";
  manifest.m_docTypeId = "DesignDocType";
  manifest.m_docTypeName = L"n";
  manifest.m_docTypeExtension = L".d";
  manifest.m_docIdentifier = UuidGenerator::generateRandomUuid();
  manifest.m_softwareVersion = SoftwareVersion::VersionInfo(2, 3, 4).versionNumber();
  manifest.m_nPersistedVersion = version;
  manifest.m_maxMigratorNumbers["Application"] = 3;
  manifest.m_previousVersions = {UuidGenerator::generateRandomUuid()};
  manifest.m_visibleAssetNames = {L"A"};
  manifest.m_bNameFollowsFile = false;
  manifest.m_documentName = L"Wheel v12";
  manifest.m_lineageSnapshot = L"u";
  return manifest;
}

// Condenses what the loader has set into one line, so that a table can hold the expectation. A
// document that needs no migration gives, for example, "number 3, smudged, by 2.3.4, Wheel v12".
std::string loaded(const Document* document) {
  const DocumentImpl* const impl = document->impl();
  return "number " + std::to_string(document->impl()->migrators().maxNumbers()["Application"]) +
         (impl->migrators().isNeeded() ? ", migrate" : "") + (impl->migrators().concernsAllAssets() ? " all" : "") +
         (document->isSmudge() ? ", smudged" : "") + ", by " +
         SoftwareVersion::versionString(document->lastSavedSoftwareVersion()) + ", " +
         ToHString(document->documentName());
}
}

// Each row holds the version, the stored size and the text from loaded(), or the error code if the
// load throws. The same input gives less in older layouts: versions 0 and 2 lose the name and load
// as "Untitled", 3 to 13 load "Wheel v12" as "Wheel", and from 16 on the name is complete. Version
// 21 is newer than the loader supports.
TEST_F(ManifestTest, DocumentsOfEveryVersion) {
  const struct {
    unsigned version;
    std::size_t size;
    const char* loaded;
  } cases[] = {{0, 225, "number 1, migrate all, smudged, by 2.3.4, Untitled"},
               {2, 229, "number 3, migrate all, smudged, by 2.3.4, Untitled"},
               {3, 243, "number 3, migrate all, smudged, by 2.3.4, Wheel"},
               {5, 243, "number 3, migrate all, smudged, by 2.3.4, Wheel"},
               {7, 262, "number 3, migrate all, smudged, by 2.3.4, Wheel"},
               {13, 262, "number 3, smudged, by 2.3.4, Wheel"},
               {16, 262, "number 3, smudged, by 2.3.4, Wheel v12"},
               {17, 270, "number 3, smudged, by 2.3.4, Wheel v12"},
               {19, 270, "number 3, smudged, by 2.3.4, Wheel v12"},
               {20, 275, "number 3, by 2.3.4, Wheel v12"},
               {21, 275, "Forward compatibility is not supported:2.3.4"}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.version);
    // A fresh part for each case. Bytes left over from the case before would falsify the size and
    // the comparison of the stored bytes.
    part = package->getRoot()->createPart(L"Manifest.dat", 0, 0x1000);
    // The callback writes the section for links. A single false stands for a document without
    // links; UnknownTypesAndLinksAreKept shows the other form.
    documentManifest(one.version).write(part, [&] { return part->write(false); });
    EXPECT_EQ(part->size(), one.size);
    const std::string stored = bytes();

    Document* const document = createDocument();
    document->isCloud(true);
    // One column serves both outcomes. If version 21 loaded without an exception, the summary
    // would not match the error text, and if another version threw, its code would not match the
    // summary.
    try {
      DocumentManifestLoader(document, part).load(status);
      EXPECT_EQ(loaded(document), one.loaded);
    } catch (const Exception& e) {
      EXPECT_EQ(e.code(), one.loaded);
    }
    DocumentManifest record;  // the record of a closed file, which a save writes back unchanged
    // Unlike the loader above, this overload must not throw for version 21: it is called outside
    // the try block and answers false. Of the versions in the table, 7 to 20 are editable.
    const bool isEditable = DocumentManifestLoader::load(part, record);
    EXPECT_EQ(isEditable, one.version >= 6 && one.version <= 20);
    if (isEditable) DocumentManifestLoader::writeUpdatedLinkInfos(record, part);
    // Holds in both cases: reading alone leaves the part as it was, and writing back an editable
    // record gives the same bytes again.
    EXPECT_EQ(bytes(), stored);
  }
  // The refusal of version 21 also leaves its code in the global error manager. It is cleared so
  // that it doesn't leak into later tests.
  EXPECT_EQ(ErrorCodeDefMgr::get()->errorCode(), "DATA_MODEL_UNSUPPORTED_NEW_SCHEMA");
  ErrorCodeDefMgr::get()->clearErrorCode();
}

// The size grows at the versions where another value survives: the separate "Server" number at 5,
// the sub-type at 12, the type of the link at 13 and the properties at 15. Before that the loader
// gives a substitute, such as link type 3 where 2 was set, or an empty text.
TEST_F(ManifestTest, AssetsOfEveryVersion) {
  const struct {
    unsigned version;
    std::size_t size;
    const char* loaded;
  } cases[] = {{4, 234, "7 7, sub-type , k=, link 3"},
               {5, 263, "3 7, sub-type , k=, link 3"},
               {11, 263, "3 7, sub-type , k=, link 3"},
               {12, 268, "3 7, sub-type S, k=, link 3"},
               {13, 272, "3 7, sub-type S, k=, link 2"},
               {14, 272, "3 7, sub-type S, k=, link 2"},
               {15, 326, "3 7, sub-type S, k=v, link 2"},
               {20, 326, "3 7, sub-type S, k=v, link 2"},
               {21, 326, "Forward compatibility is not supported:0.0.0"}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.version);
    AssetManifest manifest;
    manifest.name = L"A";
    manifest.guid = UuidGenerator::generateRandomUuid();
    manifest.typeId = "DesignAssetType";
    manifest.persistedVersion = one.version;
    // Two different numbers, so that a mix-up shows. Version 4 answers 7 for both, later versions
    // answer 3 for "Server".
    manifest.maxMigratorNumbers = {{"Application", 7}, {"Server", 3}};
    manifest.baseServerTypeId = "VelkornAsset";
    manifest.subTypeId = "S";
    manifest.properties = {{"k", L"v"}};
    manifest.references.push_back({.linkName = L"L", .useCount = 1, .linkType = 2});
    part = package->getRoot()->createPart(L"Manifest.dat", 0, 0x1000);
    manifest.write(part);
    EXPECT_EQ(part->size(), one.size);

    Document* const document = createDocument();
    std::string loaded;
    try {
      const Asset* const asset = AssetManifestLoader(document, part, /*newGuids*/ false).load(status);
      const auto& numbers = asset->impl()->migrators().maxNumbers();
      loaded = std::to_string(numbers.at("Server")) + " " + std::to_string(numbers.at("Application")) + ", sub-type " +
               asset->assetSubType()->identifier() + ", k=" + ToHString(asset->property("k").value_or(L"")) +
               ", link " + std::to_string(unsigned(document->impl()->pendingRefdAssetInfos().at(0).linkType));
    } catch (const Exception& e) {
      loaded = e.code();
    }
    EXPECT_EQ(loaded, one.loaded);
  }
  ErrorCodeDefMgr::get()->clearErrorCode();
  // "AssetType" is taken off the end, and the name of the segment goes before "SegmentType".
  EXPECT_EQ(legacySegmentTypeId("OrvidaAssetType", "Design"), "OrvidaDesignSegmentType");
}

// Types that are unknown here and links that can't be followed are stored again by the next save.
TEST_F(ManifestTest, UnknownTypesAndLinksAreKept) {
  DocumentManifest manifest = documentManifest(20);
  manifest.m_docTypeId = "StrangeDocType";
  // The section for links by hand: true, the number of links, then for each link four texts, three
  // numbers, one more text, and the number of attributes followed by their names and values. Order
  // and types must match what the loader reads.
  manifest.write(part, [&] {
    part->write(true);
    part->write(2u);
    // Stored as b, a on purpose: the check below expects a as the first link after the save, so
    // the result doesn't depend on the order of reading.
    for (const wchar_t* const name : {L"b", L"a"}) {
      for (const wchar_t* const text : {name, L"/from", L"../to.design", L""}) write(part, std::wstring(text));
      for (const int value : {2, 2, 4}) part->write(value);  // an associative, relative link that is used four times
      write(part, std::wstring(L"1600000000"));
      part->write(1u);
      write(part, std::wstring(L"Colour"));
      write(part, std::wstring(L"red"));
    }
    return true;
  });
  Document* const document = createDocument();
  DocumentManifestLoader(document, part).load(status);
  ASSERT_EQ(LinkMgr::find(document)->numLinks(), 2u);
  DocumentManifestSaver(part, document).save(status);
  EXPECT_TRUE(status.isWarning());  // the targets are missing

  DocumentManifest written;
  ASSERT_TRUE(DocumentManifestLoader::load(part, written));
  EXPECT_EQ(written.m_docTypeId, "StrangeDocType");
  EXPECT_EQ(written.m_docTypeName, L"n");
  ASSERT_EQ(written.m_links.size(), 2u);
  const LinkInfo& link = *written.m_links[0].link;
  EXPECT_EQ(link.name(), L"a");
  EXPECT_EQ(link.toPath(), L"../to.design");
  EXPECT_EQ(link.useCount(), 4u);
  EXPECT_EQ(link.attributeValue("Colour"), L"red");

  // The same links take the second route, through XML into another document.
  XMLDocument xml;
  const XMLNode links = xml.createNode(L"Links");
  EXPECT_TRUE(document->impl()->saveLinks(links, status));
  Document* const other = createDocument();
  // The path has to be set before the links are loaded. The loaded link then starts at this
  // document and not at "/from", while its relative target stays as it was.
  other->path(L"/other.design");
  other->impl()->loadLinks(links, status);
  ASSERT_EQ(LinkMgr::find(other)->numLinks(), 2u);
  const std::shared_ptr<LinkInfo> read = LinkMgr::find(other)->linkInfo(L"a");
  EXPECT_EQ(read->fromPath(), L"/other.design");
  EXPECT_EQ(read->toPath(), L"../to.design");
  EXPECT_EQ(read->linkType(), link.linkType());
  EXPECT_EQ(read->pathType(), link.pathType());
  EXPECT_EQ(read->useCount(), 4u);
}

// Loads every proper prefix of a valid manifest. The whole has 275 bytes, as in the table for
// version 20, so the lengths run from 0 to 274, and even a single missing byte at the end must
// give an exception.
TEST_F(ManifestTest, ADamagedManifestThrows) {
  documentManifest(20).write(part, [&] { return part->write(false); });
  const std::string whole = bytes();
  for (std::size_t length = 0; length < whole.size(); ++length) {
    part = package->getRoot()->createPart(L"Manifest.dat", 0, 0x1000);
    part->write(whole.data(), static_cast<unsigned>(length));
    DocumentManifest record;
    EXPECT_THROW(DocumentManifestLoader::load(part, record), Exception) << length;
  }
}
}
