#pragma once

namespace Qv {
class Document;

// Marks a document as blocked for the user while an edit in place is being set up. Blockers don't nest: the first one
// that ends unblocks the document. UI thread only.
class EIPUIBlocker {
public:
  explicit EIPUIBlocker(const Document* = nullptr);
  EIPUIBlocker(const EIPUIBlocker&) = default;
  EIPUIBlocker& operator=(const EIPUIBlocker&) = default;
  ~EIPUIBlocker();
  static bool blocking(const Document*);

private:
  const Document* m_pDocument;
};
}
