#pragma once
// The segment that a test or a sample command works on.
#include "DataModel/Document/DocumentType.h"

#include <memory>
#include <string>

namespace Qv {
class Asset;
class Document;
class Segment;
class TextCommandParameters;
class ZipPackage;

class SegmentFinder {
public:
  struct SegmentFinderData {
    bool makeNew;     // in a new document; else the last one that was found, or the one of the last document
    bool closeAtEnd;  // the segment's document
  };
  static SegmentFinderData makeNew() { return {true, false}; }
  static SegmentFinderData makeNewThenDelete() { return {true, true}; }
  static SegmentFinderData useExisting() { return {false, false}; }
  static SegmentFinderData useExistingThenDelete() { return {false, true}; }
  static void useExistingAsset(Asset*);  // for the next finder that reuses a segment

  explicit SegmentFinder(const SegmentFinderData&);
  ~SegmentFinder();
  SegmentFinder(const SegmentFinder&) = delete;
  SegmentFinder& operator=(const SegmentFinder&) = delete;

  Segment* primarySegment() const { return m_pSegment; }  // a design segment; null when nothing was found
  Asset* asset() const;
  Document* document() const;

private:
  static Segment* makeSegment();
  static Segment* findSegment();

  static Segment* c_pLastPrimarySegment;
  static Asset* c_pExistingAsset;
  Segment* m_pSegment;
  const SegmentFinderData m_data;
};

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

// A document without a package gets one for a scope; it is saved at the end unless it is read only.
class DocumentPackageScope {
public:
  DocumentPackageScope(Document*, bool readOnly);
  ~DocumentPackageScope();
  DocumentPackageScope(const DocumentPackageScope&) = delete;
  DocumentPackageScope& operator=(const DocumentPackageScope&) = delete;

private:
  Document* const m_pDocument;
  const bool m_bReadOnly;
  bool m_bOpened = false;
};
}
