/*
 * Checks how a recognizer picks translators for an asset type and a direction, and how it finds
 * the one for a file. Two sample translators register themselves with the add-in manager on
 * construction and then turn up in the recognizers that ask for solids. A recognizer finds nothing
 * until recognize() has run, and an exclusion given to it outlasts a later call without one.
 */
#include "DataModel/Utility/TranslatorFileRecognizer.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/AddIn.h"

#include <gtest/gtest.h>

namespace Qv {
namespace {
// A translator that accepts files whose names don't hold its identifier.
class SampleTranslator : public Translator, ITranslator {
public:
  SampleTranslator(const std::string& id, const std::wstring& pattern) : m_id(id), m_pattern(pattern) {
    AddInMgr::get()->registerTranslator(this);
  }
  const std::string& identifier() const override { return m_id; }
  bool supportedAssetType(const std::string& type) const override { return type == "Solid"; }
  bool supportImport() const override { return true; }
  bool supportExport() const override { return true; }
  std::vector<std::wstring> supportedExtensions() const override { return {L"PRT", L"12"}; }
  std::wstring fileFilterExtensions() const override { return m_pattern; }
  std::wstring fileFilterDescription() const override { return ToIString(m_id); }
  void activate() override { m_bActive = true; }
  // Gives null until activate() has run, so a translator must be activated before it can be asked
  // about a file.
  ITranslator* translator() override { return m_bActive ? this : nullptr; }
  bool acceptsFile(const std::wstring& path) override { return ToHString(path).find(m_id) == std::string::npos; }

private:
  const std::string m_id;
  const std::wstring m_pattern;
  bool m_bActive = false;
};
}

TEST(TranslatorFileRecognizer, OffersFiltersAndFindsTranslators) {
  // Static, because the manager still holds their addresses after the test ends.
  static SampleTranslator a("A", L"*.prt;"), b("B", L"*.stl");
  TranslatorFileRecognizer importers("Solid", false), exporters("Solid", true), others("Sketch", false),
      withoutA("Solid", false);
  EXPECT_EQ(importers.translator(L"x.prt"), nullptr);
  withoutA.recognize({"A"});
  for (auto* const recognizer : {&importers, &exporters, &others, &withoutA}) recognizer->recognize({});
  EXPECT_EQ(importers.fileFilter() + L" " + importers.fileExtensions(), L"A;;B *.prt;*.stl");
  EXPECT_EQ(exporters.fileFilter() + L" " + exporters.individualFilter(), L"A A;;B");
  EXPECT_EQ(withoutA.fileFilter(), L"B");
  EXPECT_FALSE(others.hasAvailableTranslator());

  // Extensions ignore case, and a number at the end is skipped, so x.prt.3 counts as prt. The
  // number 12 is itself an extension, which gives notes.12 to a, but x.txt.12 counts as txt. A.prt
  // falls to b because a refuses names with an A.
  const std::pair<const wchar_t*, Translator*> cases[] = {
      {L"x.Prt", &a},       {L"x.prt.3", &a},  {L"notes.12", &a},  {L"x.txt.12", nullptr}, {L"A.prt", &b},
      {L"AB.prt", nullptr}, {L"prt", nullptr}, {L".prt", nullptr}, {L"", nullptr}};
  for (const auto& [file, translator] : cases) EXPECT_EQ(importers.translator(file), translator) << file;
  // Both translators refuse AB.prt on import; on export that refusal doesn't count.
  EXPECT_EQ(exporters.translator(L"AB.prt"), &a);
}
}
