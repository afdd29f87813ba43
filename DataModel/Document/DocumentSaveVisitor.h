#pragma once
// Walk the documents that a root document references and sort them: those that a save must write, referenced ones
// before those that reference them, and those that it can't write.
#include "DataModel/Utility/DocumentSavability.h"

#include <map>
#include <memory>
#include <utility>
#include <vector>

namespace Qv {
class Document;
class IDocumentSaveVisitorImpl;

class IDocumentSaveVisitor {
public:
  using Reasons = std::vector<std::pair<const Document*, UnsavableReason>>;

  virtual ~IDocumentSaveVisitor();
  IDocumentSaveVisitor(const IDocumentSaveVisitor&) = delete;
  IDocumentSaveVisitor& operator=(const IDocumentSaveVisitor&) = delete;
  std::vector<Document*> savableDocs() const;
  std::vector<Document*> unsavableDocs() const;
  const Reasons& savableDocsWithReason() const;
  const Reasons& unsavableDocsWithReason() const;
  // For each document that can't be saved because documents below it are read-only: which ones these are.
  const std::map<const Document*, Reasons>& unsavableReadOnlyDesignsContext() const;

protected:
  explicit IDocumentSaveVisitor(std::unique_ptr<IDocumentSaveVisitorImpl>);

private:
  const std::unique_ptr<IDocumentSaveVisitorImpl> m_pImpl;
};

class DocumentSaveVisitor : public IDocumentSaveVisitor {  // for a save
public:
  DocumentSaveVisitor(const Document* root, const std::vector<const Document*>& toTreatAsDirty, bool directOnly);
};

class DocumentSaveAsLatestVisitor : public IDocumentSaveVisitor {  // for making the root its design's latest version
public:
  DocumentSaveAsLatestVisitor(const Document* root, bool directOnly);
};

// The base for settings that an application attaches to a save. It carries no data.
class DocumentSetting {
public:
  DocumentSetting() = default;
  DocumentSetting(const DocumentSetting&) = default;
  DocumentSetting& operator=(const DocumentSetting&) = default;
  virtual ~DocumentSetting() = default;
};
}
