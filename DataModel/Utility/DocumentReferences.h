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
// Whether the document references others, or with `dirtyOnly` a dirty one that may be edited. While its context has
// chains, the first asks whether the document is in one of them.
bool hasXRefs(const Document*, bool dirtyOnly);
bool hasDirtyXRefs(const Document*);
// Adds the dirty documents below the document that are no read-only copies. A document that isn't open has none.
void getDirtyRefdDocs(Document*, std::set<const Document*>& dirty);
// Whether a gated document is reached through links that are neither auxiliary nor derived.
bool hasGatedRefdDoc(Document*);
void removeInvalidDocuments(std::set<const Document*>&);  // Drops those that aren't open, with an alert for each.

// For each chain that holds the document: the documents above it, the nearest first.
std::set<std::vector<Document*>> getReferencingRWDocChains(const Document*);
bool isDocInRefdRWChain(const Document*, const Document* owner);
// Of the documents above it in a chain, the nearest one that has a path, and so was not created in a context; else
// null.
const Document* nonCIPParent(const Document*);

// Whether the file has a link that is not auxiliary. False when it can't be read.
bool documentReferencesOthers(const std::wstring& path);
// Whether the document is a 3-D design with a link that is not auxiliary, or a circuit-design project.
bool isDistributedDesign(Document*);
// How many different designs are reached, the document included, and the length of the longest way. Auxiliary links
// are never followed; when types are given, only links of those are.
std::tuple<unsigned short, unsigned short> getDepthOfExternalComponentsInAssembly(
    Document*, const std::set<LinkMgmtType::ELinkType>& linkTypes);
// Appends the documents that links other than auxiliary ones lead to, each after those that it links to, and the
// document itself last.
void getTopologicallySortedChildren(Document*, std::vector<Document*>& sorted);
// Whether the entities of the document and of those below it refer only to these documents, and strongly only where an
// associative or required link backs that. Each document that fails raises an alert, and `message` lists its
// references.
bool validateBackRefs(const Document*, std::wstring& message);

// The document below this one that has the version; null when there is none.
Document* findChildDoc(Document*, const std::wstring& versionUri);
// Finds an asset of that guid below the asset, and answers its document. A nil id and an empty URI fit any document.
// When none has the version, the answer is one of the same lineage, else the only document in memory with such an
// asset, if the document of the first asset leads to it, else null.
Document* findChildDoc(Asset*, const boost::uuids::uuid& documentId, const std::wstring& versionUri,
                       const boost::uuids::uuid& assetGuid);
// Whether the document had the version before it was copied into an archive. When it is only of the same lineage, it
// becomes the candidate.
bool findChildDocInO3Z(const std::wstring& lineageUri, const std::wstring& targetUrl, Document*, Document*& candidate);
// The factory of a member of a configured design, when the factory is edited in the member's context; else null.
Document* editedFactoryDocForSave(const Document* member);
}
