/*
 * Maps identifiers to serializers in one registry for the whole process. Serializers enter and
 * leave it themselves, as the registering methods are open only to them.
 */
#include "DataModel/Blob/BlobMgr.h"

#include "DataModel/Blob/BlobSerializer.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/UniqueString.h"

namespace Qv {
BlobMgr* BlobMgr::get() {
  static BlobMgr mgr;
  return &mgr;
}

const BlobSerializer* BlobMgr::blobSerializer(const std::string& identifier) const {
  // Looking up without creating keeps unknown identifiers out of the string table. They become
  // null, which the other overload reports as not found.
  return blobSerializer(UniqueString::find(identifier, /*create*/ false));
}

const BlobSerializer* BlobMgr::blobSerializer(const UniqueString* identifier) const {
  const auto found = m_serializers.find(identifier);
  if (QV_CHECK(found != m_serializers.end(), "false")) return found->second;
  AppLogMgr::appLogEx(AppLogMgr::eFailure,
                      "Could not find blob serializer for identifier: " + (identifier ? identifier->name() : ""),
                      "Qv::BlobMgr::blobSerializer");
  return nullptr;
}

void BlobMgr::registerSerializer(const BlobSerializer* serializer) {
  // emplace() never replaces an entry, so the first serializer stays and a duplicate raises an
  // alert.
  QV_CHECK(m_serializers.emplace(serializer->identifier(), serializer).second, "res.second");
}

void BlobMgr::registerSerializer(const UniqueString* identifier, const BlobSerializer* serializer) {
  // Here a taken identifier is skipped silently.
  m_serializers.emplace(identifier, serializer);
}

void BlobMgr::unregisterSerializer(const BlobSerializer* serializer) {
  // Searches by value, since one serializer can be registered under several identifiers.
  std::erase_if(m_serializers, [&](const auto& entry) { return entry.second == serializer; });
}
}
