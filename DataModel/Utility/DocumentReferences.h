#pragma once
// Questions about the references between open documents, for the UI thread. DataModelUtil.h includes them.
//
// A read-write chain leads from a context document through links to a document that is edited in its context. The
// questions about dirty documents look along these chains and along all other references.
#include "DataModel/Links/LinkMgmtType.h"

#include <boost/uuid/uuid.hpp>
#include <set>
#include <string>
#include <tuple>
#include <vector>

namespace Qv {
class Asset;
class Document;
}

namespace Qv::Utility {
// Whether the document references others. With `dirtyOnly`, whether it references a dirty document that may be edited.
// While the document's context has chains, the first question is whether the document is in one of them.
bool hasXRefs(const Document*, bool dirtyOnly);
bool hasDirtyXRefs(const Document*);
// Adds the dirty documents below this one, except read-only copies. For a document that isn't open, nothing is added.
void getDirtyRefdDocs(Document*, std::set<const Document*>& dirty);
// Whether links that are neither auxiliary nor derived lead to a gated document.
bool hasGatedRefdDoc(Document*);
void removeInvalidDocuments(std::set<const Document*>&);  // drops those that aren't open, with an alert for each

// For each chain that holds the document: the documents above it, the nearest first.
std::set<std::vector<Document*>> getReferencingRWDocChains(const Document*);
bool isDocInRefdRWChain(const Document*, const Document* owner);
// Looks in a chain at the documents above this one. Returns the nearest one with a path, which was therefore not
// created in a context; else null.
const Document* nonCIPParent(const Document*);

// Whether the file has a link that is not auxiliary. False when it can't be read.
bool documentReferencesOthers(const std::wstring& path);
// Whether the document is a 3-D design with a link that is not auxiliary, or a circuit-design project.
bool isDistributedDesign(Document*);
// How many different designs can be reached, including the document itself, and how many steps the longest way has.
// Auxiliary links are never followed. When types are given, only links of these types are.
std::tuple<unsigned short, unsigned short> getDepthOfExternalComponentsInAssembly(
    Document*, const std::set<LinkMgmtType::ELinkType>& linkTypes);
// Appends all documents to which links lead, except auxiliary links. Each comes after those to which it links, so the
// document itself is the last.
void getTopologicallySortedChildren(Document*, std::vector<Document*>& sorted);
// Checks the references of all entities in the document and in those below it. They may lead only to these documents. A
// strong reference also needs an associative or required link. Each document that fails raises an alert, and `message`
// lists its references.
bool validateBackRefs(const Document*, std::wstring& message);

// Finds the document below this one that has the version; null when there is none.
Document* findChildDoc(Document*, const std::wstring& versionUri);
// Finds an asset of that guid below the asset, and returns its document. A nil id and an empty URI fit any document.
// When no document has the version, a document of the same lineage is returned. If there is none either, the result is
// the only document in memory with such an asset, provided that the first asset's document leads to it; else null.
Document* findChildDoc(Asset*, const boost::uuids::uuid& documentId, const std::wstring& versionUri,
                       const boost::uuids::uuid& assetGuid);
// Whether the document had the version before it was copied into an archive. If it is only of the same lineage, it
// becomes the candidate.
bool findChildDocInO3Z(const std::wstring& lineageUri, const std::wstring& targetUrl, Document*, Document*& candidate);
// The factory of a configured design's member, if it is being edited in the member's context; else null.
Document* editedFactoryDocForSave(const Document* member);
}
