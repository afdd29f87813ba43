/*
 * Carries out the text commands that create, show, change and remove links of the current
 * document. A command that changes links gets its document from documentToRelink() and works
 * through the document's LinkMgr. The change then reaches the file through markRelinked() and the
 * next save, except that Update first tries to write it at once. Failures are reported in two
 * ways: as a result with code 1 and a message, or as an Exception thrown by one of the helpers.
 */
#include "DataModel/Links/TextCommands/TextCmdLinkMgr.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkDump.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"

#include <algorithm>
#include <set>

namespace Qv {
namespace {
constexpr const wchar_t* noSuchFile = L"The file does not exists!";
constexpr const wchar_t* noSuchLink = L"The name provided does not exist!";
constexpr const wchar_t* usedByEntities =
    L"Entities refer to another document through this link. It is removed once none of them does.";

// If one of these three functions throws, the command fails with that message.
Document* documentOfLinkCommand(const wchar_t* failure) {
  // The text in `error` is not passed on; the user sees the message that the calling command has
  // chosen.
  std::wstring error;
  Document* const document = Utility::getDefaultDocument(error);
  if (!document) throw Exception(failure);
  return document;
}

// The commands call this before they check their parameters, so a missing or unchangeable document
// is reported first.
Document* documentToRelink() {
  Document* const document = documentOfLinkCommand(L"No active document found!");
  Utility::requireChangeable(document);
  return document;
}

// Uses find(), so a document without a link manager is an error for these commands. Create uses
// LinkMgr::get() instead.
LinkMgr* existingLinks(const Document* document) {
  LinkMgr* const links = LinkMgr::find(document);
  if (!links) throw Exception(L"No links in the document!");
  return links;
}

// Makes the typed path absolute; it begins at the current folder. For a link without a path, it stays as it was typed.
std::wstring typedLinkPath(const std::wstring& path, LinkMgmtType::EPathType type) {
  // The file must exist even for a link without a path, although the text is then stored as typed.
  if (!LinkUtility::fileExists(path)) throw Exception(noSuchFile);
  return type == LinkMgmtType::EPathType::eNoPath ? path : LinkUtility::absolutePath(path);
}

// Makes sure that the next save writes the links, even after an undo, since no undo takes back their changes.
void markRelinked(Document* document) {
  document->markDirty(/*newVersion*/ true);
  document->impl()->noteLastingChange();
}

// Sorted by path, so that a list is always the same.
std::vector<Asset*> assetsOfOtherDocuments(const Document* document) {
  // The set removes duplicates but orders by address, which can differ from run to run. Hence the
  // sort below.
  std::set<Asset*> found;
  // asset(0u) may be asked for only if the document has an asset. Otherwise the list stays empty.
  if (document->assets() != 0) AssetUtil::getCrossReferences(document->asset(0u), /*direct*/ false, found);
  std::vector<Asset*> assets(found.begin(), found.end());
  std::sort(assets.begin(), assets.end(), [](const Asset* a, const Asset* b) {
    // The name decides only between assets of the same path.
    return std::pair(a->document()->path(), a->name()) < std::pair(b->document()->path(), b->name());
  });
  return assets;
}

// Removes the reference that uses the link. The reference then releases its use of the link. Without the link it could
// never find its target again, so no reference may stay. False when there is none.
bool removeReference(const Document* document, const std::wstring& linkName) {
  // Stops at the first asset that gives up a reference, so a call changes at most one asset.
  for (unsigned i = 0; i < document->allAssets(); ++i) {
    Asset* const asset = document->allAsset(i);
    if (!asset->removeAssetRef(linkName)) continue;
    asset->markDirty(/*newRevision*/ true);
    asset->impl()->noteLastingChange();
    return true;
  }
  return false;
}

// The caller has made sure that exactly one flag is set and that there are two parameters, so
// parameters[1] exists and the order of the tests below doesn't matter.
void changeLinkProperty(LinkMgr& links, const std::shared_ptr<LinkInfo>& link,
                        const TextCommandParameters& parameters) {
  const std::wstring& value = parameters[1];
  if (parameters.hasFlag(L"Name")) {
    links.updateLinkName(link, value);
    // The name is read back to learn whether the change was accepted.
    if (link->name() != value) throw Exception(L"Could not update the name of the link!");
  } else if (parameters.hasFlag(L"AlternateName")) {
    link->addAttribute("AlternateLinkName", value);
  } else if (parameters.hasFlag(L"Path")) {
    // The link's own type and path type are passed in again, so that only the target changes.
    if (!links.updateLink(link->name(), typedLinkPath(value, link->pathType()), link->linkType(), link->pathType()))
      throw Exception(L"Could not update the referenced path on the link!");
  } else if (parameters.hasFlag(L"LineageURN")) {
    link->addAttribute("Lineage", value);
    // The lineage is set both as an attribute and on the link itself.
    // checkIfDerivedLinkAlreadyPresent() compares the latter, so the two must agree.
    link->lineageUrn(value);
  } else if (link->pathType() == LinkMgmtType::EPathType::eCloudFileItem) {
    // Only /VersionURN is left here. Its value is a URN, so it does not go through
    // typedLinkPath(), which demands an existing file.
    if (!links.updateLink(link->name(), value, link->linkType()))
      throw Exception(L"Could not update the version URN on the link!");
  }
}
}

TextCmdLinkMgrCreate::TextCmdLinkMgrCreate()
    : TextCommand(L"LinkMgr", L"Create",
                  L"<name> <path> [/associative or /auxiliary] [/relative or /absolute] Create a link with specified "
                  L"name to an external file in the current document") {}

TextCommandResult TextCmdLinkMgrCreate::onExecute(const TextCommandParameters& parameters) {
  using LinkMgmtType::ELinkType;
  using LinkMgmtType::EPathType;
  // If both flags are given, /associative wins. Without either, the link is a required one.
  const ELinkType type = parameters.hasFlag(L"associative") ? ELinkType::eAssociative
                         : parameters.hasFlag(L"auxiliary") ? ELinkType::eAuxiliary
                                                            : ELinkType::eRequired;
  // /relative wins over /absolute. Without either, typedLinkPath() leaves the path as it was
  // typed.
  const EPathType pathType = parameters.hasFlag(L"relative")   ? EPathType::eRelative
                             : parameters.hasFlag(L"absolute") ? EPathType::eAbsolute
                                                               : EPathType::eNoPath;
  Document* const document = documentToRelink();
  if (parameters.parameters() < 2) return {1, L"Please specify a link name and path to external file!"};
  const std::wstring path = typedLinkPath(parameters[1], pathType);
  const std::shared_ptr<LinkInfo> link =
      LinkMgr::get(document)->createLink(parameters[0], path, type, pathType, /*addUse*/ false, /*persistent*/ true);
  // Returning here leaves the document unmarked, since nothing was created.
  if (!link)
    return {1,
            L"The name provided probably already exists and points to a different path. Please specify a different "
            L"name!"};
  markRelinked(document);
  return {0, formatText(L"Created link. Name: %1% from path: %2% target path: %3% resolved path: %4% linkType: %5% "
                        L"pathType: %6%\r\n",
                        parameters[0], link->fromPath(), link->toPath(), link->resolvedToPath(), link->linkType(),
                        link->pathType())};
}

TextCmdLinkMgrDumpLinkInfoMap::TextCmdLinkMgrDumpLinkInfoMap()
    : TextCommand(L"LinkMgr", L"DumpLinkInfoMap", L"Dumps LinkInfo map") {}

TextCommandResult TextCmdLinkMgrDumpLinkInfoMap::onExecute(const TextCommandParameters&) {
  std::wstring text;
  // The key in the map is printed beside the link's own name, so that a difference between the two
  // can be seen.
  for (const auto& [key, link] : existingLinks(documentOfLinkCommand(L"No document exists!"))->allLinkInfos())
    text += formatText(L"LinkInfoMap Key: %1% , Value : %2% \n", key, link->name());
  return {0, text};
}

TextCmdLinkMgrList::TextCmdLinkMgrList()
    : TextCommand(L"LinkMgr", L"List",
                  L"[/v] [/r] [/attributes] [/all] <FilePath> List all links and/or the link attributes in current "
                  L"document in verbose and/or recursive manner") {}

// With a path, the links are read from that file; without one, they come from the current
// document. A current document is needed in both cases, because it is fetched first.
TextCommandResult TextCmdLinkMgrList::onExecute(const TextCommandParameters& parameters) {
  const Document* const document = documentOfLinkCommand(L"No document exists!");
  LinkDump dump(parameters.hasFlag(L"v"), parameters.hasFlag(L"attributes"), parameters.hasFlag(L"all"));
  std::wstring text = L"\r\n";
  if (parameters.parameters() != 0) {
    std::wstring path = parameters[0];
    const std::wstring cache = DocumentMetaDataMgr::get()->fileCacheDirectory();
    // A path that exists as typed is preferred to the file cache. With the cache folder
    // "C:/cache", a typed "a\b.x" that is not found becomes "C:/cache/a/b.x".
    if (!LinkUtility::fileExists(path) && !cache.empty()) {
      std::replace(path.begin(), path.end(), L'\\', L'/');
      path = LinkUtility::absolutePath(cache + L'/' + path);
    }
    // Tested again, because the path may have been replaced by one in the cache, or there may be
    // no cache folder.
    if (!LinkUtility::fileExists(path)) return {1, noSuchFile};
    text += dump.ofFile(path, /*topLevel*/ true);
    if (parameters.hasFlag(L"r"))
      text +=
          L"/r flag is not supported for this command. The command will display the links only for the top assemblies";
    return {0, text};
  }
  text += dump.ofDocument(existingLinks(document)->document(), /*topLevel*/ true);
  if (!parameters.hasFlag(L"r")) return {0, text};
  const wchar_t* const rule = L"===============\r\n\r\n";
  text += rule;
  // With /r, the documents are found through the assets they contribute, directly or indirectly,
  // to the first asset of this document.
  for (const Asset* const asset : assetsOfOtherDocuments(document))
    text += dump.ofDocument(asset->document(), /*topLevel*/ false) + rule;
  return {0, text};
}

TextCmdLinkMgrRemove::TextCmdLinkMgrRemove()
    : TextCommand(L"LinkMgr", L"Remove", L"<name> Remove a link with specified name from the current document") {}

TextCommandResult TextCmdLinkMgrRemove::onExecute(const TextCommandParameters& parameters) {
  Document* const document = documentToRelink();
  if (parameters.parameters() == 0) return {1, L"Please specify a link name!"};
  LinkMgr* const links = existingLinks(document);
  // Tested before anything is changed, so a refused command leaves both references and link as
  // they were.
  if (LinkUtility::isIndirectLink(links->linkInfo(parameters[0]))) return {1, usedByEntities};
  const bool hadReference = removeReference(document, parameters[0]);
  // removeLink() is called only if no asset had a reference through this link. Its failure is then
  // reported as an unknown name.
  if (!hadReference && !links->removeLink(parameters[0], /*removeAll*/ false)) return {1, noSuchLink};
  markRelinked(document);
  return {0, std::wstring(hadReference ? L"Removed XAsset from design asset.\n"
                                       : L"Couldn't find XAssetRef in the design asset.\n") +
                 L"Removed Link from active document.\n"};
}

TextCmdLinkMgrRemoveAll::TextCmdLinkMgrRemoveAll()
    : TextCommand(L"LinkMgr", L"RemoveAll", L"Remove all links in current document") {}

TextCommandResult TextCmdLinkMgrRemoveAll::onExecute(const TextCommandParameters&) {
  Document* const document = documentToRelink();
  LinkMgr* const links = existingLinks(document);
  // Asked before the loop, because the links may be gone afterwards. A document without links is
  // not marked.
  if (links->hasLinks()) markRelinked(document);
  // Each link is treated as in Remove, except that links still used by entities are passed over
  // instead of ending the command.
  for (const auto& [name, link] : links->allLinkInfos())
    if (!LinkUtility::isIndirectLink(link) && !removeReference(document, name))
      links->removeLink(name, /*removeAll*/ false);
  return {};
}

TextCmdLinkMgrUpdate::TextCmdLinkMgrUpdate()
    : TextCommand(L"LinkMgr", L"Update",
                  L"<linkName> [/Name] [/AlternateName] [/Path] [/LineageURN] [/VersionURN] <UpdatedName> "
                  L"<UpdatedPath> <UpdatedLineageURN> <UpdatedVersionURN> Update the link with specified name to point "
                  L"to another external file with specified path (and URL) in the current document") {}

// If the change can't be written into the file at once, the next save writes it.
TextCommandResult TextCmdLinkMgrUpdate::onExecute(const TextCommandParameters& parameters) {
  const auto flags = {L"Name", L"AlternateName", L"Path", L"LineageURN", L"VersionURN"};
  // No flag at all is refused as well as several, because changeLinkProperty() treats the last
  // property as the one that remains.
  if (std::count_if(flags.begin(), flags.end(), [&](const wchar_t* flag) { return parameters.hasFlag(flag); }) != 1)
    return {1, L"We can update one property at a time for a link!"};
  Document* const document = documentToRelink();
  if (parameters.parameters() != 2) return {1, L"Please specify only the link name and one new property!"};
  LinkMgr* const links = existingLinks(document);
  // Repair mode is checked before the link is looked up, so nothing has changed when the command
  // is refused here.
  if (!PersistenceOptionGroup::repairModeOn())
    return {1, L"Turn ON the Repair mode first using the text command Options.RepairMode /on"};
  const std::shared_ptr<LinkInfo> link = links->linkInfo(parameters[0]);
  if (!link) return {1, noSuchLink};
  changeLinkProperty(*links, link, parameters);
  // The link is already changed in memory at this point. Code 1 below therefore means that the
  // file was not written, not that the link kept its old value.
  const bool isWritten = links->updateLinksOnDisk(/*checkDocument*/ true);
  if (!isWritten) markRelinked(document);
  return {isWritten ? 0 : 1,
          LinkUtility::dumpLinkInfo(link, /*verbose*/ true, /*withAttributes*/ false, /*includeTransient*/ false) +
              L"\r\n"};
}
}
