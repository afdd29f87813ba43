/*
 * Sifts the add-in manager's translators by asset type, direction and exclusions, and keeps what
 * passes in two forms. A map from extension to translators serves the choice for a file, and
 * joined texts serve the dialogs. Both are built together by recognize, and the queries only read
 * them.
 */
#include "DataModel/Utility/TranslatorFileRecognizer.h"

#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Objects/AddIn.h"

#include <boost/filesystem/path.hpp>

namespace Qv {
namespace {
bool isOfferedForExport(const std::wstring& pattern) {
  // The whole pattern is compared, so a list such as "*.stl;*.obj" equals none of these and is
  // offered.
  for (const wchar_t* const never : {L"*.stl", L"*.obj", L"*.3mf", L"*.sta", L"*.xml"})
    if (pattern == never) return false;
  return AddInMgr::isInternalBuild() || (pattern != L"*.spd" && pattern != L"*.svf");
}

std::wstring extensionWithoutPoint(const boost::filesystem::path& file) {
  // Erasing at position 0 is allowed in an empty text, so a file without an extension gives an
  // empty result.
  return file.extension().wstring().erase(0, 1);
}

// The extension that tells the format. Some programs append a version number to their files' names, so that is removed
// first.
std::wstring formatExtension(const boost::filesystem::path& file) {
  const boost::filesystem::path stem = file.stem();
  if (stem.empty()) return {};
  const std::wstring extension = extensionWithoutPoint(file);
  const bool isNumber = !extension.empty() && extension.find_first_not_of(L"0123456789") == std::wstring::npos;
  // For "part.prt.3" the stem "part.prt" still has an extension, so the result is "prt". For
  // "part.3" it has none, and "3" stays. Only one number is removed.
  return isNumber && stem.has_extension() ? extensionWithoutPoint(stem) : extension;
}

void append(std::wstring& list, const std::wstring& separator, const std::wstring& item) {
  if (!list.empty()) list += separator;
  list += item;
}
}

TranslatorFileRecognizer::~TranslatorFileRecognizer() = default;

void TranslatorFileRecognizer::recognize(const std::unordered_set<std::string>& excludedTranslatorIds) {
  if (m_bRecognized) return;
  initializeTranslators(excludedTranslatorIds);
  initializeFilters();
  // Set last, so that after an exception the next call starts again.
  m_bRecognized = true;
}

void TranslatorFileRecognizer::initializeTranslators(const std::unordered_set<std::string>& excluded) {
  m_byExtension.clear();  // an earlier call may have ended early, with a translator's exception
  m_translators.clear();
  for (const auto& [identifier, translator] : AddInMgr::get()->translators()) {
    if (!m_assetType.empty() && !translator->supportedAssetType(m_assetType)) continue;
    if (!(m_bExportMode ? translator->supportExport() : translator->supportImport())) continue;
    if (excluded.contains(translator->identifier())) continue;
    // The manager's order is kept within each list, and translator() prefers the earlier entry.
    for (const std::wstring& extension : translator->supportedExtensions())
      m_byExtension[foldedCase(extension)].push_back(translator);
    m_translators.push_back(translator);
  }
}

void TranslatorFileRecognizer::initializeFilters() {
  std::wstring descriptions, patterns;
  for (const Translator* const translator : m_translators) {
    const std::wstring pattern = translator->fileFilterExtensions();
    // Left out of the texts only. The translator stays in the list and the map, so translator()
    // still finds it.
    if (m_bExportMode && !isOfferedForExport(pattern)) continue;
    // A pattern may bring its own final semicolon: "*.a;" and "*.b" become "*.a;*.b", without a
    // second one.
    append(patterns, patterns.ends_with(L';') ? L"" : Utility::semiColon(), pattern);
    append(descriptions, m_separator, translator->fileFilterDescription());
  }
  m_fileFilter = descriptions;
  m_fileExtensions = patterns;
}

std::wstring TranslatorFileRecognizer::individualFilter() const {
  std::wstring descriptions;
  for (const Translator* const translator : m_translators)
    append(descriptions, m_separator, translator->fileFilterDescription());
  return descriptions;
}

Translator* TranslatorFileRecognizer::translator(const std::wstring& filePath) const {
  const std::wstring extension = foldedCase(formatExtension(filePath));
  const auto candidates = m_byExtension.find(extension);
  if (!m_bRecognized || extension.empty() || candidates == m_byExtension.end()) return nullptr;
  // An export doesn't ask whether the file is accepted, since it may not exist yet.
  if (m_bExportMode) return candidates->second.front();
  for (Translator* const candidate : candidates->second) {
    // Activation comes before the implementation is fetched. A candidate that has none, or refuses
    // the file, gives way to the next.
    candidate->activate();
    ITranslator* const implementation = candidate->translator();
    if (implementation && implementation->acceptsFile(filePath)) return candidate;
  }
  return nullptr;
}
}
