#pragma once
// The registry of open documents, which owns them.
#include "DataModel/Document/LinkEdits.h"
#include "Platform/Objects/ApiObjects.h"

#include <boost/uuid/uuid.hpp>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Qv {
class Asset;
class AssetSubType;
class AssetType;
class AssetUuidGenerator;
class Document;
class DocumentMgrImpl;
class DocumentNode;
class DocumentType;
class RelationshipGraph;
class Status;

class DocumentMgr : public Jf::imp::IJoinface {
public:
  using UpdateLinkInfo = Qv::UpdateLinkInfo;
  static DocumentMgr* get();
  DocumentMgrImpl* impl() const { return m_pImpl; }

  // Lookups of documents, of assets and of types. One that finds nothing returns null. Any thread may call them. On a
  // thread other than the UI thread, the returned document may close at any time, so hold it open first:
  //   Document* const document = mgr->document(path);
  //   const DelayDocumentClosing held(document);
  //   if (held.documentCloseDelayed()) ...
  unsigned documents() const;
  Document* document(unsigned index) const;
  // Any path that leads to the file finds its document, also a relative one or one through a symbolic link.
  Document* document(const std::wstring& path) const;
  // Copies of a file share its identifier. Returns how many documents have it, and the n-th of them.
  std::pair<unsigned, Document*> document(const boost::uuids::uuid&, unsigned n) const;
  // The open documents that the node stands for, and that have the same documents below them as the node. Only for the
  // UI thread, since it looks into the links of the documents.
  std::vector<Document*> document(const std::shared_ptr<DocumentNode>&) const;
  std::vector<Document*> documents(const boost::uuids::uuid&) const;
  Document* documentByLineage(const std::wstring& lineageId, unsigned index) const;
  // Appends to the vector and returns its size. Given null, it returns how many documents have the lineage.
  unsigned documentsByLineage(const std::wstring& lineageId, std::vector<Document*>*, bool includeOpening,
                              bool skipOpenedForReference) const;
  std::vector<Document*> documentsByUrl(const std::wstring& url, bool includeOpening,
                                        bool skipOpenedForReference) const;
  Document* documentByPathAndTime(const std::wstring& path, const std::wstring& time) const;
  const Document* documentByVersionAndTime(const std::wstring& versionUrn, const std::wstring& time) const;
  Document* documentByPathHash(std::uint64_t) const;
  Document* documentBySessionWideId(unsigned) const;
  std::wstring documentTimestamp(const Document*) const;
  Document* bestDocument(const std::wstring& pathOrName) const;  // null when the start of a name fits several
  unsigned indexOf(const Document*) const;                       // 0xFFFFFFFF when absent
  bool isValid(const Document*, bool acceptOpening) const;  // true while the document is open; the pointer may be stale
  std::vector<Document*> dirtyDocuments() const;
  std::vector<Document*> dirtyForAutosaveDocuments() const;
  std::set<std::string> lineageUrls() const;

  // ---- Assets in memory and what could not be closed ----
  // With `onlyLive`, appends the assets that are neither deleted nor undone. Without it, replaces the vector by all
  // assets.
  void getAssetsInMemory(std::vector<Asset*>&, bool onlyLive) const;
  // Appends the assets that are deleted or undone, and those that nothing locks.
  void getUnreferencedAssets(std::vector<Asset*>&) const;
  // An asset or a document leaks when it is closed while the application still holds one of its entities.
  void getLeakedAssetsInMemory(std::vector<Asset*>&) const;
  std::vector<Document*> getLeakedDocsInMemory() const;

  // ---- Document types ----
  // A DocumentType calls these two itself.
  void registerType(DocumentType*);
  void unregisterType(DocumentType*);
  unsigned documentTypes() const;
  DocumentType* documentType(unsigned index) const;
  DocumentType* documentType(const std::string& identifier) const;
  DocumentType* documentType(const std::wstring& extension) const;  // the extension includes the point
  DocumentType* documentType(const AssetType*) const;
  DocumentType* documentType(const AssetType*, const std::wstring& path) const;
  // Reads the file unless its document is open. False when it is missing, damaged or in XML.
  bool getAllAssetTypeFromDoc(const std::wstring& path, std::set<std::string>& typeIdentifiers) const;

  // All functions below are for the UI thread. They return when their work is done, even if their name says otherwise.

  // Creation. The manager owns the new document, which has no path and is not on disk.

  // Opens the file as a new, dirty document with an identifier of its own. Null on failure, with the reason in the
  // status.
  Document* create(const std::wstring& templatePath, Status&);
  // These two make a clean document with one asset, which is the active one. The extension chooses the document type;
  // without it the asset type does. Null when a type is null.
  Document* create(AssetType*, Status&, std::wstring extension = {});
  Document* create(AssetType*, const AssetSubType*, Status&, std::wstring extension = {});
  // Makes a document of the default type without assets. It cannot be saved until it has one.
  Document* create(std::optional<boost::uuids::uuid> = std::nullopt);
  // These three make a document that is edited in the context of the parent, or of the parent's context document. Null
  // on failure, with the reason in the status.
  std::pair<Document*, Status> createInContext(Document* parent, DocumentType*, const std::wstring& originalPath);
  Document* createInContext(Document* parent, AssetType*, Status&);
  Document* createInContext(Document* parent, AssetType*, const AssetSubType*, Status&);

  // Opens the package at the path with all that it references, or returns the document that is open from it already.
  // Only manifests are read: Asset::fullyInitializeIfNeeded loads an asset's entities. Null on failure, with the reason
  // in the status. With a graph, references are resolved to the versions that it names.
  Document* open(const std::wstring& path, bool noUI, bool noGraphics, Status&, std::shared_ptr<RelationshipGraph>);
  Document* open(const std::wstring& path, Status&, std::shared_ptr<RelationshipGraph> = {});
  // Opens a file that is to be referenced, from its copy while the option `referenceSpecificVersion` is on. Once an
  // asset references the document, it closes with the last reference. No save writes the changes of such a copy.
  Document* openForReference(const std::wstring& path, bool noUI, bool noGraphics, Status&,
                             std::shared_ptr<DocumentNode>);
  Document* openForReference(const std::wstring& path, Status&, std::shared_ptr<DocumentNode>);
  // Opens the file for editing in the context of the parent. Null on failure, with the reason in the status. Otherwise
  // the result is the first of these documents that exists:
  // - the document of the file that is edited in the context already;
  // - the document that the parent references. It then moves into the context, unless another document uses it too, it
  //   belongs to an archive or holds computed results, or the application has opened or locked the original itself;
  // - the document of a new private copy. The references of the parent's entities, also passive ones, still lead to the
  //   former document, and the application has to set them to the entities of the copy. Asset.h tells what else the
  //   classes of these entities do.
  // A save writes the file in the context. The application publishes it in three steps:
  // 1. It calls this once more, with the path of the document. The status has the warning "SavedSinceCopied" while the
  //    original holds a save that the document is not based on. Publishing would undo that save, so the application
  //    asks the user, or leaves the copy to be kept as another version.
  // 2. It copies the files in the folder of the document's external blobs, all but ".lock", over those of the same name
  //    beside the original, and then the document's file over the original. If a blob is deleted meanwhile, it isn't
  //    needed.
  // 3. If the original is open in a window without unsaved changes, it closes that and opens it anew. Otherwise the
  //    window shows the former state, and its next save keeps the published state as another version. While shared
  //    copies are off, other assemblies that show the original have to close before.
  // The copy is removed when neither it nor the context document is open any more. If it has saved work that the
  // original lacks, it is then kept beside the original as another version.
  // Saves and backups of the context document include only the copies that its references lead to, and the factories of
  // those that are members of configured designs. Other documents in the context need a save of their own.
  Document* openForReferenceXA(const std::wstring& path, Document* parent, Status&, std::shared_ptr<DocumentNode>);
  // Whether a referenced document can move into a context without changing under another document that uses it.
  bool canBePromotedForWrite(const Document*) const;
  void updateRefDocForXA(Document* xRefDocument, Document* parent, bool addToChain);
  // The name of the document's context, which is a number. Empty when the document has no context and `create` is
  // false. The folders of the context's copies have this name too, unless another program is editing in a folder of
  // that name.
  std::wstring contextForDoc(const Document*, bool create);
  std::wstring getContextFolderName(const Document*, bool create);
  // Returns whether the binary file could be read, and its document's identifier.
  std::pair<bool, std::string> readDocumentGuidFromDisk(const std::wstring& path);

  // ---- Saving and closing ----
  // Saves as Document::save does, each referenced document once. When one fails, all keep their marks.
  // saveInBackground() also returns when the files are written, but fires documentSavedInBackground in place of
  // documentSaved.
  void save(const std::vector<Document*>&, Status&);
  void saveInBackground(const std::vector<Document*>&, Status&);
  // Writes a binary package with the assets, which may come from several documents; these stay as they are. The path of
  // an open document or of a file that they reference is refused, and so are assets that share a name or a guid. A
  // reference to an asset that is not among them gets a link, or is dropped when either of the last two flags is set. A
  // failure leaves a file at the path as it was.
  void writeToDiskAsANewDocument(const std::vector<Asset*>&, DocumentType*, const std::wstring& path, Status&,
                                 bool includeHidden, bool dropXAssetRefsOutsideSave, bool omitLinks);
  // Returns the copies of the given assets, which must be loaded, in their order; none after a failure, which leaves no
  // copy in the target. The copies get free names and new guids. These come from the generator if there is one; the
  // call deletes it.
  std::vector<Asset*> copyAssetsToDocument(const std::vector<Asset*>&, Document* target, Status&, bool includeHidden,
                                           bool dropXAssetRefsOutsideCopy, bool copyBackReferenceLinks,
                                           AssetUuidGenerator*);
  // Closes every asset that nothing locks, also an active asset or one with unsaved changes. So first lock the assets
  // that have to stay. A document stays open without its assets, and an assembly that is opened before the document's
  // next open doesn't find them. Returns how many `getUnreferencedAssets` listed, closed or not.
  unsigned closeUnreferencedAssets();
  void remove(const Document*);  // removes the document only from the registry

  // Edits of binary files, whose documents may be open. Each edit replaces the file once, as a whole, and only when
  // something has changed. False, with the file as it was, when it is missing, read-only or damaged, has no links, or
  // can't be saved.
  bool updateLinkInfoOnDisk(const std::wstring& path, const std::wstring& linkName, const std::wstring& fromPath,
                            const std::wstring& toPath, const std::wstring& resolvedToPath,
                            const std::wstring& versionUrn, const std::wstring& lineageUrn,
                            const std::wstring& displayName);
  // When there are updates but the file has no links, this function raises an alert and makes the other changes.
  bool updateLinkInfoOnDisk(const std::wstring& path, const std::unordered_set<std::wstring>& linksToRemove,
                            const std::unordered_set<UpdateLinkInfo>& updates, bool removeRedirections,
                            const std::optional<std::string>& properties);
  bool updateAttributeForLinkInfoOnDisk(const std::wstring& path, const std::wstring& linkName,
                                        const std::vector<std::pair<std::string, std::wstring>>& attributes,
                                        bool remove);
  bool updateAttributeForLinkInfoOndisk(const std::wstring& path, const std::wstring& linkName,
                                        const std::vector<std::pair<std::string, std::wstring>>& attributes,
                                        bool remove) {  // the same function under another name
    return updateAttributeForLinkInfoOnDisk(path, linkName, attributes, remove);
  }
  bool updateUriForLinkInfoOndisk(const std::wstring& path, const std::wstring& linkName,
                                  const std::wstring& versionUrn);
  // These two edit the three files, as far as they exist. When a document is open from the second file, its cloud links
  // are also set in memory. While that document is dirty, its file gets them only with its next save.
  bool updateDocManifestLinkInfo(const std::wstring& first, const std::wstring& documentPath, const std::wstring& third,
                                 const std::wstring& linkName, const std::wstring& versionUrn);
  bool updateDocManifestLinkInfos(const std::wstring& first, const std::wstring& documentPath,
                                  const std::wstring& third,
                                  const std::unordered_map<std::wstring, std::string>& versionUrnsByLink);
  // In the file of an open document, leads the links that point into context folders to the shared copies again. False
  // when no link has changed.
  bool updateLinkInfoOnDiskRemoveContextPaths(const std::wstring& path);
  // Stops at the first file that fails. Returns whether the last file has changed.
  bool bulkUpdateLinkInfoOnDisk(const std::map<std::wstring, std::vector<LinkInfoDelta>>& deltasByPath);
  // Returns false also when there is no such link.
  bool removeLinkInfoOnDisk(const std::wstring& path, const std::wstring& linkName);
  bool updateLineageSnapshotOnDisk(const std::wstring& path, const std::wstring& snapshot);
  // Updates the links of other open cloud documents to the saved one.
  void updateLinkOnDocumentSaved(const Document* saved);

  // ---- Maintenance ----
  // Call this once for each file that was moved: from then on, its open document is found by the new path. The document
  // goes on saving to the old path until Document::path() gives it the new one.
  void remap(const std::wstring& oldPath, const std::wstring& newPath);
  // Checks the registry and the links of the open documents; the report tells what is wrong.
  bool validate(std::wstring& report) const;
  void addRecoveredXRefPath(const std::wstring&);
  void removeRecoveredXRefPath(const std::wstring&);
  std::set<std::wstring> getAllRecoveredXRefs() const;

private:
  DocumentMgr();
  ~DocumentMgr() override;
  const char* factoryId() const override;

  DocumentMgrImpl* m_pImpl;
};
}
