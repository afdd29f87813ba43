#pragma once
// Writes a document with its computed results into another file. The file represents the same document, so it keeps the
// identifier, the name and the properties.
#include "DataModel/Document/Impl/Writing/WriteToDiskSaveContext.h"
#include "DataModel/Links/LinkMgr.h"

namespace Qv {
class ComputeCacheSaveContext : public WriteToDiskSaveContext {
public:
  ComputeCacheSaveContext(Document* document, const std::wstring& path, bool skipPreviews)
      : WriteToDiskSaveContext(document, path) {
    m_bSkipPreviews = skipPreviews;
  }

  // The new file is opened as a copy, and the links of a copy are relative to its original.
  std::wstring linkBase() const override { return LinkMgr::get(document())->sourceDocPath(); }
};
}
