#pragma once
// Answers questions about configured designs. Such a design, the factory, has a table of configurations and generates a
// member document for each row. The functions here answer as if there were no configured designs.
#include "DataModel/Utility/ConfigGeneration.h"
#include "Platform/Graph/Cloud.h"

#include <memory>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Qv {
class Asset;
class JSONNode;
class LinkInfo;

struct ConfigOODResult {
  bool isUpToDate = true;  // when false, a link to the member reports itself as out of date
  std::uint32_t latestVersion = 0;
  bool needsGeneration = false;
};

// The application derives its implementation and makes one object. The library calls this object until it is destroyed,
// also on worker threads. When there are several, the newest one is called, but never a copy.
class IConfigMemberUtil {
public:
  static IConfigMemberUtil* get();  // never null
  IConfigMemberUtil();
  IConfigMemberUtil(const IConfigMemberUtil&) = default;
  IConfigMemberUtil& operator=(const IConfigMemberUtil&) = default;
  virtual ~IConfigMemberUtil();

  struct DesignWithDrawings;  // the application defines it
  struct MemberOpenInfo {
    std::wstring path;
    std::wstring rowId;
    bool opensFactory = false;
    Status status;
  };
  using Text = const std::wstring&;
  using Id = const std::string&;
  using CloudFile = CloudService::CloudFile;
  using TextAndStatus = std::pair<std::wstring, Status>;
  using Referrers = std::vector<std::pair<std::wstring, std::unordered_set<std::wstring>>>;

  // Whether the document is a member that was opened for editing in the context of an assembly. False for null.
  bool isGeneratedConfig(Document*) const;

  // ---- What a document is ----
  virtual bool isConfigurationDesign(const Document&, bool) { return false; }
  virtual bool isNewConfiguration(const Document&, Text) { return false; }
  virtual bool containsConfigurationData(Document*, bool*) { return false; }
  virtual bool containsReferencedConfigurations(Document*) const { return false; }
  virtual bool hasNestedConfig(const Document*) const { return false; }
  virtual bool hasConfigSimGenData(const Document*) const { return false; }
  virtual bool hasConfigMfgData(const Document*) const { return false; }
  virtual bool cannotPromoteForWrite(const Document&) { return false; }
  virtual std::pair<bool, bool> isStandardDesignConfiguredForReplaceAndUsed(const Asset*, const Asset*) { return {}; }
  virtual bool getConfigAnalyticInfo(const Document*, Analytics::ConfigAnalyticInfo*) { return false; }

  // ---- The active configuration ----
  virtual std::wstring getActiveConfigurationName(const Asset*) { return {}; }
  virtual std::wstring getActiveConfigurationLineageUrn(const Asset*) { return {}; }
  virtual std::wstring getActiveConfigurationRowId(const Asset*) { return {}; }
  virtual void activateFactoryRow(Document*, Text, Status&) {}
  virtual bool saveActiveConfigurationToLocal(Document*, Text) { return false; }

  // ---- From a factory to its members ----
  virtual ConfigGenerationResult getConfigurationFile(const ConfigGenerationContext&) { return {}; }
  virtual TextAndStatus getConfigurationFile(const Document*, Text, Document*) { return {}; }
  virtual TextAndStatus getMemberFileByFactory(const Document*, Text) { return {}; }
  virtual TextAndStatus getMemberFileByFactory(Text, Text, Text, const ConfigGenerationType&, const Document*,
                                               const std::wstring*) {
    return {};
  }
  virtual TextAndStatus getLatestMemberDocPathByMemberLineage(Text) { return {}; }
  virtual TextAndStatus getVersionMemberDocPath(Text) { return {}; }
  virtual std::wstring getMemberLineageUrn(Text, Text) { return {}; }
  virtual std::wstring getMemberVersionUrn(Text, Text) { return {}; }
  virtual bool getFirstConfigurationUrl(Text, std::wstring&) { return false; }
  virtual std::shared_ptr<CloudBrowser::Folder> getConfigFolder(Text, bool, Id) { return {}; }
  virtual std::pair<Document*, Status> generateMemberDocument(Document*, const std::shared_ptr<CloudFile>&) {
    return {};
  }
  virtual Status getMemberJobStatus(Id, Id, Id, JSONNode&, Id) { return {}; }
  // True when the status says that the user has cancelled a generation. Then it needs no report.
  virtual bool isGenerationCancellationStatus(const Status&) const { return false; }
  virtual void createConfigurationPlaceholders(Text) {}
  virtual void createConfigurationPlaceholdersForImport(Text) {}

  // ---- From a member to its factory ----
  virtual TextAndStatus getFactoryVersionByMemberVersion(Text, Text, bool, bool) { return {}; }
  virtual std::wstring getConfigDesignVersionUrnFromConfigMember(Text /*path*/, bool) { return {}; }
  virtual bool getConfigDesignInfoFromConfigMember(Text, std::wstring&, std::wstring&) { return false; }
  virtual bool getLinkedFactoryLineageUrl(const LinkInfo*, std::wstring&) { return false; }
  virtual bool populateConfigDesignLineageForMember(WIPFileMetaData&, bool*) { return false; }
  virtual bool populateConfigDesignLineageForMember(Text) { return false; }

  // Members and their users. Of the two forms of isConfigMemberOOD, the one with a text calls the other.
  virtual ConfigOODResult isConfigMemberOOD(const UrnOrPath&, bool) { return {}; }
  virtual ConfigOODResult isConfigMemberOOD(Text member, bool flag) {
    return isConfigMemberOOD(UrnOrPath(member), flag);
  }
  virtual ConfigOODResult isConfigMemberOOD(std::shared_ptr<CloudFile>, bool) { return {}; }
  virtual bool allowMemberOpen(const Document&) { return false; }
  virtual MemberOpenInfo getMemberOpenInfo(const CloudFile&, bool) { return {}; }
  virtual bool isPreCDVersionOfConfigMember(CloudFile*) { return false; }
  virtual bool getMemberRefingDocs(Text, const std::vector<std::wstring>&, Referrers&) { return false; }
  virtual bool getMemberRefingWorkspaces(const Document*, const std::vector<std::wstring>&, Referrers&) {
    return false;
  }

  // ---- Saving and converting ----
  virtual ConfigSaveState saveState(const Document&, bool) { return {}; }
  virtual void resolveSaveState(const Document&, ConfigSaveState) {}
  virtual bool getConfigDesignSaveAsMapping(Id, std::string&, std::string&, std::vector<std::string>&,
                                            std::vector<DesignWithDrawings>&) {
    return false;
  }
  virtual void clearConfigDesignSaveAsMapping() {}
  virtual bool getConfigRowRemovalStatus(Id, Id) { return false; }
  virtual void clearConfigRowRemovalStatus(Id) {}
  virtual bool convertedToConfigurationOnCloud(Text) { return false; }
  virtual void handleConversion(Text) {}

  // ---- Product data ----
  virtual bool pimConfigDataExists(Text) const { return false; }
  virtual void movePIMConfigAssetData(Text, Text) {}
  virtual void cleanUpPIMConfigAssetData(Text) {}
};
}
