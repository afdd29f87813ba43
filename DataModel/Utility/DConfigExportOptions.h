#pragma once
#include <cstdint>
#include <string>

namespace Qv {
class Document;

// The options of exporting a design that is configured, or that references configured ones.
class DConfigExportOptions {
public:
  enum class ExportType : std::uint32_t {};  // the application gives the values; 0 is the default

  DConfigExportOptions() = default;
  // Asks IConfigMemberUtil about the document. Null gives the default options.
  explicit DConfigExportOptions(Document*);

  bool isConfiguredDesign() const { return m_bConfiguredDesign; }
  bool isNestedConfiguredDesign() const { return m_bNested; }
  bool isDistributedCD() const { return m_bDistributed; }
  const std::wstring& activeConfigurationName() const { return m_activeConfigurationName; }
  bool disableExportForNestedCDs() const { return m_bDisableExportForNested; }
  bool hasConfigSimGenData() const { return m_bSimGenData; }
  bool hasConfigMfgData() const { return m_bMfgData; }
  bool allowExportAsConfiguredDesigns() const { return m_bAllowExportAsConfigured; }
  // Returns false while the feature of exporting configurable assemblies is off, whatever was set.
  bool exportAsConfiguredDesigns() const;
  void exportAsConfiguredDesigns(bool asConfigured) { m_bExportAsConfigured = asConfigured; }
  ExportType exportType() const { return m_eExportType; }
  void exportType(const ExportType& type) { m_eExportType = type; }

  // Ignores whether the designs are nested, are distributed or have manufacturing data.
  bool operator==(const DConfigExportOptions&) const;

private:
  bool m_bConfiguredDesign = false;
  bool m_bNested = false;
  std::wstring m_activeConfigurationName;
  bool m_bDisableExportForNested = false;
  bool m_bSimGenData = false;
  bool m_bMfgData = false;
  bool m_bExportAsConfigured = false;
  bool m_bAllowExportAsConfigured = false;
  bool m_bDistributed = false;
  ExportType m_eExportType{};
};
}
