#pragma once
// Documents for tests. A test fails when anything is left in memory after its documents are closed.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/Status.h"
#include "Tests/Alerts.h"

#include <functional>
#include <gtest/gtest.h>
#include <map>

namespace Qv {
// Called with the name of each hook that the library calls of the add-in and the adapters of these documents.
inline std::function<void(const std::string& hook)> g_onAddInHook;

class DocumentsTest : public testing::Test {
protected:
  DocumentsTest();
  ~DocumentsTest() override;

  static AssetType* assetType();  // its assets get an adapter and the default segments
  static Document* createDocument();
  static Asset* createAsset(Document*, const std::wstring& name);

private:
  using Counts = std::map<std::string, int>;
  static Counts liveObjects();
  const Counts m_liveBefore;
};
}
