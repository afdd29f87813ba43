#pragma once
// These classes find the documents that a root document references, and sort them into two lists: those that a save
// must write, and those that it can't write. In the first list, referenced documents come before those that reference
// them.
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
  // For each document that can't be saved because documents below it are read-only: these documents, with the reasons.
  const std::map<const Document*, Reasons>& unsavableReadOnlyDesignsContext() const;

protected:
  explicit IDocumentSaveVisitor(std::unique_ptr<IDocumentSaveVisitorImpl>);

private:
  const std::unique_ptr<IDocumentSaveVisitorImpl> m_pImpl;
};

// Finds the documents for a normal save.
class DocumentSaveVisitor : public IDocumentSaveVisitor {
public:
  DocumentSaveVisitor(const Document* root, const std::vector<const Document*>& toTreatAsDirty, bool directOnly);
};

// Finds the documents for a save that makes the root the latest version of its design.
class DocumentSaveAsLatestVisitor : public IDocumentSaveVisitor {
public:
  DocumentSaveAsLatestVisitor(const Document* root, bool directOnly);
};

// The base class for settings that an application attaches to a save. It has no data of its own.
class DocumentSetting {
public:
  DocumentSetting() = default;
  DocumentSetting(const DocumentSetting&) = default;
  DocumentSetting& operator=(const DocumentSetting&) = default;
  virtual ~DocumentSetting() = default;
};
}
