// Documents that are opened or created for editing in the context of another one, the context document. That is their
// parent, or the document in whose context the parent itself is edited.
//
// Each is saved in a private copy of its file, which XRefContext.h describes. Promotion means that a document which is
// open already moves to such a copy. DocumentMgr::openForReferenceXA says what an application does with all this.
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentNest.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"
#include "DataModel/Document/Impl/XRefContext.h"
#include "DataModel/Document/TentativeOpen.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Utility/EIPMgr.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/UniqueString.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/Tasks.h"

#include <boost/filesystem/path.hpp>
#include <map>

namespace Qv {
namespace {
Document* contextOfParent(const Document* parent) {
  Document* const context = parent->contextDocumentForRWOpen();
  return context ? context : const_cast<Document*>(parent);
}

AssetDependencyMgr::Documents directParents(const Document* document) {
  AssetDependencyMgr::Documents parents = AssetDependencyMgr::get().reffingDocuments(document, /*all*/ false);
  parents.erase(document);
  return parents;
}

void firePromoted(Document* document) {
  const DocumentImpl::Busy busy(document->impl());
  const Irrevocable irrevocable;  // the document is in its context, and whoever has asked for it must get it
  DocumentEvent event(document, Event::eNone);
  DocumentEventSource::get()->fireDocumentPromotedForReadWrite(&event);
}

void enterContext(Document* document, Document* contextDocument) {
  document->impl()->use().leaveWindow();
  document->impl()->contextDocumentForRWOpen(contextDocument);
  document->impl()->contextFolderName(DocumentMgr::get()->contextForDoc(contextDocument, /*create*/ true));
  if (contextDocument->impl()->flags().openedFromArchive) document->impl()->flags().openedFromArchive = true;
}
}

// ---- Context numbers ----

// A new context gets the wanted number if that is free.
XRefContext* DocumentMgrImpl::xRefContext(const Document* document, bool create, int wantedNumber) {
  const ScopedLock lock(m_lock, create ? ScopedLock::eWriter : ScopedLock::eReader);
  if (const auto found = m_contexts.find(document); found != m_contexts.end()) return found->second.get();
  if (!create || !document) return nullptr;
  std::set<int> used{0};
  for (const auto& [other, context] : m_contexts) used.insert(context->number());
  for (const auto& context : m_endedContexts) used.insert(context->number());
  const int number = used.contains(wantedNumber) ? *used.rbegin() + 1 : wantedNumber;
  return (m_contexts[document] = std::make_shared<XRefContext>(number)).get();
}

std::wstring DocumentMgr::contextForDoc(const Document* document, bool create) {
  const XRefContext* const context = m_pImpl->xRefContext(document, create);
  return context ? context->name() : std::wstring();
}

std::wstring DocumentMgr::getContextFolderName(const Document* document, bool create) {
  return contextForDoc(document, create);
}

bool DocumentMgrImpl::replaceContextDocument(const Document* oldContext, const Document* newContext) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  auto entry = m_contexts.extract(oldContext);
  if (!entry) return false;
  // Otherwise, the close of the old document ends its context.
  entry.key() = m_contexts.contains(newContext) ? oldContext : newContext;
  m_contexts.insert(std::move(entry));
  return true;
}

void DocumentMgrImpl::endContext(const Document* document) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto entry = m_contexts.extract(document);
  lock.release();
  if (!entry) return;
  const std::shared_ptr<XRefContext>& context = entry.mapped();
  catchAndAlert([&] { context->removeFiles(); });
  if (!context->isInUse()) return;
  lock.acquire(m_lock, /*writer*/ true);
  m_endedContexts.push_back(context);
}

void DocumentMgrImpl::leaveEndedContexts(const std::wstring& path) {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto contexts = m_endedContexts;
  lock.release();
  if (contexts.empty()) return;
  for (const auto& context : contexts) catchAndAlert([&] { context->documentLeft(path); });
  lock.acquire(m_lock, /*writer*/ true);
  std::erase_if(m_endedContexts, [](const auto& context) { return !context->isInUse(); });
}

// Does nothing during a recovery, which restores work that was saved in contexts itself, and looks for it in its former
// place.
void DocumentMgrImpl::rescueWorkOfContexts(const Document* assembly) {
  if (AutoSaveController::get()->inFileRecoveryProcess()) return;
  std::map<std::wstring, XRefContext::Originals> folders;
  for (const Document* const document : AssetDependencyMgr::get().refdDocumentsAll(assembly)) {
    if (document->path().empty()) continue;
    const std::wstring name = LinkUtility::fileName(LinkUtility::filePathOf(document));
    const std::wstring original = LinkUtility::originalPathOf(document);
    folders[LinkUtility::folderOfOriginal(original)][name] = original;
  }
  for (const auto& [folder, originals] : folders)
    for (const std::wstring& copies : LinkUtility::foldersOfCopies(originals.begin()->second))
      XRefContext::rescueSavedWork(copies, originals);
}

// ---- Opening ----

namespace {
// The file that a private copy is made from: the one at the path, or its shared copy. If the node names a file in a
// context, that file is used.
std::wstring sourceForContext(const std::wstring& path, const Document* parent, DocumentNode* node) {
  std::wstring source = path;  // if the file is missing, the error names this path
  const std::wstring contextName = DocumentMgr::get()->contextForDoc(contextOfParent(parent), /*create*/ false);
  LinkUtility::redirectFileForReference(path, source, contextName);
  if (!node) return source;
  if (LinkUtility::getContextFolderFilePath(node->xRefFilePath()).empty()) node->xRefFilePath(source);
  return node->xRefFilePath();
}

// Finds a document that was made in the context, or was edited there and has got another file since.
Document* documentWithoutCopy(const std::wstring& original, const Document* contextDocument) {
  Document* const document = DocumentMgr::get()->document(original);
  return document && document->contextDocumentForRWOpen() == contextDocument ? document : nullptr;
}

// Whether the document shows changes that its original lacks. Changes of a shared copy don't count, since no save
// writes them.
bool hasUnpublishedChanges(const Document* document) {
  const XRefContext* const context =
      DocumentMgr::get()->impl()->xRefContext(document->contextDocumentForRWOpen(), /*create*/ false);
  return !document->isReadOnlyRefdDoc() && (document->isDirty(/*askAdapters*/ false) ||
                                            (context && context->hasUnpublishedWork(document->absolutePath())));
}

// Whether the document or its parts show changes that a new copy of the document would lack. A new copy doesn't share
// parts that are edited in a context. While references open shared copies, it doesn't share parts that were inserted
// from their own window either.
bool hasChangesThatCopiesLack(const Document* document) {
  const auto isSharedWithCopies = [](const Document* part) {
    return LinkUtility::filePathOf(part) == LinkUtility::expectedFileForReference(LinkUtility::originalPathOf(part));
  };
  const auto partsThatCopiesLack = [&](const Document* assembly) {
    const AssetDependencyMgr::Documents shown = AssetDependencyMgr::get().refdDocumentsDirect(assembly);
    std::vector<const Document*> parts(shown.begin(), shown.end());
    std::erase_if(parts, isSharedWithCopies);
    return parts;
  };
  return std::ranges::any_of(walkFrom(document, partsThatCopiesLack), hasUnpublishedChanges);
}

// Warns of changes that the user may see in the parent, or in the shared document of the file, but that a new copy of
// the file lacks.
void warnOfChangesThatCopiesLack(const std::wstring& original, const Document* parent, const Document* shared,
                                 Status& status) {
  AssetDependencyMgr::Documents shown = AssetDependencyMgr::get().refdDocumentsDirect(parent);
  std::erase_if(shown, [&](const Document* part) { return LinkUtility::originalPathOf(part) != original; });
  if (shared) shown.insert(shared);
  const auto changed = std::ranges::find_if(shown, hasChangesThatCopiesLack);
  if (changed == shown.end()) return;
  status.addWarning(
      formatText(L"%1% shows changes that are not in its file or those of its parts. "
                 L"The copy that is edited in the context lacks them.",
                 (*changed)->displayName()));
}

// Whether the application may show the document in a window of its own. Any lock may stand for a window, except for the
// locks of edits in place, and locks on a shared copy, which no save writes.
bool hasWindowOfItsOwn(const Document* document) {
  const DocumentUse& use = document->impl()->use();
  return use.isInWindow() || (!document->isReadOnlyRefdDoc() && use.ownLocks() > EIPMgr::get().eipLocksOn(document));
}

// Promotion takes the document away from all who use it, so nobody but the parent may use it. The document must not be
// the one in whose context the parent is edited, nor have a window of its own, since a save from there must go to the
// document's own file.
bool canBePromotedFor(const Document* parent, const Document* document) {
  if (document == parent || document == parent->contextDocumentForRWOpen() || document->contextDocumentForRWOpen() ||
      hasWindowOfItsOwn(document))
    return false;
  const AssetDependencyMgr::Documents parents = directParents(document);
  const bool isForParent = parents.empty() ? document->openedForReference() : parents.contains(parent);
  return isForParent && DocumentMgr::get()->canBePromotedForWrite(document);
}

void warnOfSaveSinceCopied(const Document* document, Status& status) {
  const std::wstring original = LinkUtility::originalPathOf(document);
  if (original == document->absolutePath() || !DocumentSaveContext::hasWorkOfOthers(original, document)) return;
  status.addWarning(formatText(StringTable::getLocalizedString("QvDataModel", "SavedSinceCopied",
                                                               "%1% has been saved since the state that is edited "
                                                               "here, which lacks any change made there."),
                               document->originalPath()),
                    "SavedSinceCopied");
}
}

Document* DocumentMgr::openForReferenceXA(const std::wstring& path, Document* parent, Status& status,
                                          std::shared_ptr<DocumentNode> node) {
  const Clock clock(UniqueString::find("DocumentMgr::openForReferenceXA", true));
  const GeneralTaskDisabler noTasks;
  Document* document = nullptr;
  bool alreadyOpen = false;
  TentativeOpen opened;
  catchInto(status, DocumentNest::unknownException, [&] {
    const std::wstring source = sourceForContext(path, parent, node.get());
    document = m_pImpl->openForReferenceXA(source, path, parent, status, alreadyOpen, node);
  });
  if (!document) return nullptr;
  opened.keep();
  if (alreadyOpen)
    document->impl()->use().cancelClose();
  else
    document->impl()->postOpen();
  warnOfSaveSinceCopied(document, status);
  return document;
}

// There are three ways, in this order: the file is edited in the context already; its shared document moves there,
// since only the parent uses it; a private copy is opened.
Document* DocumentMgrImpl::openForReferenceXA(const std::wstring& pathToOpenFrom, const std::wstring& path,
                                              Document* parent, Status& status, bool& alreadyOpen,
                                              const std::shared_ptr<DocumentNode>& node) {
  QV_CHECK(parent->openedForEdit() || parent->isReadOnlyOnDisk(),
           "pParentDoc->openedForEdit() || pParentDoc->isReadOnlyOnDisk()");
  Document* const contextDocument = contextOfParent(parent);
  const DocumentImpl::Busy busyParent(parent->impl()), busyContext(contextDocument->impl());
  XRefContext& context = *xRefContext(contextDocument, /*create*/ true);
  const std::wstring source = LinkUtility::absolutePath(pathToOpenFrom);
  const std::wstring original = LinkUtility::originalFilePath(LinkUtility::absolutePath(path));

  alreadyOpen = true;
  const auto editForParentToo = [&](Document* edited) {
    contextDocument->impl()->addToRefdRWDocChain(edited, parent);
    return edited;
  };
  if (Document* const edited = documentXA(source, context.name())) return editForParentToo(edited);
  if (Document* const edited = documentWithoutCopy(original, contextDocument)) return editForParentToo(edited);
  const std::wstring copy = context.placeCopy(source, original, status);
  if (copy.empty()) return nullptr;
  if (Document* const edited = document(copy, /*asSpelled*/ true)) return editForParentToo(edited);

  // The document that has saved the copy was closed meanwhile.
  const bool hasSavedWork = context.wasSavedSinceCopied(copy);
  Document* const shared = hasSavedWork ? nullptr : unlessOutdated(document(source));
  if (shared && !shared->isOnDisk()) {  // the document has got a new path, but its save there has failed
    status.addError(formatText(L"%1% has to be saved before it can be edited in a context.", shared->displayName()));
    return nullptr;
  }
  if (shared && canBePromotedFor(parent, shared)) {
    if (!updateRefDocForXA(shared, parent, /*addToChain*/ true, status)) return nullptr;
    firePromoted(shared);  // receivers hear of the move and of this open
    return shared;
  }

  alreadyOpen = false;
  if (!hasSavedWork) {
    warnOfChangesThatCopiesLack(original, parent, shared, status);
    if (!context.copy(source, copy, original, status)) return nullptr;
  }
  return openCopyInContext(copy, original, parent, status, node);
}

Document* DocumentMgrImpl::documentXA(const std::wstring& path, const std::wstring& context) const {
  QV_CHECK(!path.empty());
  QV_CHECK(!context.empty());
  const boost::filesystem::path file(path);
  for (const boost::filesystem::path& candidate : {file, file.parent_path() / context / file.filename()})
    if (Document* const found = document(candidate.generic_wstring(), /*asSpelled*/ true);
        found && found->contextFolderName() == context && found->contextDocumentForRWOpen())
      return found;
  return nullptr;
}

Document* DocumentMgrImpl::openCopyInContext(const std::wstring& copy, const std::wstring& original, Document* parent,
                                             Status& status, const std::shared_ptr<DocumentNode>& node) {
  if (Utility::openAsLatestEnabled() && !node && !status.matchingNote("openForReferenceXAWithoutRG").first)
    status.add(StatusCode::makeNote(L"openForReferenceXA must be called with DocumentNode when OpenAsLatest is enabled",
                                    "openForReferenceXAWithoutRG"));
  Document* const contextDocument = contextOfParent(parent);
  DocumentMetaDataMgr::get()->addContextFlag(copy, xRefContext(contextDocument, /*create*/ true)->name());
  Document* const document = openFile({copy, original, node}, status, {});
  if (!document) return nullptr;
  const DocumentImpl::Busy busy(document->impl());
  enterContext(document, contextDocument);
  contextDocument->impl()->addToRefdRWDocChain(document, parent);
  firePromoted(document);
  return document;
}

// ---- Promotion ----

namespace {
// Whether the document has at most one parent, that parent has at most one, and so on.
bool hasSingleLineOfParents(const Document* document) {
  AssetDependencyMgr::Documents parents = directParents(document), met;
  while (parents.size() == 1 && met.insert(*parents.begin()).second) parents = directParents(*parents.begin());
  return parents.size() <= 1;
}

// Whether an undo may bring the document back into a place outside the contexts of its parents.
bool mayComeBackElsewhere(const Document* document, const AssetDependencyMgr::Documents& parents) {
  const auto mayShowIt = [&](const Document* other) {
    return other->impl()->use().holds(document) &&
           std::ranges::count(parents, contextOfParent(other), contextOfParent) == 0;
  };
  return document->impl()->use().isHeld() && std::ranges::any_of(DocumentMgr::get()->impl()->documents(), mayShowIt);
}
}

bool DocumentMgr::canBePromotedForWrite(const Document* document) const {
  return m_pImpl->canBePromotedForWrite(document);
}

// If a parent is itself shared and can't be edited, the change would show in each place where that parent is used. An
// undo may show it in other places too.
bool DocumentMgrImpl::canBePromotedForWrite(const Document* document) const {
  if (document->impl()->flags().openedFromArchive || IConfigMemberUtil::get()->cannotPromoteForWrite(*document))
    return false;
  const AssetDependencyMgr::Documents parents = directParents(document);
  if (mayComeBackElsewhere(document, parents)) return false;
  const bool isPartOfEditedOne = parents.size() == 1 && (*parents.begin())->openedForEdit();
  return isPartOfEditedOne || hasSingleLineOfParents(document);
}

void DocumentMgr::updateRefDocForXA(Document* xRefDocument, Document* parent, bool addToChain) {
  Status status;
  catchInto(status, DocumentNest::unknownException,
            [&] { m_pImpl->updateRefDocForXA(xRefDocument, parent, addToChain, status); });
  QV_CHECK(!status.isError(), status.toString());
}

bool DocumentMgrImpl::updateRefDocForXA(Document* xRefDocument, Document* parent, bool addToChain, Status& status) {
  AutoSaveGate::pass(nullptr);
  Document* const contextDocument = contextOfParent(parent);
  const DocumentImpl::Busy busy(xRefDocument->impl()), busyParent(parent->impl()), busyContext(contextDocument->impl());
  if (!QV_CHECK(xRefDocument->isOnDisk(), "pXRefDoc->isOnDisk()") || !QV_CHECK(xRefDocument != contextDocument))
    return false;
  if (const std::wstring refusal = Occupation::refusal(Occupation::eRelink, xRefDocument); !refusal.empty()) {
    status.addError(refusal);
    return false;
  }
  if (!moveIntoContext(xRefDocument, contextDocument, status)) return false;
  if (addToChain) catchAndAlert([&] { contextDocument->impl()->addToRefdRWDocChain(xRefDocument, parent); });
  firePromoted(xRefDocument);
  return true;
}

// Moves the document from its file to a private copy of that.
bool DocumentMgrImpl::moveIntoContext(Document* document, Document* contextDocument, Status& status) {
  XRefContext& context = *xRefContext(contextDocument, /*create*/ true);
  const std::wstring source = document->absolutePath(), original = LinkUtility::originalPathOf(document);
  const std::wstring copy = context.placeCopy(source, original, status);
  if (!QV_CHECK(copy != source, "false")) return true;  // the document was in this context already
  if (copy.empty() || !QV_CHECK(!this->document(copy, /*asSpelled*/ true)) ||
      !context.copy(source, copy, original, status))
    return false;
  DocumentMetaDataMgr::get()->addContextFlag(copy, context.name());
  const Irrevocable irrevocable;
  enterContext(document, contextDocument);
  catchAndAlert([&] { document->impl()->updatePaths(original, copy, /*dirtying*/ false); });
  // A recovery would put the document's present backup in the place of the original. So the document needs a new
  // backup, and so do the documents below it, whose backups lie beside its own, and its parents, whose backups lead to
  // the original.
  AssetDependencyMgr::Documents concerned = directParents(document);
  for (Document* const below : walkLinks(document)) concerned.insert(below);
  for (const Document* const one : concerned)
    if (!AutoSaveController::get()->getAutoSavedFile(one).empty()) one->impl()->markNeedsAutoSave();
  return true;
}

// ---- Creating ----

Document* DocumentMgr::createInContext(Document* parent, AssetType* type, const AssetSubType* subType, Status& status) {
  Document* const contextDocument = contextOfParent(parent);
  const DocumentImpl::Busy busyParent(parent->impl()), busyContext(contextDocument->impl());
  if (status.isError()) return nullptr;
  Document* const document = type ? create(type, subType, status, {}) : create();
  if (document && status.isError()) document->close();
  if (!document || status.isError()) return nullptr;
  document->impl()->contextDocumentForRWOpen(contextDocument);
  document->impl()->contextFolderName(contextForDoc(contextDocument, /*create*/ true));
  const DocumentImpl::Busy busy(document->impl());
  contextDocument->impl()->addToRefdRWDocChain(document, parent);
  return document;
}

Document* DocumentMgr::createInContext(Document* parent, AssetType* type, Status& status) {
  return createInContext(parent, type, AssetSubTypeMgr::get().defaultSubType().get(), status);
}

std::pair<Document*, Status> DocumentMgr::createInContext(Document* parent, DocumentType* type,
                                                          const std::wstring& originalPath) {
  Status status;
  Document* const document = createInContext(parent, /*assetType*/ nullptr, status);
  if (document) {
    document->documentType(type);
    document->impl()->originalPath(originalPath);
  }
  return {document, status};
}

// ---- Recovering ----

namespace {
struct RecoveredPart {
  Document* document;
  std::wstring original;
};

// A configured design that was edited together with one of its members. Only the backup of the member has a link to it.
struct EditedFactory {
  Document* document;  // null when the design had no changes, and so no backup
  std::wstring original;
  Document* parent;  // the parent of the member
};

// Takes the factories from the links of the member, which doesn't reference them.
void takeFactoriesOf(const Document* member, Document* parent, std::vector<EditedFactory>& factories) {
  LinkMgr* const links = LinkMgr::find(member);
  if (!links) return;
  for (const auto& [name, link] : links->allLinkInfos()) {
    if (!LinkUtility::isRecoveryCDLink(link)) continue;
    factories.push_back({link->toDocument(), LinkMgrImpl::originalOf(*link), parent});
    links->removeLink(name, /*removeAll*/ true);
  }
}

// The file from which a private copy is made. For a cloud file this is the shared copy, if there is one, since that has
// the metadata of its version beside it.
std::wstring sourceOf(const boost::filesystem::path& copy, const std::wstring& original) {
  const boost::filesystem::path shared = copy.parent_path().parent_path() / copy.filename();
  const bool hasShared = DocumentMetaDataMgr::get()->isCloudFile(original) && LinkUtility::fileExists(shared.wstring());
  return hasShared ? shared.generic_wstring() : original;
}

// The number of the context folder in which the document was edited. 0 when the document was made in the context, and
// has no file.
int numberOfContext(const Document* document) {
  const std::wstring name = LinkUtility::getContextFolderFilePath(document->path());
  return XRefContext::isFolderName(name) && name.size() <= 6 ? std::stoi(name) : 0;  // no context has a longer number
}
}

// Puts the recovered documents back into their context. The context gets its former number if that is free. With
// another number, it could take the paths of documents that are still to come back into other contexts.
void DocumentMgrImpl::restoreContext(Document* contextDocument, Status& status) {
  AutoSaveGate::pass(nullptr);
  const DocumentImpl::Busy busy(contextDocument->impl());
  std::vector<RecoveredPart> parts;
  std::vector<EditedFactory> factories;
  std::unordered_set<const Document*> met;
  for (Document* const parent : walkLinks(contextDocument))
    for (Document* const child : linkedDocuments(parent))
      if (child->impl()->awaitsRecoveredContext() && met.insert(child).second) {
        parts.push_back({child, LinkMgrImpl::originalOf(*LinkMgr::find(parent)->linkInfo(child))});
        takeFactoriesOf(child, parent, factories);
      }
  if (parts.empty()) return;

  int number = 0;
  for (const auto& [document, original] : parts) number = std::max(number, numberOfContext(document));
  xRefContext(contextDocument, /*create*/ true, number);
  for (const auto& [document, original] : parts)
    catchInto(status, DocumentNest::unknownException,
              [&] { restoreIntoContext(document, original, contextDocument, status); });
  contextDocument->impl()->recalculateRWChains();
  for (const auto& [document, original, parent] : factories)
    if (document && document->contextDocumentForRWOpen() == contextDocument)
      contextDocument->impl()->addToRefdRWDocChain(document, parent);
    else
      DocumentMgr::get()->openForReferenceXA(original, parent, status, /*node*/ {});
}

// Gives a document with a path a new private copy, to which its next save goes. If a part was edited in two contexts,
// only one document can have this copy. The other one becomes another version.
void DocumentMgrImpl::restoreIntoContext(Document* document, const std::wstring& original, Document* contextDocument,
                                         Status& status) {
  if (!document->path().empty()) {
    XRefContext& context = *xRefContext(contextDocument, /*create*/ true);
    const std::wstring copy = context.placeCopy(document->absolutePath(), original, status);
    const Document* const atCopy = copy.empty() ? nullptr : this->document(copy, /*asSpelled*/ true);
    if (atCopy && atCopy != document) return;
    if (copy.empty() || !context.copy(sourceOf(copy, original), copy, original, status)) return;
    DocumentMetaDataMgr::get()->addContextFlag(copy, context.name());
    document->impl()->updatePaths(original, copy, /*dirtying*/ true);
    document->syncCloudDocProperties(copy);  // the document may have got this path before its metadata was there
  }
  enterContext(document, contextDocument);
}

Document* LinkUtility::openCrashRecoveredInPlaceXRefDoc(const std::wstring& path, Document* contextDocument) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status, /*graph*/ nullptr);
  if (!QV_CHECK(document, L"Failed to recover inplace XRef doc:" + status.toString())) return nullptr;
  if (!contextDocument) return document;
  enterContext(document, contextDocument);
  // The design that the member has brought along.
  Document* const factory = DocumentMgr::get()->document(document->factoryLocalPath());
  if (factory && factory->impl()->awaitsRecoveredContext()) enterContext(factory, contextDocument);
  return document;
}
}
