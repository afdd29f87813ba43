#pragma once
#include "DataModel/Document/DocumentType.h"

#include <memory>
#include <string>

namespace Qv {
class TextCommandParameters;

// Finds the document type of a name. Without a name, it finds the only type that there is. If there is none, it makes a
// type for tests, but only without a name or for "VelkornDocument".
class DocumentTypeFinder {
public:
  DocumentTypeFinder() : DocumentTypeFinder(std::string()) {}
  DocumentTypeFinder(const TextCommandParameters&, unsigned index);
  DocumentType* documentType() const { return m_pDocumentType; }  // may be null

private:
  explicit DocumentTypeFinder(const std::string& name);

  DocumentType* m_pDocumentType;
  std::shared_ptr<DocumentType> m_pOwned;
};
}
