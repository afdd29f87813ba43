//   <MaxMigratorStateNumbers>
//     <AssetTypes Server="36"> <AssetType Identifier="..." Name="..." MODULE="NUMBER"... />... </AssetTypes>
//     <DocumentTypes> <DocumentType Identifier="..." Name="..." MODULE="NUMBER"... />... </DocumentTypes>
//   </MaxMigratorStateNumbers>
#include "DataModel/Migration/UnitTests/MaxMigratorStateValidator.h"

#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Streams/Xml.h"

#include <set>

namespace Qv {
namespace {
void appendType(XMLNode list, const char* element, const std::string& identifier, const std::wstring& name,
                const MigratorNumbers& numbers) {
  const XMLNode node = list.appendChild(element);
  node[L"Identifier"] = identifier;
  node[L"Name"] = name;
  for (const auto& [module, number] : numbers) node[ToIString(xmlName(module))] = number;
}

// These describe the first difference, or return an empty text when there is none.
std::wstring differenceOfNumbers(const XMLNode& baseline, const XMLNode& result, const std::wstring& kind,
                                 const std::wstring& identifier) {
  std::set<std::wstring> modules;
  for (const XMLNode& node : {baseline, result})
    for (const XMLAttribute& attribute : node.attributes()) modules.insert(attribute.name());
  modules.erase(L"Identifier");
  modules.erase(L"Name");
  if (kind == L"AssetType") modules.erase(L"Server");
  for (const std::wstring& module : modules) {
    if (!result[module].exists())
      return formatText(L"MIGRATOR CATEGORY REMOVED! %1% '%2%': %3% migrator category no longer exists", kind,
                        identifier, module);
    const int now = result[module].asInt32(), before = baseline[module].asInt32();
    if (!baseline[module].exists())
      return formatText(L"NEW MIGRATOR CATEGORY DETECTED! %1% '%2%': new %3% migrator category with number %4%", kind,
                        identifier, module, now);
    if (before == now) continue;
    return formatText(before < now ? L"NEW MIGRATOR DETECTED! %1% '%2%': migrator number increased from %3% to %4%"
                                   : L"MIGRATOR NUMBER DECREASED! %1% '%2%': migrator number decreased from %3% to %4%",
                      kind + L' ' + module, identifier, before, now);
  }
  return {};
}

XMLNode typeWith(const XMLNode& list, const std::wstring& identifier) {
  for (const XMLNode& type : list.getChildren())
    if (type[L"Identifier"].asStr() == identifier) return type;
  return {};
}

std::wstring differenceOfTypes(const XMLNode& baselineRoot, const XMLNode& resultRoot, const std::wstring& kind) {
  const std::wstring label = kind + L's';
  const XMLNode baseline = baselineRoot.child(label), result = resultRoot.child(label);
  if (!baseline.exists() || !result.exists()) return formatText(L"Missing %1% node in baseline or result", label);
  std::wstring difference = differenceOfNumbers(baseline, result, label, L"Common");
  if (!difference.empty()) return difference;
  for (const XMLNode& type : baseline.getChildren()) {
    const std::wstring identifier = type[L"Identifier"].asStr();
    const XMLNode now = typeWith(result, identifier);
    if (!now.exists()) return formatText(L"%1% '%2%' found in baseline but not in result", label, identifier);
    difference = differenceOfNumbers(type, now, kind, identifier);
    if (!difference.empty()) return difference;
  }
  for (const XMLNode& type : result.getChildren())
    if (const std::wstring identifier = type[L"Identifier"].asStr(); !typeWith(baseline, identifier).exists())
      return formatText(L"New %1% '%2%' found in result but not in baseline", label, identifier);
  return {};
}

std::wstring differenceOfRoots(const XMLNode& baseline, const XMLNode& result) {
  if (!baseline.exists() || !result.exists()) return L"Missing root nodes in baseline or result";
  const std::wstring difference = differenceOfTypes(baseline, result, L"AssetType");
  return difference.empty() ? differenceOfTypes(baseline, result, L"DocumentType") : difference;
}
}

MaxMigratorStateValidator::MaxMigratorStateValidator(const std::wstring& instanceName)
    : TestValidator(L"MaxMigratorState", instanceName, L".xml") {}

void MaxMigratorStateValidator::registerValidation() {
  using Test::Validation::ValidationDef;
  static const ValidationDef definition(
      "MaxMigratorState", "Core", "Validates Asset/Document Migrator max numbers to detect new migrators.",
      [](const TextCommandParameters& parameters, Status& status) {
        MaxMigratorStateValidator(parameters[0]).validate(status);
      },
      {}, {{L"Name", L"Name is used to distinguish between the different instances of validator", "v0", false}},
      ValidationDef::defaultValidationFunc());
}

void MaxMigratorStateValidator::writeResult(const std::wstring&, const std::wstring& resultPath, Status& status) {
  // The built-in types are made at their first use, and the result must not depend on what has run before.
  AssetType::unitTestAssetType();
  AssetType::defaultCommonDataServerAssetType();
  AssetType::defaultComponentServerAssetType();

  XMLDocument document;
  document.setRoot(document.createNode(L"MaxMigratorStateNumbers"));
  const XMLNode assetTypes = document.root().appendChild("AssetTypes");
  const XMLNode documentTypes = document.root().appendChild("DocumentTypes");
  for (unsigned i = 0; i < AssetTypeMgr::get()->assetTypes(); ++i) {
    const AssetType* const type = AssetTypeMgr::get()->assetType(i);
    if (i == 0) assetTypes[L"Server"] = type->maxServerMigratorNumber();
    MigratorNumbers numbers = type->maxMigratorNumbers();
    numbers.erase(AssetMigrationInfo::serverModuleName());
    appendType(assetTypes, "AssetType", type->identifier(), type->name(), numbers);
  }
  for (unsigned i = 0; i < DocumentMgr::get()->documentTypes(); ++i) {
    const DocumentType* const type = DocumentMgr::get()->documentType(i);
    appendType(documentTypes, "DocumentType", type->identifier(), type->name(), type->maxMigratorNumbers());
  }
  if (!document.save(resultPath, status)) status.addError(formatText(L"Failed to save result XML to: %1%", resultPath));
}

void MaxMigratorStateValidator::compareWithBaseline(const std::wstring&, const std::wstring& resultPath,
                                                    const std::wstring& baselinePath, Status& status) {
  XMLDocument baseline, result;
  if (!baseline.load(baselinePath, status))
    return status.addError(formatText(L"Failed to load baseline XML from: %1%", baselinePath));
  if (!result.load(resultPath, status))
    return status.addError(formatText(L"Failed to load result XML from: %1%", resultPath));
  const std::wstring difference = differenceOfRoots(baseline.root(), result.root());
  if (difference.empty()) return;
  status.addError(difference);
  status.addError(L"MaxMigratorState validation failed: baseline and result differ");
}
}
