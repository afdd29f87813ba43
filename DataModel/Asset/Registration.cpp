/*
 * Sets up the asset part of the program in one call to registerAsset(): interface entries,
 * metatypes, unit tests and text commands. Nearly all of them are function-local statics whose
 * constructors do the work. So each is constructed when control first passes it, a second call
 * constructs nothing again, and the objects live until the process exits.
 */
#include "DataModel/Registration.h"

#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetSettings.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Samples/PersonA.h"
#include "DataModel/Asset/TextCommands/TextCmdAssetMgt.h"
#include "DataModel/Asset/TextCommands/TextCmdPAsset.h"
#include "DataModel/Asset/UnitTests/AssetUnitTests.h"

namespace Qv {
namespace {
// Statics are destroyed in the reverse order of their construction. The group comes first here, so
// it outlives its commands at exit.
void registerPAssetCommands() {
  static TextCommandSubjectAreaPAsset area;
  static TextCmdPAssetProperties properties;
  static TextCmdPAssetSetProperties setProperties;
  static TextCmdPAssetRootIds rootIds;
  static TextCmdPAssetRoots roots;
  static TextCmdPAssetEntityIds entityIds;
  static TextCmdPAssetSetCurrent setCurrent;
  static TextCmdPAssetGetCurrent getCurrent;
  static TextCmdPAssetClearCurrent clearCurrent;
  static TextCmdPAssetCreate create;
}
}

void registerAsset() {
  static InterfaceRegister adapter("Qv::AssetAdapter", &AssetAdapter::queryInterfaceOrGetInterfaces);
  static InterfaceRegister settings("Qv::AssetSettings", &AssetSettings::queryInterfaceOrGetInterfaces);
  // The result is dropped. The call is made for its effect, so that the factory exists before its
  // interface is registered.
  AssetTypeSerializableObjectFactory::singleton();
  static InterfaceRegister factory("AssetTypeSerializableObjectFactory",
                                   &AssetTypeSerializableObjectFactory::queryInterfaceOrGetInterfaces);
  static InterfaceRegister type("Qv::AssetType", &AssetType::queryInterfaceOrGetInterfaces);
  // These two calls also run only for their effect, and no variable keeps what they return.
  AssetSettings::s_metaType();
  PersonA::s_metaType();
  static TestCloseAllUnreferencedAssetsUnitTest closeAllUnreferencedAssets;
  static TestCrossAssetReferenceUnitTest crossAssetReference;
  static TestTestSpecificSegmentLoad specificSegmentLoad;
  static TestTriggerXAssetRefEventUnitTest triggerXAssetRefEvent;
  static TestcyclicCrossAssetReferenceUnitTestBinary cyclicReferenceBinary;
  static TestcyclicCrossAssetReferenceUnitTestXML cyclicReferenceXml;
  static TextCommandSubjectAreaAssetMgt assetMgt;
  static TextCmdAssetMgtCopy copy;
  static TextCmdAssetMgtCreate create;
  static TextCmdAssetMgtDelete erase;
  static TextCmdAssetMgtRename rename;
  static TextCmdAssetMgtAssetTypes assetTypes;
  static TextCmdAssetMgtCloseUnreferencedAssets closeUnreferencedAssets;
  static TextCmdAssetMgtUnhidden unhidden;
  registerPAssetCommands();
  static TextCommandSubjectAreaAssetType assetType;
  static TextCmdAssetMgtdisallowMigration disallowMigration;
  static TextCmdAssetMgtallowMigration allowMigration;
  static TextCmdAssetMgtMove move;
}
}
