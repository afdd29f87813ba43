/*
 * Describes which kinds of segments exist, which migrators a type carries and how a type is found
 * by its identifier. A type that registers does so in its constructor, so code that defines one
 * only makes the object and keeps it alive while lookups may return it. Lookups give borrowed
 * pointers, or null when nothing is registered under the identifier. The migrator lists can be
 * changed by anyone, but reading them and setting the numbers is left to derived and friend
 * classes.
 */
#pragma once
// The kind of a segment. Types register themselves with the manager, which does not own them.
#include "DataModel/Migration/MigrationInfo.h"

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class AssetType;

class SegmentType {
public:
  enum EVelkornType : std::uint32_t {
    eUnknown = 0,
    eDesign = 1,
    eTransient = 2,
    eAddIn = 3,  // defined by an add-in under its own identifier
    eTransientTransacted = 4,
    eZOR = 5,
    eBrowser = 6
  };

  SegmentType(const std::string& identifier, const std::string& addIn, bool transacting);
  SegmentType(const std::string& identifier, EVelkornType, bool transacting);
  SegmentType(const AssetType*, EVelkornType, bool transacting);
  ~SegmentType();
  // The registry holds the address of the object. A copy would not be the registered one, yet its
  // destructor would remove the entry that they share by identifier.
  SegmentType(const SegmentType&) = delete;
  SegmentType& operator=(const SegmentType&) = delete;

  const std::string& identifier() const { return m_identifier; }
  const std::string& addIn() const { return m_addIn; }
  EVelkornType velkornType() const { return m_velkornType; }
  bool transacting() const { return m_bTransacting; }
  bool transient() const { return m_bTransient; }
  // True for the unknown and transient kinds as well, since only eAddIn is ruled out.
  bool isVelkorn() const { return m_velkornType != eAddIn; }
  // A type of these kinds gets no identifier when it is made with an asset type. Add-in types
  // don't count as temporary.
  static bool isTempSegmentType(EVelkornType type) {
    return type == eUnknown || type == eTransient || type == eTransientTransacted;
  }
  std::wstring toString() const;

  void appendSegmentMigrator(const std::string& name, unsigned number, const std::string& author,
                             const std::string& description, const std::string& module = {});
  void insertSegmentMigrator(const std::string& name, unsigned number, const std::string& author,
                             const std::string& description, const std::string& anchor, bool after,
                             const std::string& module = {});
  void eraseSegmentMigrator(const std::string& name);

protected:
  friend class MigrationDebugHelper;
  friend class SegmentBinaryMetaStreamer;
  friend class SegmentImpl;
  const std::vector<SegmentMigrationInfo>& segmentMigrationInfos() const { return m_segmentMigrationInfos; }
  const MaxMigratorNumbers& maxMigratorNumbers() const { return m_maxMigratorNumbers; }
  unsigned maxMigratorNumber(const std::string& module) const { return m_maxMigratorNumbers.of(module); }
  // Overwrites the number of the module and leaves the list of migrators as it is.
  void maxMigratorNumber(const std::string& module, unsigned number) { m_maxMigratorNumbers[module] = number; }
  unsigned maxServerMigratorNumber() const { return maxMigratorNumber(SegmentMigrationInfo::serverModuleName()); }
  void maxServerMigratorNumber(unsigned number) { maxMigratorNumber(SegmentMigrationInfo::serverModuleName(), number); }
  void appendServerSegmentMigrators();

private:
  void appendServerSegmentMigrator(const std::string& name, unsigned number, const std::string& author,
                                   const std::string& description);

  // The key in the registry, so it must not change while the type is registered.
  std::string m_identifier;
  std::string m_addIn;
  EVelkornType m_velkornType;
  bool m_bTransacting;
  bool m_bTransient = false;
  std::vector<SegmentMigrationInfo> m_segmentMigrationInfos;
  MaxMigratorNumbers m_maxMigratorNumbers;
};

// The short names of the kinds that files hold.
extern const std::map<int, std::string> segmentTypeNames;

// The type identifier that a short name stands for in asset manifests below version 18.
std::string legacySegmentTypeId(const std::string& assetTypeIdentifier, const std::string& shortName);

class SegmentTypeMgr {
public:
  static SegmentTypeMgr* get();
  SegmentType* segmentType(const std::string& identifier) const;
  SegmentType* segmentType(const AssetType*, SegmentType::EVelkornType) const;  // for design, ZOR, browser; else null
  SegmentType* segmentType(const Asset*, SegmentType::EVelkornType) const;
  SegmentType* getUnknownSegmentType() const;
  SegmentType* getTransientSegmentType() const;
  SegmentType* getTransientTransactedSegmentType() const;
  void types(std::vector<SegmentType*>&) const;  // appends them in the order of their identifiers

private:
  friend class SegmentType;
  SegmentTypeMgr() = default;
  // Runs while the type is still under construction, so it may use only what the constructor has
  // set by then, above all the identifier.
  void registerType(SegmentType*);  // ignored when its identifier is taken
  void unregisterType(SegmentType*);

  std::map<std::string, SegmentType*> m_types;
};
}
