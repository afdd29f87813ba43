#pragma once
#include <string>

namespace Qv {
class Document;
class Status;

// Opens a document for the user and announces it as fully opened. It is no Request: its owner executes it directly.
class OpenDocumentRequest {
public:
  OpenDocumentRequest(std::wstring path, bool withUI) : m_path(std::move(path)), m_bWithUI(withUI) {}
  // The path of an exported design archive opens its root assembly.
  void execute(Status& status);
  Document* document() const { return m_pDocument; }  // null until an open has succeeded

private:
  std::wstring m_path;
  Document* m_pDocument = nullptr;
  bool m_bWithUI;  // also decides whether graphics are made
};
}
