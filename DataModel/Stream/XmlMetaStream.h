#pragma once
// The part "MetaStream.xml" of a segment: what a load needs before any entity is read.
//
//   MetaStream SegmentName SegmentId CurrentVersion LastSavedSoftwareVersion PersistedVersion="1" HighestId
//     SegmentType SegmentTypeId Addin VelkornType
//     PreviousSavedVersions > PreviousSavedVersion*           ; text: a uuid
//     PersistedMetaTypeRecords > PersistedMetaTypeRecord* MetaTypeId BaseMetaTypeId Version Addin EntityIds
//     RootEntityIds EntityIds="3-17-40-"
#include "Platform/Streams/Xml.h"

#include <string>

namespace Qv {
class Segment;
class Status;

class XmlMetaStream {
public:
  XmlMetaStream(Segment* segment, bool isReading, IXmlWriteStream* stream)
      : m_pSegment(segment), m_bReading(isReading), m_pWriteStream(stream) {}
  void initialize(Status& status);  // for reading: gets the document
  void terminate(Status& status);   // after writing: puts the document where it belongs

  XMLDocument& document() { return m_document; }
  Segment* segment() const { return m_pSegment; }
  XMLNode rootNode() const { return m_document.root(); }
  XMLNode metaStreamNode() const;

#define QV_META_STREAM_NAMES(X)                              \
  X(metaStreamKey, "MetaStream")                             \
  X(segmentNameAttr, "SegmentName")                          \
  X(segmentIdAttr, "SegmentId")                              \
  X(currentVersionAttr, "CurrentVersion")                    \
  X(lastSavedSoftwareVerAttr, "LastSavedSoftwareVersion")    \
  X(persistedVersionAttr, "PersistedVersion")                \
  X(highestIdAttr, "HighestId")                              \
  X(segmentTypeKey, "SegmentType")                           \
  X(segmentTypeIdAttr, "SegmentTypeId")                      \
  X(addinAttr, "Addin")                                      \
  X(velkornTypeAttr, "VelkornType")                          \
  X(previousSavedVersionsKey, "PreviousSavedVersions")       \
  X(previousSavedVersionKey, "PreviousSavedVersion")         \
  X(persistedMetaTypeRecordsKey, "PersistedMetaTypeRecords") \
  X(persistedMetaTypeRecordKey, "PersistedMetaTypeRecord")   \
  X(metaTypeIdAttr, "MetaTypeId")                            \
  X(baseMetaTypeIdAttr, "BaseMetaTypeId")                    \
  X(versionAttr, "Version")                                  \
  X(entityIdsAttr, "EntityIds")                              \
  X(rootEntityIdsKey, "RootEntityIds")                       \
  /* reserved: nothing writes them */                        \
  X(entityIdAttr, "EntityId")                                \
  X(rootIdAttr, "RootId")                                    \
  X(previewDicKey, "PreviewDictionary")                      \
  X(previewItemKey, "PreviewItem")                           \
  X(previewTypeAttr, "PreviewType")                          \
  X(previewFormatAttr, "PreviewFormat")                      \
  X(previewWidthAttr, "PreviewWidth")                        \
  X(previewHeightAttr, "PreviewHeight")                      \
  X(previewRowPitchAttr, "PreviewRowPitch")                  \
  X(specialEntityRecordsKey, "SpecialEntityRecordsKey")      \
  X(specialEntityRecordKey, "SpecialEntityRecordKey")        \
  X(specialVersionKey, "SpecialVersion")                     \
  X(specialSegmentVersionAttr, "SpecialSegmentVersion")
#define X(name, text)                                    \
  static const XMLString& name() {                       \
    static const auto& string = *new XMLString(L##text); \
    return string;                                       \
  }
  QV_META_STREAM_NAMES(X)
#undef X
  static const std::wstring& metaStreamPartName();

private:
  XMLDocument m_document;
  Segment* const m_pSegment;
  const bool m_bReading;
  IXmlWriteStream* const m_pWriteStream;
};
}
