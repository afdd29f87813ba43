#pragma once
// The registry of blob serializers. It owns none and has no lock: serializers come and go while no blob is loaded.
#include <map>
#include <string>

namespace Qv {
class BlobSerializer;
class UniqueString;

class BlobMgr {
public:
  static BlobMgr* get();
  // Null, after an alert, for an identifier that has no serializer.
  const BlobSerializer* blobSerializer(const std::string& identifier) const;
  const BlobSerializer* blobSerializer(const UniqueString* identifier) const;

private:
  friend class BlobSerializer;
  BlobMgr() = default;
  void registerSerializer(const BlobSerializer*);
  void registerSerializer(const UniqueString* identifier, const BlobSerializer*);
  void unregisterSerializer(const BlobSerializer*);

  std::map<const UniqueString*, const BlobSerializer*> m_serializers;
};
}
