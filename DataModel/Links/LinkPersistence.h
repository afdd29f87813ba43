#pragma once
// The records of links in document manifests.
#include <memory>
#include <string>

namespace Qv {
class IBinaryReadStream;
class IBinaryWriteStream;
class LinkInfo;
class XMLNode;

// A link and the number of its uses to store. In memory it may have more uses.
struct StoredLink {
  std::shared_ptr<LinkInfo> link;
  unsigned useCount;
};

class Link {
public:
  // `version` is the version of the manifest. A loaded link is persistent and has no manager yet.
  static std::shared_ptr<LinkInfo> load(const IBinaryReadStream*, const std::string& documentType, unsigned version);
  static void save(const std::shared_ptr<LinkInfo>&, unsigned useCount, IBinaryWriteStream*, unsigned version);
  // Stores all uses of the link.
  static void save(const std::shared_ptr<LinkInfo>&, IBinaryWriteStream*, unsigned version);

  // Read and write the elements "Link" of XML manifests. Of a link's attributes, these contain only the mark for a
  // recovery.
  static std::shared_ptr<LinkInfo> load(const XMLNode&);
  static void save(const std::shared_ptr<LinkInfo>&, unsigned useCount, const XMLNode&);

private:
  static void finishLoad(LinkInfo&, const std::wstring& resolvedPath);
  static void prepareSave(LinkInfo&);
};
}
