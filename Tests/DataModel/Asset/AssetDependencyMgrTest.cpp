/*
 * Drives three documents through one long table of events and compares, after each event, the
 * documents that AssetDependencyMgr names as referrers of the bolt with the expected set. The rows
 * build on each other: each starts from the references, assets and undo history that the earlier
 * rows left, so a row can't be moved or dropped alone. The lambdas above the table make
 * references, wrap changes in a transaction of the top document, and try to refer to a target
 * while it ends.
 */
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/Document/Listener.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"

#include <functional>

namespace Qv {
using AssetDependencyMgrTest = LinkedDocumentsTest;

TEST_F(AssetDependencyMgrTest, ADocumentKnowsItsReferrersThroughAllThatHappensToTheirAssets) {
  for (const char* const name : {"bolt", "side", "top"}) make(name);
  Document *const bolt = open("bolt"), *const side = open("side"), *const top = open("top");
  bolt->addLock(L"window");  // without this lock, the bolt would close with its last reference
  Asset *const first = bolt->asset(0u), *const second = createAsset(bolt, L"Second"), *const user = top->asset(0u);
  const auto refer = [](Asset* from, Asset* to) {
    EXPECT_TRUE(from->addAssetRef(to, ELinkType::eRequired, EPathType::eRelative));
  };
  // Just the top document gets a transaction, so the undo and redo rows below act on the last
  // change that went through here.
  const auto transact = [&](const std::function<void()>& change) {
    top->transactionMgr()->start(L"Change");
    change();
    top->transactionMgr()->commit();
  };
  // Lets the target end, while a receiver of that event tries to refer to it.
  const auto referWhile = [&](const std::string& event, Asset* target, const std::function<void()>& end) {
    // The event arrives while the target is on its way out. A reference accepted then would leave
    // the top document listed as a referrer of something that is gone.
    const Listener listener([&](const std::string& told) {
      if (told == event) {
        EXPECT_FALSE(user->addAssetRef(target, ELinkType::eRequired, EPathType::eRelative));
      }
    });
    end();
  };
  Status status;
  // The forced removal drops both uses of the first asset at once, yet the top document stays a
  // referrer through the second asset.
  const struct {
    const char* what;
    std::function<void()> happens;
    // The bolt itself belongs to this set as long as one of its own assets refers to another.
    AssetDependencyMgr::Documents referrers;
  } events[] = {
      // A redo may bring the asset back.
      {"a reference inside", [&] { refer(first, second); }, {bolt}},
      {"one from outside", [&] { refer(user, first); }, {bolt, top}},
      {"a second use of it", [&] { refer(user, first); }, {bolt, top}},
      {"one to another asset", [&] { refer(user, second); }, {bolt, top}},
      {"the first one goes", [&] { user->removeAssetRef(user->xAssetRef(first), /*force*/ true); }, {bolt, top}},
      {"the other one too", [&] { user->removeAssetRef(second); }, {bolt}},
      {"one from a new asset", [&] { transact([&] { refer(createAsset(top, L"New"), second); }); }, {bolt, top}},
      {"its creation is undone", [&] { top->transactionMgr()->undo(); }, {bolt, top}},
      {"and redone", [&] { top->transactionMgr()->redo(); }, {bolt, top}},
      {"it is deleted", [&] { transact([&] { top->asset(L"New")->markForDelete(status); }); }, {bolt, top}},
      {"and comes back", [&] { top->transactionMgr()->undo(); }, {bolt, top}},
      {"it is copied",
       [&] {
         // The copied asset keeps its reference to the bolt's second asset, which lies outside the
         // copy, and this makes the side document a referrer.
         DocumentMgr::get()->copyAssetsToDocument({top->asset(L"New")}, side, status, /*includeHidden*/ false,
                                                  /*dropXAssetRefsOutsideCopy*/ false,
                                                  /*copyBackReferenceLinks*/ false, nullptr);
       },
       {bolt, side, top}},
      {"it is erased", [&] { top->asset(L"New")->erase(status); }, {bolt, side}},
      {"the target is deleted", [&] { second->markForDelete(status); }, {bolt, side}},
      {"another one is erased",
       [&] {
         // A fresh asset is used up here, so the expected set stays the same if the late reference
         // is refused.
         Asset* const third = createAsset(bolt, L"Third");
         referWhile("assetClosing", third, [&] { third->erase(status); });
       },
       {bolt, side}},
      {"the copy's document closes",
       [&] { referWhile("documentClosed", side->asset(0u), [&] { side->close(); }); },
       {bolt}},
      {"the reference inside goes", [&] { first->clearAssetRefs(); }, {}},
  };
  for (const auto& [what, happens, referrers] : events) {
    SCOPED_TRACE(what);
    happens();
    EXPECT_EQ(AssetDependencyMgr::get().reffingDocuments(bolt, /*all*/ false), referrers);
    // The bolt's own entry doesn't count as outside: {bolt, top} gives 2 > 1, {bolt} gives 1 > 1,
    // and the empty set 0 > 0.
    EXPECT_EQ(AssetDependencyMgr::get().isReferencedFromOutside(bolt), referrers.size() > referrers.count(bolt));
  }
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  bolt->releaseLock(L"window");
}
}
