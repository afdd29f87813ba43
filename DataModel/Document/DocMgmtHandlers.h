#pragma once
// The application's say in document management. Handlers register themselves; the newest is asked first, until one
// decides. They belong to the thread that owns the documents.
#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
class Status;

class IDocMgmtHandler {
public:
  enum EDocMgmtOpCode : std::uint32_t {
    eCancel,
    eNotHandled,  // ask the next one
    eProceed,
    eError  // for opening from the server layer only
  };
  using Documents = std::set<Document*>;
  using DocumentText = std::function<std::wstring(const Document*)>;

  static EDocMgmtOpCode notifyAssetDirtyFirstTime(Asset*);
  static EDocMgmtOpCode notifyClosingDirtyDocuments(const Documents&, const DocumentText&);
  static EDocMgmtOpCode notifyEditingReadOnlyDocuments(const Documents&, const std::wstring& operation);
  static EDocMgmtOpCode notifySavingReadOnlyFiles(const Documents&);
  static EDocMgmtOpCode notifySavingFirstTime(const Documents&);
  static EDocMgmtOpCode notifySavingMigratedFiles(const Documents&);
  // The same, but puts an error into the status when no handler decides, since nobody has cancelled the save then.
  static EDocMgmtOpCode notifySavingMigratedFiles(const Documents&, Status&);
  static EDocMgmtOpCode notifyPreClosingDocuments(const Documents&);
  static EDocMgmtOpCode notifyOpenDocumentFromServerLayer(const std::wstring& path, Document*&, const std::wstring&);
  static EDocMgmtOpCode notifyCloseDocumentFromServerLayer(Document*);

protected:
  IDocMgmtHandler() { _register(this); }
  IDocMgmtHandler(const IDocMgmtHandler&) {}  // a copy is not registered
  IDocMgmtHandler& operator=(const IDocMgmtHandler&) { return *this; }
  virtual ~IDocMgmtHandler();

  // The library asks these:
  //   onAssetDirtyFirstTime       before a clean asset gets dirty; eCancel stops a request, but no Asset::markDirty()
  //   onEditingReadOnlyDocuments  before a request or a new asset changes a document whose file is read-only
  //   onSavingReadOnlyFiles       at a save, to make files writable: those of the document and of all changed ones
  //                               below it, and that of an assembly in whose context a part was edited
  //   onSavingFirstTime           at a save, to give new documents their paths; after a failure, Document::clearPath()
  //                               lets the next save ask again
  //   onSavingMigratedFiles       at a save that converts files of an older version for good
  // The application asks the others, through the functions above. So Document::close() drops unsaved changes without a
  // question: call notifyClosingDirtyDocuments() before it.
  virtual EDocMgmtOpCode onAssetDirtyFirstTime(Asset*) { return eNotHandled; }
  virtual EDocMgmtOpCode onClosingDirtyDocuments(const Documents&, DocumentText) { return eNotHandled; }
  virtual EDocMgmtOpCode onEditingReadOnlyDocuments(const Documents&, const std::wstring&) { return eNotHandled; }
  virtual EDocMgmtOpCode onSavingReadOnlyFiles(const Documents&) { return eNotHandled; }
  virtual EDocMgmtOpCode onSavingFirstTime(const Documents&) { return eNotHandled; }
  virtual EDocMgmtOpCode onSavingMigratedFiles(const Documents&) { return eNotHandled; }
  virtual EDocMgmtOpCode onPreClosingDocuments(const Documents&) { return eNotHandled; }
  virtual EDocMgmtOpCode onOpenDocumentFromServerLayer(const std::wstring&, Document*&, const std::wstring&) {
    return eNotHandled;
  }
  virtual EDocMgmtOpCode onCloseDocumentFromServerLayer(Document*) { return eNotHandled; }

private:
  static std::vector<IDocMgmtHandler*>& _handlers();
  static void _register(IDocMgmtHandler*);
  static void _unregister(IDocMgmtHandler*);
  template <class Question>
  static EDocMgmtOpCode ask(EDocMgmtOpCode otherwise, Question, bool errorDecides = false);
};

class DocMgmtServerHandler : public IDocMgmtHandler {  // the library's own: the oldest, so the last to be asked
protected:
  EDocMgmtOpCode onAssetDirtyFirstTime(Asset*) override { return eProceed; }
  EDocMgmtOpCode onEditingReadOnlyDocuments(const Documents&, const std::wstring&) override { return eProceed; }
  EDocMgmtOpCode onSavingReadOnlyFiles(const Documents&) override { return eCancel; }
  EDocMgmtOpCode onSavingFirstTime(const Documents&) override { return eProceed; }
};
}
