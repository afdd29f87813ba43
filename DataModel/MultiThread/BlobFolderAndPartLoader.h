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
  // Goes through all assets, even when one fails, and leaves alone what exists already. The result replaces the former
  // status, except for the note that a document was opened in a context without a relationship graph.
  void load(Status&);

private:
  const std::vector<Asset*> m_assets;
};
}
