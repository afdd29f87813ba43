#pragma once
// Designs in a temporary folder that reference each other. Each has a root "root" with its name, and for each design
// that it uses a link and a root with that design's name, whose child is that design's root.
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

  // Names lead from the folder, and have no extension.
  std::filesystem::path file(const std::string& name) const { return m_folder.path() / (name + ".design"); }
  std::wstring path(const std::string& name) const { return file(name).wstring(); }
  const std::filesystem::path& folder() const { return m_folder.path(); }

  Document* create(const std::string& name) const;  // It has its path, but no file yet.
  void use(Document*, const std::string& part, ELinkType = ELinkType::eRequired,
           EPathType = EPathType::eRelative) const;
  void make(const std::string& name, const Names& parts = {}, ELinkType = ELinkType::eRequired,
            EPathType = EPathType::eRelative) const;                     // Saved and closed.
  Document* open(const std::string& name) const;                         // With its entities.
  static void save(Document*);                                           // Whether it has changed or not.
  void rename(const std::string& name, const std::wstring& text) const;  // Changes the root of the saved design.

  static StrongRef<Node> root(const Document*, const std::string& name = "root");  // Loads the entities if need be.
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
  static std::string tree(const Document*);  // "top(sub(bolt) ?)": what the entities reach; "?" waits for its target.
  std::string openFiles() const;             // In the order of their registration.
  static std::shared_ptr<LinkInfo> onlyLink(const Document*);

private:
  const TemporaryFolder m_folder;
};
}
