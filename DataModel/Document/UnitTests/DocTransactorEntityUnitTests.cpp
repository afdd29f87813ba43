#include "DataModel/Document/UnitTests/DocTransactorEntityUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/Lock.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Base/OS.h"
#include "Platform/Commands/TestFiles.h"

namespace Qv {
void TestAddToRefdRWDocChainUnitTest::run() {
  const SilentAssetScope silent;
  UnitTestUtils utils(this, false);
  Document* const parentDoc = utils.createServerDocument(L"parent/path", 1, /*withSample*/ true);
  if (!QV_ASSERT(parentDoc)) return;
  parentDoc->impl()->docTransactorEntity(
      DocTransactorEntity::create(parentDoc->asset(0u)->segment(SegmentType::eDesign)));
  const PassiveRef<DocTransactorEntity> transactor(parentDoc->impl()->docTransactorEntity());
  if (!QV_ASSERT(transactor)) return;

  const auto addAndRemove = [&](Document* child) {
    child->impl()->contextDocumentForRWOpen(parentDoc);
    transactor->addToRefdRWDocChain(child, parentDoc);
    transactor->removeFromRefdRWDocChain(child, parentDoc);
    QV_ASSERT(transactor->refdRWDocChains().empty());
  };
  const auto saveAsCopy = [&](Document* child, const std::wstring& name) {
    const TestScratchFile file(LinkUtility::xRefFolderName + (L"/0/" + name), /*startClean*/ true, false);
    child->impl()->originalPath(L"original/path");
    child->impl()->path(file, /*dirtying*/ true);
    // Without this, the save would move the document out of that folder.
    child->impl()->contextDocumentForRWOpen(parentDoc);
    utils.saveDocument(child);
  };

  Document* const childDoc = utils.createServerDocument(L"", 1, /*withSample*/ true);
  if (!QV_ASSERT(childDoc)) return;
  saveAsCopy(childDoc, L"child.zip");
  addAndRemove(childDoc);

  Document* const childReadOnlyDoc = utils.createServerDocument(L"", 1, /*withSample*/ true);
  if (!QV_ASSERT(childReadOnlyDoc)) return;
  saveAsCopy(childReadOnlyDoc, L"childReadOnly.zip");
  OS::platformMakeReadOnly(childReadOnlyDoc->path());
  childReadOnlyDoc->updateReadOnlyFlag();
  addAndRemove(childReadOnlyDoc);

  Document* const childNotOnDiskDoc = utils.createServerDocument(L"", 1, /*withSample*/ true);
  const Lock<Document> lock(childNotOnDiskDoc);
  if (QV_ASSERT(childNotOnDiskDoc)) addAndRemove(childNotOnDiskDoc);
}
}
