#pragma once
#include <map>
#include <string>
#include <unordered_set>
#include <vector>

namespace Qv {
class Translator;

// Tells the file dialogs of import and export which filters to offer, and which translator handles a file. It knows no
// translator until recognize has been called.
class TranslatorFileRecognizer {
public:
  TranslatorFileRecognizer() = default;
  // An empty asset type stands for any type. Without `exportMode`, the translators are importers.
  TranslatorFileRecognizer(const std::string& assetType, bool exportMode)
      : m_assetType(assetType), m_bExportMode(exportMode) {}
  virtual ~TranslatorFileRecognizer();

  void fileFilterSeparator(const std::wstring& separator) { m_separator = separator; }  // call this before recognize()
  void fileFilterGroups(bool groups) { m_bFileFilterGroups = groups; }                  // has no effect

  // Selects the translators among those of the add-in manager. Only the first call does anything.
  void recognize(const std::unordered_set<std::string>& excludedTranslatorIds);
  bool recognized() const { return m_bRecognized; }
  bool hasAvailableTranslator() const { return !m_translators.empty(); }

  // The translators' descriptions and their patterns. For an export they leave out formats that no dialog offers.
  const std::wstring& fileFilter() const { return m_fileFilter; }
  const std::wstring& fileExtensions() const { return m_fileExtensions; }
  std::wstring individualFilter() const;  // the descriptions of all of them

  // The first translator for the file's extension, in any letter case. A version number at the end is ignored, as in
  // "part.prt.3". An importer is activated and must also accept the file. Null when there is none.
  Translator* translator(const std::wstring& filePath) const;

private:
  void initializeTranslators(const std::unordered_set<std::string>& excluded);
  void initializeFilters();

  std::map<std::wstring, std::vector<Translator*>> m_byExtension;  // the keys are in lower case
  std::vector<Translator*> m_translators;                          // not owned
  std::string m_assetType;
  bool m_bExportMode = false;
  bool m_bRecognized = false;
  bool m_bFileFilterGroups = true;
  std::wstring m_fileFilter;
  std::wstring m_fileExtensions;
  std::wstring m_separator = L";;";
};
}
