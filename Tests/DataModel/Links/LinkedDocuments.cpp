/*
 * Builds design files that link to each other and reads them back as short strings that tests can
 * compare. make() runs create(), then use() once for each part, then save(), and closes the
 * document. use() opens a part by its path, so the parts have to be made before the designs that
 * use them. root() loads the entities before it looks one up, and tree() follows the references
 * from document to document.
 */
#include "Tests/DataModel/Links/LinkedDocuments.h"

#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
Segment* designOf(const Document* document) { return document->asset(0u)->segment(SegmentType::eDesign); }
}

Document* LinkedDocumentsTest::create(const std::string& name) const {
  Document* const document = createDocument();
  // Only the last part of the path becomes the entity's name: "sub/bolt" gives "bolt".
  designOf(document)->addRoot(Node::make(designOf(document), file(name).stem().wstring()), "root");
  document->path(path(name));
  return document;
}

void LinkedDocumentsTest::use(Document* document, const std::string& part, ELinkType type, EPathType pathType) const {
  Status status;
  const Document* const target = DocumentMgr::get()->openForReference(path(part), status, nullptr);
  // A failed ASSERT leaves only this function. make() would go on with the next part and still
  // save the design.
  ASSERT_TRUE(target) << ToHString(status.toString());
  target->asset(0u)->fullyInitializeIfNeeded(status);
  std::wstring linkName = ToIString(part);
  ASSERT_TRUE(document->asset(0u)->addAssetRef(target->asset(0u), linkName, type, pathType));
  const StrongRef<Node> instance = Node::make(designOf(document));
  instance->child(root(target));
  designOf(document)->addRoot(instance, part);
}

void LinkedDocumentsTest::make(const std::string& name, const Names& parts, ELinkType type, EPathType pathType) const {
  Document* const document = create(name);
  for (const std::string& part : parts) use(document, part, type, pathType);
  save(document);
  EXPECT_TRUE(document->close());
}

Document* LinkedDocumentsTest::open(const std::string& name) const {
  Status status;
  Document* const document = DocumentMgr::get()->open(path(name), status, nullptr);
  if (document) document->asset(0u)->fullyInitializeIfNeeded(status);
  // A fatal gtest assertion needs a function that returns void, so a failed open ends the test
  // with an exception instead.
  if (!status.isOk()) throw std::runtime_error(ToHString(status.toString()));
  return document;
}

void LinkedDocumentsTest::save(Document* document) {
  Status status;
  document->asset(0u)->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(document->save(status, nullptr)) << ToHString(status.toString());
}

void LinkedDocumentsTest::rename(const std::string& name, const std::wstring& text) const {
  Document* const document = open(name);
  root(document)->name(text);
  save(document);
  // If a lock remains, the document stays open with its new name.
  if (document->lockCount() == 0) document->close();
}

StrongRef<EntityTests::Node> LinkedDocumentsTest::root(const Document* document, const std::string& name) {
  Status status;
  document->asset(0u)->fullyInitializeIfNeeded(status);
  return designOf(document)->rootEntity(name);
}

// Calls itself for the document of each part it reaches, so the designs must not use each other in
// a circle.
std::string LinkedDocumentsTest::tree(const Document* document) {
  Names names;
  designOf(document)->rootEntityIds(names);
  std::string parts;
  for (const std::string& name : names) {
    if (name == "root") continue;
    const StrongRef<Node> instance = root(document, name);
    const auto* const part = static_cast<const Entity*>(instance->child().getTarget());
    const XSegEntityRef* const waiting = instance->child().xSegRef();
    if (!parts.empty()) parts += " ";
    // A loaded part gives its own tree, a reference that still names an entity gives "?", and an
    // empty reference gives "null".
    parts += part ? tree(part->segment()->document()) : waiting && !waiting->isNull() ? "?" : "null";
  }
  return ToHString(root(document)->name()) + (parts.empty() ? "" : "(" + parts + ")");
}

std::string LinkedDocumentsTest::openFiles() const {
  std::string files;
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    std::filesystem::path file = DocumentMgr::get()->document(i)->absolutePath();
    // With the folder taken off the front, "sub/bolt.design" in it is listed as "sub/bolt".
    files += (i == 0 ? "" : " ") + file.replace_extension().lexically_relative(folder()).string();
  }
  return files;
}

std::shared_ptr<LinkInfo> LinkedDocumentsTest::onlyLink(const Document* document) {
  const LinkMgr::Links links = LinkMgr::find(document)->allLinkInfos();
  if (links.size() != 1) throw std::runtime_error(std::to_string(links.size()) + " links");
  return links.begin()->second;
}
}
