/*
 * Works out at construction which export choices a document offers, from a feature flag,
 * IConfigMemberUtil and the user's option. Later changes to the document don't reach the object.
 * Only the feature flag is asked again, whenever exportAsConfiguredDesigns is read.
 */
#include "DataModel/Utility/DConfigExportOptions.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "Platform/Base/Strings.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
DConfigExportOptions::DConfigExportOptions(Document* document) {
  if (!document) return;
  IConfigMemberUtil* const members = IConfigMemberUtil::get();
  const bool enabled = Utility::isConfigurationsExportConfigurableAssemblyEnabled();
  m_bConfiguredDesign = document->isConfiguredDesign(true);
  m_bAllowExportAsConfigured = enabled && members->containsReferencedConfigurations(document);
  m_bExportAsConfigured =
      m_bAllowExportAsConfigured &&
      DConfigOptionGroup::configuredDesignChoice() == DConfigOptionGroup::exportConfiguredCompsAsConfiguredDesigns();
  // The fields above also matter for a design that merely references configured ones. Those below
  // describe a configured design itself and otherwise keep their defaults.
  if (!m_bConfiguredDesign) return;

  m_bNested = members->hasNestedConfig(document);
  // Nesting blocks the export only while the feature is off.
  m_bDisableExportForNested = !enabled && m_bNested;
  m_bSimGenData = members->hasConfigSimGenData(document);
  m_bMfgData = members->hasConfigMfgData(document);
  m_bDistributed = Utility::isDistributedDesign(document);
  m_activeConfigurationName = members->getActiveConfigurationName(document->activeAsset());
  // Without a name from the configuration, one is composed from the factory's name. With the
  // default text, a factory called Bracket gives "Active Configuration Bracket"; the space at the
  // end of that text separates the two.
  if (m_activeConfigurationName.empty())
    m_activeConfigurationName =
        StringTable::getLocalizedString("QvDataModel", "ConfigurationExportDefaultName", "Active Configuration ") +
        DocumentMetaDataMgr::get()->factoryName(document->path());
}

// The setter stores whatever it is given, so the feature flag has to be applied here.
bool DConfigExportOptions::exportAsConfiguredDesigns() const {
  return m_bExportAsConfigured && Utility::isConfigurationsExportConfigurableAssemblyEnabled();
}

bool DConfigExportOptions::operator==(const DConfigExportOptions& other) const {
  return m_bConfiguredDesign == other.m_bConfiguredDesign &&
         m_activeConfigurationName == other.m_activeConfigurationName &&
         m_bDisableExportForNested == other.m_bDisableExportForNested && m_bSimGenData == other.m_bSimGenData &&
         m_bExportAsConfigured == other.m_bExportAsConfigured && m_eExportType == other.m_eExportType &&
         m_bAllowExportAsConfigured == other.m_bAllowExportAsConfigured;
}
}
