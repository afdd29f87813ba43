/*
 * Supplies the default module names, one string each for all kinds of declarations. The strings
 * are made at the first call and never destroyed, so the references stay valid even while other
 * static objects are torn down.
 */
#include "DataModel/Migration/MigrationInfo.h"

namespace Qv {
namespace {
const std::string& applicationModule() {
  static const auto& name = *new std::string("Application");
  return name;
}
const std::string& serverModule() {
  static const auto& name = *new std::string("Server");
  return name;
}
}

const std::string& AssetMigrationInfo::appModuleName() { return applicationModule(); }
const std::string& AssetMigrationInfo::serverModuleName() { return serverModule(); }
const std::string& SegmentMigrationInfo::appModuleName() { return applicationModule(); }
const std::string& SegmentMigrationInfo::serverModuleName() { return serverModule(); }
const std::string& DocumentMigrationInfo::appModuleName() { return applicationModule(); }
}
