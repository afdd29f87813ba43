#pragma once
// The registry of blob serializers. It doesn't own them. It has no lock, so register and destroy serializers only while
// no blob is loaded.
#include <map>
#include <string>

namespace Qv {
class BlobSerializer;
class UniqueString;

class BlobMgr {
public:
  static BlobMgr* get();
  // Null, after an alert, when no serializer has this identifier.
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
