#include "DataModel/Registration.h"

#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetSettings.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Samples/PersonA.h"
#include "DataModel/Asset/TextCommands/TextCmdAssetMgt.h"

namespace Qv {
void registerAsset() {
  static InterfaceRegister adapter("Qv::AssetAdapter", &AssetAdapter::queryInterfaceOrGetInterfaces);
  static InterfaceRegister settings("Qv::AssetSettings", &AssetSettings::queryInterfaceOrGetInterfaces);
  AssetTypeSerializableObjectFactory::singleton();
  static InterfaceRegister factory("AssetTypeSerializableObjectFactory",
                                   &AssetTypeSerializableObjectFactory::queryInterfaceOrGetInterfaces);
  static InterfaceRegister type("Qv::AssetType", &AssetType::queryInterfaceOrGetInterfaces);
  AssetSettings::staticMetaType();
  PersonA::staticMetaType();
  static TextCommandSubjectAreaAssetMgt assetMgt;
  static TextCmdAssetMgtCreate create;
}
}
