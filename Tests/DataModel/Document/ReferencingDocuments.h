/*
 * Puts small design files on disk that reference each other, so that tests can open them and
 * follow the links. write() makes, saves and closes one document, open() brings it back with its
 * first asset loaded, and partOf() goes from there to a document that it references. A part has to
 * be written before the document that names it, since write() opens each part by its path.
 */
#pragma once
// Saved documents that reference each other, in a folder of their own.
#include "DataModel/Links/LinkMgmtType.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/TemporaryFolder.h"

namespace Qv {
class ReferencingDocumentsTest : public DocumentsTest {
protected:
  using ELinkType = LinkMgmtType::ELinkType;
  using Node = EntityTests::Node;

  std::wstring pathOf(const std::string& name) const { return (m_folder.path() / (name + ".design")).wstring(); }

  // Writes the file of a document with a root named after it, which references the parts, and closes it.
  void write(const std::string& name, const std::vector<std::string>& parts = {},
             ELinkType type = ELinkType::eRequired) const {
    Status status;
    Document* const document = createDocument();
    document->path(pathOf(name));
    Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
    segment->addRoot(Node::make(segment, ToIString(name)), "root");
    for (const std::string& part : parts) {
      const Document* const target = DocumentMgr::get()->openForReference(pathOf(part), status, {});
      std::wstring linkName = ToIString(part);
      ASSERT_TRUE(target && document->asset(0u)->addAssetRef(target->asset(0u), linkName, type,
                                                             LinkMgmtType::EPathType::eRelative));
    }
    ASSERT_TRUE(document->save(status, {}) && document->close()) << ToHString(status.toString());
  }

  static StrongRef<Node> rootOf(const Document* document) {
    Status status;
    document->asset(0u)->fullyInitializeIfNeeded(status);
    return document->asset(0u)->segment(SegmentType::eDesign)->rootEntity("root");
  }

  // Throws where the document can't be opened, so callers use the result unchecked. rootOf() is
  // called for its side effect, the loading of the first asset.
  Document* open(const std::string& name) const {
    Status status;
    Document* const document = DocumentMgr::get()->open(pathOf(name), status, {});
    if (!document) throw std::runtime_error(ToHString(status.toString()));
    rootOf(document);
    return document;
  }

  static Document* partOf(const Document* document, unsigned index = 0) {
    return document->asset(0u)->refdAsset(index)->document();
  }

  // Keeps the order of the container and drops folders and extensions: x/a.design and y/b.design
  // give "a b".
  template <class Documents>
  static std::string namesOf(const Documents& documents) {
    std::string names;
    for (const Document* const document : documents)
      names += (names.empty() ? "" : " ") + std::filesystem::path(document->path()).stem().string();
    return names;
  }

  const TemporaryFolder m_folder;
};
}
