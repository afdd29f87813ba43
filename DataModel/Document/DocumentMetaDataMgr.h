#pragma once
// Gives the library what the application knows about document files: cloud identity, versions, properties, and the file
// cache. The application derives its own class from this one. The first instance that is made is used. Without one,
// nothing is known about any file.
#include "Platform/Graph/Cloud.h"

#include <string>

namespace Qv {
class LinkInfo;

class DocumentMetaDataMgr {
public:
  static DocumentMetaDataMgr* get();
  DocumentMetaDataMgr();
  virtual ~DocumentMetaDataMgr();
  DocumentMetaDataMgr(const DocumentMetaDataMgr&) = delete;
  DocumentMetaDataMgr& operator=(const DocumentMetaDataMgr&) = delete;

  // The property that marks a file whose product data is the single source of truth.
  static inline const std::string PROP_PIM_SOURCE_OF_TRUTH = "pimSourceOfTruth";
  static inline const std::string VALUE_PIM_SOURCE_OF_TRUTH = "1";

  using Path = const std::wstring&;  // the path of a document file
  // Questions with the answer yes or no
  virtual bool isCloudFile(Path) const { return false; }
  virtual bool isConfigMember(Path) const { return false; }
  virtual bool isConfiguredDesign(Path) const { return false; }
  virtual bool isImportWithPIMData(Path) const { return false; }
  virtual bool isNonOrvidaCADFile(Path) const { return false; }
  virtual bool isPIMCancelSaveApplicableFile(Path) const { return false; }
  virtual bool isPIMEliminateMigrationApplicableFile(Path) const { return false; }
  virtual bool isPIMFallbackToServiceSaveApplicableFile(Path) const { return false; }
  virtual bool isPIMResilienceApplicableFile(Path) const { return false; }
  virtual bool isPIMSingleSourceOfTruthFile(Path) const { return false; }
  virtual bool isReadOnly(Path) const { return false; }
  virtual bool removeLocalCacheByDelete(Path, bool) { return false; }

  // Identity, versions and places. The result is empty when they are unknown.
  virtual std::wstring configRowID(Path) const { return {}; }
  virtual std::wstring contextFlag(Path) const { return {}; }
  virtual std::wstring factoryLineageUrl(Path) const { return {}; }
  virtual std::wstring factoryLocalPath(Path) const { return {}; }
  virtual std::wstring factoryName(Path) const { return {}; }
  virtual std::wstring fileName(Path) const { return {}; }
  virtual std::wstring fileVersion(Path) const { return {}; }
  virtual std::wstring lineageId(Path) const { return {}; }
  virtual std::wstring lineageUri(Path) const { return {}; }
  virtual std::wstring metaDataFilePath(Path) const { return {}; }
  virtual std::wstring parentFolderUrn(Path) const { return {}; }
  virtual std::wstring projectId(Path) const { return {}; }
  virtual std::wstring projectName(Path) const { return {}; }
  virtual std::wstring versionUri(Path) const { return {}; }
  virtual std::wstring fileCacheDirectory() const { return {}; }
  virtual std::wstring designFilePath(Path path) const { return path; }
  virtual std::wstring convertVersionUriToWipV3(const std::wstring& uri) const { return uri; }
  virtual std::string documentType(Path) const { return {}; }
  virtual unsigned localFileVersion(Path) const { return 0; }
  virtual NonOrvidaDocumentType nonOrvidaCADFileType(Path) const { return NonOrvidaDocumentType(0); }
  virtual std::string nonOrvidaCADFileMimeType(Path) const { return {}; }

  // ---- Properties ----
  virtual std::string property(Path, const std::string& /*key*/) const { return {}; }
  virtual std::string customProperty(Path, const std::string& /*key*/) const { return {}; }
  virtual std::string customLineageProperty(Path, const std::string& /*key*/) const { return {}; }
  virtual void property(Path, const std::string& /*key*/, const std::string& /*value*/, bool) {}
  virtual void customProperty(Path, const std::string& /*key*/, const std::string& /*value*/) {}
  virtual void customLineageProperty(Path, const std::string& /*key*/, const std::string& /*value*/) {}
  virtual void removeCustomProperties(Path) {}
  virtual void removeCustomPropertyWithValue(Path, const std::string& /*key*/, const std::string& /*value*/) {}
  virtual void registerCarryOverCustomProperty(const std::string& /*key*/) {}
  virtual void unRegisterCarryOverCustomProperty(const std::string& /*key*/) {}

  // ---- Changes of these data ----
  virtual void addContextFlag(Path, const std::wstring& /*flag*/) {}
  virtual void copyMetaDataFile(Path /*from*/, Path /*to*/) {}
  virtual void designFilePath(Path, const std::wstring& /*value*/) {}
  virtual void parentFolderUrn(Path, const std::wstring& /*urn*/) {}
  virtual void initLinkInfoFromDisk(Path, LinkInfo&) {}
  virtual void writeMetaData(Path, bool, bool) {}

private:
  struct Default {};
  // For the default instance. It isn't registered, since otherwise the application could not register its own.
  explicit DocumentMetaDataMgr(Default) {}
};
}
