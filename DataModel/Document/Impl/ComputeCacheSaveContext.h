#pragma once
// Writes a document with its computed results into a file that stands for the same document: identifier, name and
// properties are kept.
#include "DataModel/Document/Impl/WriteToDiskSaveContext.h"

namespace Qv {
class ComputeCacheSaveContext : public WriteToDiskSaveContext {
public:
  ComputeCacheSaveContext(Document* document, const std::wstring& path, bool skipPreviews)
      : WriteToDiskSaveContext(document, path) {
    m_bSkipPreviews = skipPreviews;
  }
};
}
