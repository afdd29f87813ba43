// The content of the part "RedirectionsStream.dat". Letter case doesn't matter in its keys. Entries without all members
// are skipped.
//   {"designs": [{"file-version": n, "targetFileName", "displayName", "lineageUrn", "versionUrn"}],
//    "references": [{"from", "relativePath", "type", "properties": [{"velkornRole": {"value": link name}}]}]}
#include "DataModel/Links/Impl/RedirectionsStreamLinkResolver.h"

#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/Redirections.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/ArchiveFolder.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Streams/Json.h"

#include <algorithm>
#include <climits>
#include <optional>

namespace Qv {
namespace {
// The items of the array that are JSON objects. Empty when the value isn't an array.
std::optional<std::vector<JSONNode>> objectsOfArray(const JSONRef& array) {
  // An array without any objects gives an empty vector, not nullopt. addRedirectedReference
  // depends on the difference: it accepts empty "properties" but skips the entry if they aren't an
  // array.
  if (!array.stringify(/*indented*/ false).starts_with('[')) return std::nullopt;
  std::vector<JSONNode> objects;
  for (unsigned i = 0, size = array.size(); i < size; ++i)
    if (const std::string text = array[i].stringify(/*indented*/ false); text.starts_with('{'))
      objects.emplace_back(text);
  return objects;
}

void addRedirectedDesign(const JSONNode& entry, Redirections& redirections) {
  Redirections::Design design;
  double version = 0;
  if (!entry.memberNoCase("file-version").get(version) ||
      !entry.memberNoCase("targetFileName").get(design.targetFileName) ||
      !entry.memberNoCase("displayName").get(design.displayName) ||
      !entry.memberNoCase("lineageUrn").get(design.lineageUrn) ||
      !entry.memberNoCase("versionUrn").get(design.versionUrn))
    return;
  // Clamped before the cast, because converting a double outside the range of int is undefined. So
  // 3000000000 becomes INT_MAX, and 2.7 becomes 2.
  design.fileVersion = static_cast<int>(std::clamp<double>(version, INT_MIN, INT_MAX));
  // A later design with the same file name or URN replaces the earlier one under that key only.
  for (const std::wstring& key : {design.targetFileName, design.versionUrn, design.lineageUrn})
    redirections.designs[key] = design;
}

void addRedirectedReference(const JSONNode& entry, Redirections& redirections) {
  Redirections::Reference reference;
  const auto properties = objectsOfArray(entry.memberNoCase("properties"));
  if (!properties || !entry.memberNoCase("from").get(reference.from) ||
      !entry.memberNoCase("relativePath").get(reference.relativePath) ||
      !entry.memberNoCase("type").get(reference.type))
    return;
  // The result of get isn't checked here. A reference without a role is kept under its path, and
  // load then leaves it out of targetsByRole.
  for (const JSONNode& property : *properties)
    JSONNode(property.memberNoCase("velkornRole").stringify(/*indented*/ false))
        .memberNoCase("value")
        .get(reference.role);
  redirections.references[reference.relativePath] = reference;
}

constexpr const char* endedAttribute = "EndedRedirection";

// Null when the link is not redirected.
const Redirections::Target* redirectedTarget(const LinkInfo& link) {
  // The returned pointer leads into the redirections that the document holds at present. Don't
  // keep it across a call of load, which replaces them.
  const LinkMgr* const manager = link.linkMgr();
  const Document* const document = manager ? manager->document() : nullptr;
  const Redirections* const redirections = document ? document->impl()->redirections() : nullptr;
  if (!redirections) return nullptr;
  const auto found = redirections->targetsByRole.find(link.name());
  return found == redirections->targetsByRole.end() ? nullptr : &found->second;
}
}

// The redirections are kept by the documents and the ended ones by the links, so one resolver
// serves all documents.
RedirectionsStreamLinkResolver* RedirectionsStreamLinkResolver::get() {
  static RedirectionsStreamLinkResolver resolver;
  return &resolver;
}

void RedirectionsStreamLinkResolver::load(DocumentImpl* document, const std::string& text, Status& status) const {
  const JSONNode root(text);
  if (!root.isValid() || !root.stringify(/*indented*/ false).starts_with('{'))
    return status.addError(StringTable::getLocalizedString("QvDataModel", "ErrorLoadingRedirectionsStream",
                                                           "Input is not a valid redirections stream."));
  const auto redirections = std::make_shared<Redirections>();
  if (const auto designs = objectsOfArray(root.memberNoCase("designs")))
    for (const JSONNode& entry : *designs) addRedirectedDesign(entry, *redirections);
  if (const auto references = objectsOfArray(root.memberNoCase("references")))
    for (const JSONNode& entry : *references) addRedirectedReference(entry, *redirections);
  // The map is sorted by path. If several references name the same role, the last path wins, but
  // one derived reference is enough to make the target derived. For example, "a" of type DERIVED
  // and "b" of another type give the path "b" with isDerived set.
  for (const auto& [path, reference] : redirections->references) {
    if (reference.role.empty()) continue;
    Redirections::Target& target = redirections->targetsByRole[reference.role];
    target.relativePath = path;
    target.isDerived |= reference.type == L"DERIVED";
  }
  // Handed over only when it is complete, so the document never shows a half-filled table.
  document->redirections(redirections);
}

// Ends the redirection of the link. The package keeps its redirections, and may even get a new one for this link. So
// the link itself remembers which one has ended.
void RedirectionsStreamLinkResolver::end(LinkInfo& link) {
  // Stores the path and not just a mark, so that onGetRelativePath can tell the ended redirection
  // from a later one.
  if (const Redirections::Target* const target = redirectedTarget(link))
    link.addAttribute(endedAttribute, target->relativePath);
}

bool RedirectionsStreamLinkResolver::onGetRelativePath(LinkPtr link, std::wstring& path) {
  const Redirections::Target* const target = redirectedTarget(*link);
  // If "a/x" has ended and the package now names "b/x", the paths differ and the link is
  // redirected again. A missing attribute reads as an empty string, so without the test for an
  // empty path, such a target would look ended and the derived type below wouldn't be set.
  if (!target || (!target->relativePath.empty() && link->attributeValue(endedAttribute) == target->relativePath))
    return false;
  if (target->isDerived) link->linkType(LinkMgmtType::ELinkType::eDerived);
  path = target->relativePath;
  return !path.empty();
}

bool RedirectionsStreamLinkResolver::onGetFullPath(LinkPtr link, std::wstring& path) {
  std::wstring relative;
  boost::filesystem::path full;
  // The relative path starts from the link's own base. Each check from here to the call of
  // redirect returns before toPath, so a redirection that can't be followed leaves the stored path
  // as it was.
  if (!getRelativePath(link, relative) || !PathInfo::getFullPathTo(link->fromPath(), relative, full)) return false;
  const std::wstring original = LinkUtility::originalFilePath(full.generic_wstring());
  DocumentImpl* const document = link->linkMgr()->document()->impl();
  const ArchiveFolder* const archive = document->flags().openedFromArchive ? document->archiveFolder() : nullptr;
  // Following this redirection would write a copy beside the target, outside of the archive.
  if (archive && !archive->holds(original)) return false;
  if (!LinkUtility::fileExists(original) || !redirect(*link, original, path)) return false;
  // The link stores the original file, while the caller gets the path that redirect has filled in.
  // For a persistent link, toPath expects a path that isn't that of a referenced copy.
  link->toPath(original);
  // Both values have to be cleared. lineageId() reads the URN first and falls back to the stored
  // id, so either one left behind would still be returned as the lineage.
  if (link->linkType() == LinkMgmtType::ELinkType::eAssociative) {
    link->lineageId(L"");
    link->lineageUrn(L"");
  }
  return true;
}
}
