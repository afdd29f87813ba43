#pragma once
// The parts "Manifest.xml" of a package. One lies in its root, and one in each asset's folder. These classes name the
// elements and attributes, and read and write the parts. `DocumentManifest` and `AssetManifest` know what stands in
// them.
#include "Platform/Streams/Xml.h"

#include <string>

namespace Qv {
class Asset;
class Document;
class Status;
class ZipFolder;

class XmlManifestStream {
public:
#define QV_MANIFEST_NAMES(X)                                            \
  X(manifestKey, "Manifest")                                            \
  X(geLibVersionKey, "GeLibVersion")                                    \
  X(documentTypeKey, "DocumentType")                                    \
  X(idAttr, "Id")                                                       \
  X(descriptionAttr, "Description")                                     \
  X(currentVersionkey, "CurrentVersion")                                \
  X(lastSavedSoftwareVerKey, "LastSavedSoftwareVersion")                \
  X(persistedVersionKey, "PersistedVersion")                            \
  X(maxDocMigratorNumbersKey, "maxDocMigratorNumbersKey")               \
  X(maxDocMigratorNumberKey, "maxDocMigratorNumberKey")                 \
  X(maxDocMigratorNumberModuleKey, "maxDocMigratorNumberModuleKey")     \
  X(maxDocMigratorNumberValueKey, "maxDocMigratorNumberValueKey")       \
  X(previousSavedVersKey, "PreviousSavedVersions")                      \
  X(previousSavedVerKey, "PreviousSavedVersion")                        \
  X(linksKey, "Links")                                                  \
  X(linkKey, "Link")                                                    \
  X(linkNameAttr, "LinkName")                                           \
  X(linkFromPathAttr, "FromPath")                                       \
  X(linkToPathAttr, "ToPath")                                           \
  X(linkResolvedToPathAttr, "ResolvedToPath")                           \
  X(linkTypeAttr, "LinkType")                                           \
  X(linkPathTypeAttr, "PathType")                                       \
  X(linkUseCountAttr, "UseCount")                                       \
  X(linkTargetVersionsAttr, "TargetVersions")                           \
  X(linkRecoverCDAttr, "RecoverCD")                                     \
  X(linkProjectNameAttr, "ProjectName")                                 \
  X(assetsKey, "Assets")                                                \
  X(activeAssetGUIDAttr, "ActiveAsset")                                 \
  X(visibleAssetSequenceNamesAttr, "VisibleAssetSequenceNames")         \
  X(hiddenAssetSequenceNamesAttr, "HiddenAssetSequenceNames")           \
  X(assetNameAttr, "AssetName")                                         \
  X(assetGuidAttr, "AssetGuid")                                         \
  X(assetRevisionGuidAttr, "AssetRevisionGuid")                         \
  X(assetPhysicalChangeGuidAttr, "AssetPhysicalChangeGuid")             \
  X(assetTypeIdAttr, "AssetTypeId")                                     \
  X(assetSubTypeIdAttr, "AssetSubTypeId")                               \
  X(assetHiddenAttr, "AssetHidden")                                     \
  X(parentAssetGuidAttr, "ParentAssetGuid")                             \
  X(assetNextAvailableSegmentIdAttr, "AssetNextAvailableSegmentId")     \
  X(maxAssetMigratorNumbersKey, "maxAssetMigratorNumbersKey")           \
  X(maxAssetMigratorNumberKey, "maxAssetMigratorNumberKey")             \
  X(maxAssetMigratorNumberModuleKey, "maxAssetMigratorNumberModuleKey") \
  X(maxAssetMigratorNumberValueKey, "maxAssetMigratorNumberValueKey")   \
  X(referenceAssetsKey, "ReferenceAssets")                              \
  X(referenceAssetKey, "ReferenceAsset")                                \
  X(refdAssetUseCountAttr, "RefdAssetUseCount")                         \
  X(refdAssetLinkTypeAttr, "RefdAssetLinkType")                         \
  X(segmentsKey, "Segments")                                            \
  X(segmentKey, "Segment")                                              \
  X(segmentIdKey, "SegmentId")                                          \
  X(segmentNameKey, "SegmentName")                                      \
  X(segmentTypeKey, "SegmentType")                                      \
  /* of older files: not written any more */                            \
  X(addinIdAttr, "AuthoringAddinId")                                    \
  X(assetKey, "Asset")                                                  \
  X(assetTypeKey, "AssetType")                                          \
  X(extensionAttr, "Extension")                                         \
  X(identifierkey, "Identifier")                                        \
  X(isVelkornAttr, "IsVelkorn")                                         \
  X(nameAttr, "Name")                                                   \
  X(pathKey, "Path")                                                    \
  X(userNameAttr, "UserName")
#define X(name, text)                                    \
  static const XMLString& name() {                       \
    static const auto& string = *new XMLString(L##text); \
    return string;                                       \
  }
  QV_MANIFEST_NAMES(X)
#undef X
  static const std::wstring& manifestFileName();
};

class XmlDocManifestStream {
public:
  XmlDocManifestStream(Document*, bool isReading);  // in the root of its package
  XmlDocManifestStream(ZipFolder* root, bool isReading) : m_pRoot(root), m_bReading(isReading) {}
  void initialize(Status& status);  // for reading: gets the part
  void terminate(Status& status);   // after writing: makes the part, and removes the binary manifest

  XMLDocument& document() { return m_document; }
  XMLNode rootNode() const { return m_document.root(); }

private:
  XMLDocument m_document;
  ZipFolder* const m_pRoot;
  const bool m_bReading;
};

class XmlAssetManifestStream {
public:
  // For writing into the asset's folder, in the package that is being written.
  explicit XmlAssetManifestStream(Asset* asset) : m_pAsset(asset) {}
  explicit XmlAssetManifestStream(ZipFolder* folder) : m_pAssetFolder(folder) {}  // for reading
  void initialize(Status& status);
  void terminate(Status& status);

  XMLDocument& document() { return m_document; }
  XMLNode rootNode() const { return m_document.root(); }

private:
  XMLDocument m_document;
  Asset* const m_pAsset = nullptr;
  ZipFolder* const m_pAssetFolder = nullptr;
};
}
