#pragma once
// The records of links in document manifests.
#include <memory>
#include <string>

namespace Qv {
class IBinaryReadStream;
class IBinaryWriteStream;
class LinkInfo;
class XMLNode;

// A link may have fewer uses in the file than in memory.
struct StoredLink {
  std::shared_ptr<LinkInfo> link;
  unsigned useCount;
};

class Link {
public:
  // The version is that of the manifest. A loaded link is persistent and belongs to no manager yet.
  static std::shared_ptr<LinkInfo> load(const IBinaryReadStream*, const std::string& documentType, unsigned version);
  static void save(const std::shared_ptr<LinkInfo>&, unsigned useCount, IBinaryWriteStream*, unsigned version);
  static void save(const std::shared_ptr<LinkInfo>&, IBinaryWriteStream*, unsigned version);  // with all its uses

  // Elements "Link" of XML manifests, which hold no attributes of links but the one that marks the link for a recovery
  static std::shared_ptr<LinkInfo> load(const XMLNode&);
  static void save(const std::shared_ptr<LinkInfo>&, unsigned useCount, const XMLNode&);

private:
  static void finishLoad(LinkInfo&, const std::wstring& resolvedPath);
  static void prepareSave(LinkInfo&);
};
}
