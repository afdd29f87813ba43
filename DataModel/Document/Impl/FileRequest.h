#pragma once
#include <memory>
#include <string>

namespace Qv {
class DocumentNode;

// A file to open, and how.
struct FileRequest {
  std::wstring path;
  std::wstring originalPath;  // Another one than the path makes it a document opened for reference.
  std::shared_ptr<DocumentNode> node = nullptr;
  bool noUI = false;
  bool noGraphics = false;
};
}
