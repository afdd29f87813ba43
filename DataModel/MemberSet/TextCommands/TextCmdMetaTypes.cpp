/*
 * Writes what the registered meta types say about themselves, either to an XML file or as JSON
 * text that lists the classes using each member script id. Both commands first call
 * fillMemberSets, which makes entities in a scratch document, because a member set has nothing to
 * report until it is filled. The dump then builds one XML tree in memory: the meta types, the
 * version numbers, the migrator numbers and last the entries of the add-ins. The tree is saved
 * after that, so a failure on the way returns an error before the save.
 */
#include "DataModel/MemberSet/TextCommands/TextCmdMetaTypes.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Objects/AddIn.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/Xml.h"

#include <map>

namespace Qv {
namespace {
constexpr const wchar_t* dumpFailed = L"Dumping meta type information to xml file failed";

// The registry keeps invalid types in a list of their own. They are joined here so that the dump
// shows them too.
std::vector<MetaType*> allMetaTypes() {
  std::vector<MetaType*> all = MetaTypeMgr::get()->metaTypes();
  for (MetaType* const invalid : MetaTypeMgr::get()->invalidMetaTypes()) all.push_back(invalid);
  return all;
}

// Makes a document that the application's handlers treat as one of a test.
Document* createScratchDocument(Status& status) {
  // The previous flag is put back afterwards, since a real test run may be in progress. The create
  // call goes through catchInto so that an exception does not skip the line that restores it.
  const bool wereRunning = UnitTestMgr::get()->runningTests();
  UnitTestMgr::get()->runningTests(true);
  Document* document = nullptr;
  catchInto(status, dumpFailed,
            [&] { document = DocumentMgr::get()->create(AssetType::unitTestAssetType(), status, L""); });
  UnitTestMgr::get()->runningTests(wereRunning);
  return document;
}

// Makes one entity of each class, since a class fills its member set with its first entity.
bool fillMemberSets() {
  Status status;
  Document* const document = createScratchDocument(status);
  if (!document) return false;
  catchInto(status, dumpFailed, [&] {
    Asset* const asset = document->activeAsset();
    if (asset) asset->initDefaultSegments();
    Segment* const design = asset ? asset->segment(SegmentType::eDesign) : nullptr;
    // Thrown inside catchInto, so that a missing asset or segment ends up in status and the
    // document is still closed below.
    if (!design) throw Exception(dumpFailed);
    for (MetaType* const type : allMetaTypes()) {
      auto* const entityType = dynamic_cast<EntityMetaType*>(type);
      // Entities are made just for the filling they cause, so a class whose set is ready is
      // skipped.
      if (entityType && !entityType->memberSet()->isReady()) entityType->create(design);
    }
  });
  document->close();
  return !status.isError();
}

// Builds an element name from an identifier: "12ab-34 cd" becomes ID_12ab34cd. The prefix is
// needed because an XML name can't begin with a digit.
std::wstring elementName(std::string identifier) {
  std::erase_if(identifier, [](char c) { return c == '-' || c == ' '; });
  return L"ID_" + ToIString(identifier);
}

// A node that could not be created is returned unattached, so a caller that goes on to fill it
// must test exists() first.
XMLNode appendElement(XMLDocument& xml, XMLNode parent, const std::wstring& name, const std::wstring& text = {}) {
  const XMLNode node = xml.createNode(name, text);
  if (node.exists()) parent.pushBack(node);
  return node;
}

bool appendMetaType(XMLDocument& xml, const MetaType& type) {
  const auto nameOf = [](const UniqueString* id) { return id ? id->name() : std::string(); };
  const auto yesOrNo = [](bool is) { return is ? "Yes" : "No"; };
  const auto* const entityType = dynamic_cast<const EntityMetaType*>(&type);
  const XMLNode node = appendElement(xml, xml.root(), elementName(nameOf(type.identifier())),
                                     entityType ? entityType->memberSet()->getMembersInfo() : L"NULL");
  if (!node.exists()) return false;
  node[L"Name"] = type.name();
  // The element name has lost its dashes and spaces, so the unchanged identifier is kept here.
  node[L"_ID"] = nameOf(type.identifier());
  node[L"_Version"] = type.version();
  node[L"_BaseID"] = nameOf(type.baseIdentifier());
  node[L"_AddInMod"] = type.addInIdentifier();
  node[L"_Derived"] = yesOrNo(type.isDerived());
  node[L"_InternalType"] = yesOrNo(type.isVelkornType());
  node[L"_Valid"] = yesOrNo(type.isValid());
  return true;
}

// Each module becomes a child element with its number as text, so a module Core with 7 gives an
// element Core that holds 7.
void appendMigratorNumbers(XMLDocument& xml, XMLNode list, const std::string& type, const MaxMigratorNumbers& numbers) {
  const XMLNode node = appendElement(xml, list, elementName(type));
  if (!node.exists()) return;
  for (const auto& [module, number] : numbers) appendElement(xml, node, ToIString(module), std::to_wstring(number));
}

bool appendEntriesOfAddIns(XMLDocument& xml) {
  XMLNode root = xml.root();
  for (std::uint32_t i = 0; i < AddInMgr::get()->addIns(); ++i) {
    const Object* const object = AddInMgr::get()->addIn(i)->addInInterface();
    // The pointer comes back untyped, so the cast below must name the very interface asked for
    // here. Add-ins without it are passed over, while one that reports a failure ends the dump.
    void* const server = object ? object->queryInterface(IApplicationServerAddIn::interfaceId()) : nullptr;
    if (server && !static_cast<IApplicationServerAddIn*>(server)->dumpMetaTypes(xml, root)) return false;
  }
  return true;
}

const MemberSet* memberSetOf(const MetaType* type) {
  if (const auto* const entityType = dynamic_cast<const EntityMetaType*>(type)) return entityType->memberSet();
  const auto* const valueType = dynamic_cast<const ValueMetaType*>(type);
  return valueType ? valueType->memberSet() : nullptr;
}
}

TextCmdMetaTypesDumpData::TextCmdMetaTypesDumpData()
    : TextCommand(L"MetaTypes", L"DumpData",
                  L"<xmlFileName> Dump all the Velkorn platform MetaType information to a xml file", "", true, true) {}

TextCommandResult TextCmdMetaTypesDumpData::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No dump file path name parameter error"};
  if (parameters[0].empty()) return {1, L"The dumping file path is empty error"};
  // Must come before the loop over the types, because appendMetaType asks each entity class for
  // the members in its set.
  if (!fillMemberSets()) return {1, dumpFailed};
  XMLDocument xml;
  xml.setRoot(xml.createNode(L"MetaTypes"));
  for (const MetaType* const type : allMetaTypes())
    if (!appendMetaType(xml, *type)) return {1, dumpFailed};
  appendElement(xml, xml.root(), L"DocumentVersionNumber", std::to_wstring(Document::latestPersistedVersion()));
  appendElement(xml, xml.root(), L"SegmentVersionNumber", std::to_wstring(SegmentBinaryMetaStreamer::currentVersion()));

  const XMLNode assetTypes = appendElement(xml, xml.root(), L"AssetTypeMigratorNumbers");
  for (unsigned i = 0; i < AssetTypeMgr::get()->assetTypes(); ++i) {
    const AssetType* const type = AssetTypeMgr::get()->assetType(i);
    appendMigratorNumbers(xml, assetTypes, type->identifier(), type->maxMigratorNumbers());
  }
  const XMLNode documentTypes = appendElement(xml, xml.root(), L"DocumentTypeMigratorNumbers");
  for (unsigned i = 0; i < DocumentMgr::get()->documentTypes(); ++i) {
    const DocumentType* const type = DocumentMgr::get()->documentType(i);
    appendMigratorNumbers(xml, documentTypes, type->identifier(), type->maxMigratorNumbers());
  }
  Status status;
  if (!appendEntriesOfAddIns(xml) || !xml.save(parameters[0], status)) return {1, dumpFailed};
  return {0, L"All the MetaType information have been successfully dumped to xml file"};
}

TextCmdMetaTypesDumpMemberScriptIds::TextCmdMetaTypesDumpMemberScriptIds()
    : TextCommand(L"MetaTypes", L"DumpMemberScriptIds", L"Dumps all the member script ids", "", true, true) {}

TextCommandResult TextCmdMetaTypesDumpMemberScriptIds::onExecute(const TextCommandParameters&) {
  if (!fillMemberSets()) return {1, dumpFailed};
  std::map<std::string, JSONNode> typeNames;  // the keys are script ids
  // A type is added once for each member, so if classes A and B both have a member with the script
  // id "name", that key lists A and B. Types without a member set are skipped by the test of set
  // in the inner loop.
  for (const MetaType* const type : MetaTypeMgr::get()->metaTypes()) {
    const MemberSet* const set = memberSetOf(type);
    for (std::uint32_t i = 0; set && i < set->size(); ++i)
      typeNames[set->member(i)->scriptId()].push_back(type->name());
  }
  JSONNode json;
  for (const auto& [scriptId, names] : typeNames) json[scriptId] = names;
  return {0, ToIString(json.stringify(/*indented*/ false))};
}
}
