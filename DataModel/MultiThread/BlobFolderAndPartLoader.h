#pragma once
// Makes the blob folders and blob parts of all assets of a document from the directory of its package.
#include <vector>

namespace Qv {
class Asset;
class Document;
class Status;

class BlobFolderAndPartLoader {
public:
  explicit BlobFolderAndPartLoader(Document*);
  void load(Status&);  // tries every asset, and leaves alone what is there already

private:
  const std::vector<Asset*> m_assets;
};
}
