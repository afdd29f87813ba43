#pragma once
// Lets the application decide in document management. Handlers register themselves. The newest one is asked first, then
// the others until one decides. Use them only on the thread that owns the documents.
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
    eNotHandled,  // the next handler is asked
    eProceed,
    eError  // only for opening from the server layer
  };
  using Documents = std::set<Document*>;
  using DocumentText = std::function<std::wstring(const Document*)>;

  // These ask the handlers. The answer is eProceed when there is nothing to ask about. When no handler decides, it is
  // eCancel, but eProceed from the last three.
  static EDocMgmtOpCode notifyAssetDirtyFirstTime(Asset*);
  static EDocMgmtOpCode notifyClosingDirtyDocuments(const Documents&, const DocumentText&);
  static EDocMgmtOpCode notifyEditingReadOnlyDocuments(const Documents&, const std::wstring& operation);
  static EDocMgmtOpCode notifySavingReadOnlyFiles(const Documents&);
  static EDocMgmtOpCode notifySavingFirstTime(const Documents&);
  static EDocMgmtOpCode notifySavingMigratedFiles(const Documents&);
  // Does the same, but adds an error to the status when no handler decides, since then nobody has cancelled the save.
  static EDocMgmtOpCode notifySavingMigratedFiles(const Documents&, Status&);
  static EDocMgmtOpCode notifyPreClosingDocuments(const Documents&);
  static EDocMgmtOpCode notifyOpenDocumentFromServerLayer(const std::wstring& path, Document*&, const std::wstring&);
  static EDocMgmtOpCode notifyCloseDocumentFromServerLayer(Document*);

protected:
  IDocMgmtHandler() { _register(this); }
  IDocMgmtHandler(const IDocMgmtHandler&) {}  // a copy is not registered
  IDocMgmtHandler& operator=(const IDocMgmtHandler&) { return *this; }
  virtual ~IDocMgmtHandler();

  // The library asks these functions:
  //   onAssetDirtyFirstTime       before a clean asset becomes dirty; eCancel stops a request, but not
  //                               Asset::markDirty()
  //   onEditingReadOnlyDocuments  before a request or a new asset changes a document whose file is read-only
  //   onSavingReadOnlyFiles       at a save, to make files writable: those of the document and of all changed documents
  //                               below it, and that of an assembly in whose context a part was edited
  //   onSavingFirstTime           at a save, to give new documents their paths; after a failure, Document::clearPath()
  //                               lets the next save ask again
  //   onSavingMigratedFiles       at a save that converts files of an older version for good
  // The other functions are asked only when the application calls the notify... functions above. For example,
  // Document::close() discards unsaved changes without a question. So call notifyClosingDirtyDocuments() before it.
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

// The library's own handler. It is the oldest one, so it is asked last.
class DocMgmtServerHandler : public IDocMgmtHandler {
protected:
  EDocMgmtOpCode onAssetDirtyFirstTime(Asset*) override { return eProceed; }
  EDocMgmtOpCode onEditingReadOnlyDocuments(const Documents&, const std::wstring&) override { return eProceed; }
  EDocMgmtOpCode onSavingReadOnlyFiles(const Documents&) override { return eCancel; }
  EDocMgmtOpCode onSavingFirstTime(const Documents&) override { return eProceed; }
};
}
