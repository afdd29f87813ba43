#pragma once
// Open or make the fixed parts of a package folder. A missing part or folder gives null.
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
  IBinaryWriteStream* createManifestStream();  // removes the XML manifest: a folder has one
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
  explicit DocManifestStreamCreator(Document*);  // the root of its package
  explicit DocManifestStreamCreator(ZipFolder* folder) : m_pFolder(folder) {}
  ZipFolder* folder() override { return m_pFolder; }

private:
  ZipFolder* const m_pFolder;
};

class AssetManifestStreamCreator : public IManifestStreamCreator {
public:
  explicit AssetManifestStreamCreator(Asset*);  // its folder in the package being written or read
  explicit AssetManifestStreamCreator(ZipFolder* folder) : m_pFolder(folder) {}
  ZipFolder* folder() override { return m_pFolder; }

private:
  ZipFolder* const m_pFolder;
};
}
