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
  // Tries every asset, and leaves alone what is there already. Its outcome replaces what the status held, except for
  // the note that a document was opened in a context without a relationship graph.
  void load(Status&);

private:
  const std::vector<Asset*> m_assets;
};
}
