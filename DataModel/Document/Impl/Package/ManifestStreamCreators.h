#pragma once
// Open or make the manifest, the properties and the redirections in a package folder. Null when the part or the folder
// doesn't exist.
#include <string>

namespace Qv {
class Asset;
class Document;
class IBinaryReadStream;
class IBinaryWriteStream;
class ZipFolder;

class IManifestStreamCreator {
public:
  virtual ~IManifestStreamCreator();
  virtual ZipFolder* folder() = 0;

  IBinaryReadStream* openManifestStream();
  IBinaryWriteStream* createManifestStream();  // also removes the XML manifest, since a folder has only one manifest
  IBinaryReadStream* openPropertyStream();
  IBinaryWriteStream* createPropertyStream();
  IBinaryReadStream* openRedirectionsStream();
  static const std::wstring& manifestFileName();
  static constexpr const wchar_t* propertiesFileName = L"Properties.dat";
  static constexpr const wchar_t* redirectionsFileName = L"RedirectionsStream.dat";

private:
  IBinaryReadStream* open(const std::wstring& name);
  IBinaryWriteStream* create(const std::wstring& name);
};

class DocManifestStreamCreator : public IManifestStreamCreator {
public:
  explicit DocManifestStreamCreator(Document*);  // uses the root of the document's package
  explicit DocManifestStreamCreator(ZipFolder* folder) : m_pFolder(folder) {}
  ZipFolder* folder() override { return m_pFolder; }

private:
  ZipFolder* const m_pFolder;
};

class AssetManifestStreamCreator : public IManifestStreamCreator {
public:
  explicit AssetManifestStreamCreator(Asset*);  // uses the asset's folder in the package that is being written or read
  explicit AssetManifestStreamCreator(ZipFolder* folder) : m_pFolder(folder) {}
  ZipFolder* folder() override { return m_pFolder; }

private:
  ZipFolder* const m_pFolder;
};
}
