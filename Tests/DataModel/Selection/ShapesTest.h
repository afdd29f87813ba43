/*
 * A fixture that keeps one open document together with pointers to its active asset and design
 * segment. Whenever a document is created or reopened, use() sets all three, so they change
 * together. Edits go through run() as requests on that asset, and undo() and redo() then step over
 * the resulting transactions. Tests name shapes by path text and compare whole states as the
 * string that tree() builds.
 */
#pragma once
// A document of shapes. The tests change it as an application would: by requests, with one transaction for each change.
#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Request/RenameRequest.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/ObjectPathText.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/Selection/Picking.h"
#include "Tests/TemporaryFolder.h"

namespace Qv::Shapes {
class ShapesTest : public DocumentsTest {
protected:
  ShapesTest() { use(createDocument()); }
  // The picked set is emptied first, because the selections it holds would count as left over. One
  // that still exists afterwards is held elsewhere, and the test fails.
  ~ShapesTest() override {
    picked.clear(SelectionSet::eUnconditional);
    std::vector<StrongRef<Selection>> left;
    Selection::existingEquivalentSelections(left);
    EXPECT_EQ(left.size(), 0u);
  }

  void use(Document* opened) {
    document = opened;
    asset = document->activeAsset();
    Status status;
    asset->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isOk());
    // Undo and redo need recorded transactions, so this has to happen before the first edit.
    if (!asset->isTransacting()) asset->startTransacting();
    segment = asset->segment(SegmentType::eDesign);
  }
  std::wstring filePath() const { return (folder.path() / "shapes.design").wstring(); }
  void save() {
    Status status;
    if (document->path().empty()) document->path(filePath());
    EXPECT_TRUE(document->save(status, nullptr)) << ToHString(status.toString());
  }
  // Shapes found before this call belong to the closed document, so a test has to look them up
  // again by path.
  void saveAndReopen() {
    save();
    EXPECT_TRUE(document->close());
    Status status;
    use(DocumentMgr::get()->open(filePath(), status, nullptr));
  }
  void undo() { asset->transactionMgr()->undo(nullptr); }
  void redo() { asset->transactionMgr()->redo(nullptr); }

  bool run(const RequestPtr& request) { return TransactedRequestProcessor(asset, "Edit").execute(request.get()); }
  bool edit(const GenericRequest::Body& body) { return run(GenericRequest::make(asset, body)); }
  Shape* add(Shape* parent, const std::wstring& name, Shape::EKind kind = Shape::eGroup,
             const std::vector<double>& numbers = {0, 0, 0, 0}) {
    // The body of the request sets this. It stays null if the body doesn't run.
    Shape* shape = nullptr;
    EXPECT_TRUE(edit([&](Status&) { shape = Shape::add(segment, parent, name, kind, numbers); }));
    return shape;
  }
  void remove(Shape* shape) { EXPECT_TRUE(run(RequestPtr(shape->provideDeleteRequest(shape->path())))); }

  static std::string textOf(Shape* shape) { return Utility::getPathTextFromObjectPath(shape->path()); }
  static StrongRef<LogicalSelection> select(Shape* shape) { return LogicalSelection::make(shape->path()); }
  // Gives null when the text leads to no object in the segment.
  StrongRef<LogicalSelection> select(const std::string& text) const {
    ObjectPath path;
    return Utility::getObjectPathFromPathText(segment, text, path) ? LogicalSelection::make(path) : nullptr;
  }

  // Lists all shapes, as in "a(b c) d".
  std::string tree() const {
    std::vector<StrongRef<Entity>> roots;
    segment->rootEntities(roots);
    return tree({roots.begin(), roots.end()});
  }
  static std::string tree(const std::vector<StrongRef<Shape>>& shapes) {
    std::string text;
    for (const StrongRef<Shape>& shape : shapes) {
      // A root that is no shape arrives here as null.
      if (!shape) continue;
      text += (text.empty() ? "" : " ") + ToHString(shape->renameText());
      if (!shape->children().empty()) text += "(" + tree(shape->children()) + ")";
    }
    return text;
  }

  TemporaryFolder folder;
  Document* document = nullptr;
  Asset* asset = nullptr;
  Segment* segment = nullptr;
  PickedSet picked;
};
}
