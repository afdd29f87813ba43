#pragma once
#include "DataModel/Document/DocumentType.h"

#include <memory>
#include <string>

namespace Qv {
class TextCommandParameters;

// The document type of a name; for no name the only one there is. "VelkornDocument" is made when it is missing.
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
