#pragma once
// Writes a document with its computed results into a file that stands for the same document: identifier, name and
// properties are kept.
#include "DataModel/Document/Impl/Writing/WriteToDiskSaveContext.h"
#include "DataModel/Links/LinkMgr.h"

namespace Qv {
class ComputeCacheSaveContext : public WriteToDiskSaveContext {
public:
  ComputeCacheSaveContext(Document* document, const std::wstring& path, bool skipPreviews)
      : WriteToDiskSaveContext(document, path) {
    m_bSkipPreviews = skipPreviews;
  }

  // The file is opened as a copy, whose links are followed from its original.
  std::wstring linkBase() const override { return LinkMgr::get(document())->sourceDocPath(); }
};
}
