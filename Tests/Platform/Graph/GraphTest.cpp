#include "Platform/Graph/Geometry.h"
#include "Platform/Graph/GraphServices.h"

#include <gtest/gtest.h>

using namespace Qv;
namespace {
TEST(VersionPluginsService, OnlyKnownNewerVersionsMakeADocumentOld) {
  VersionPluginsService versions;
  versions.updateCacheMap("urn:a:dm.lineage:X", 4, 0);
  versions.updateCacheMap("urn:a:dm.lineage:X", 3, 0);
  using enum EOutOfDateType;
  for (const auto& [urn, state, isTip] :
       {std::tuple("urn:a:fs.file:vf.X?version=3", eOutOfDate, false),
        std::tuple("urn:a:fs.file:vf.X?version=4", eUpToDate, true), std::tuple("urn:a:fs.file:vf.X", eUnknown, true),
        std::tuple("urn:a:fs.file:vf.X?version=3a", eUnknown, true),
        std::tuple("urn:a:fs.file:vf.Y?version=1", eUnknown, true), std::tuple("", eUnknown, true)}) {
    EXPECT_EQ(versions.isOutOfDate(urn), state) << urn;
    EXPECT_EQ(versions.isCloudTip(urn), isTip) << urn;
  }
}

TEST(Geometry, TransformsActFromTheLeafOutwards) {
  TqGeMatrix3d turn, move, path;
  turn.setCoordSystem(TqGePoint3d::kOrigin, TqGeVector3d::kYAxis, -TqGeVector3d::kXAxis, TqGeVector3d::kZAxis);
  move.setCoordSystem({10, 0, 0}, TqGeVector3d::kXAxis, TqGeVector3d::kYAxis, TqGeVector3d::kZAxis);
  Utility::push_back(path, move);  // the outermost object first
  Utility::push_back(path, turn);
  EXPECT_EQ(Utility::debugString(Utility::transformToWorld({1, 2, 3.5}, path)), L"(8, 1, 3.5)");
  EXPECT_TRUE((path * TqGeVector3d::kXAxis).isEqualTo(TqGeVector3d::kYAxis));
}
}
