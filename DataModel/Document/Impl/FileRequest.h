#pragma once
#include <memory>
#include <string>

namespace Qv {
class DocumentNode;

// A file to open, and the options for that.
struct FileRequest {
  std::wstring path;
  std::wstring originalPath;  // if this is not empty and differs from the path, the document is opened for reference
  std::shared_ptr<DocumentNode> node = nullptr;
  bool noUI = false;
  bool noGraphics = false;
};
}
