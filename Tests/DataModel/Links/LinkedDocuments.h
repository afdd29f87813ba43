#pragma once
// Designs in a temporary folder that reference each other. Each has a root "root" with the design's name. For each part
// that it uses, it has a link and a root with the part's name. That root owns the part's root.
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/TemporaryFolder.h"

namespace Qv {
class LinkedDocumentsTest : public DocumentsTest {
protected:
  using ELinkStatus = LinkMgmtType::ELinkStatus;
  using ELinkType = LinkMgmtType::ELinkType;
  using EPathType = LinkMgmtType::EPathType;
  using Node = EntityTests::Node;
  using Names = std::vector<std::string>;

  // Names are paths from the folder, without the extension.
  std::filesystem::path file(const std::string& name) const { return m_folder.path() / (name + ".design"); }
  std::wstring path(const std::string& name) const { return file(name).wstring(); }
  const std::filesystem::path& folder() const { return m_folder.path(); }

  Document* create(const std::string& name) const;  // the document has its path, but no file yet
  void use(Document*, const std::string& part, ELinkType = ELinkType::eRequired,
           EPathType = EPathType::eRelative) const;
  void make(const std::string& name, const Names& parts = {}, ELinkType = ELinkType::eRequired,
            EPathType = EPathType::eRelative) const;  // makes the design, saves it and closes it
  Document* open(const std::string& name) const;      // also loads the entities
  static void save(Document*);                        // saves the document even if it has not changed
  void rename(const std::string& name, const std::wstring& text) const;  // changes the root of the saved design

  static StrongRef<Node> root(const Document*, const std::string& name = "root");  // loads the entities if need be
  static Document* partOf(const Document* document, unsigned index = 0) {
    return document->asset(0u)->refdAsset(index)->document();
  }
  template <class Documents>
  static std::string namesOf(const Documents& documents) {
    std::string names;
    for (const Document* const document : documents)
      names += (names.empty() ? "" : " ") + std::filesystem::path(document->path()).stem().string();
    return names;
  }
  // What the entities reach, as in "top(sub(bolt) ?)". A "?" is a reference whose target is missing.
  static std::string tree(const Document*);
  std::string openFiles() const;  // in the order in which they were registered
  static std::shared_ptr<LinkInfo> onlyLink(const Document*);

private:
  const TemporaryFolder m_folder;
};
}
