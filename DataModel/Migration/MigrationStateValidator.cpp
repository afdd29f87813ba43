/*
 * Keeps two separate records: a set of fragment ids that may be dirtied, and a map with the state
 * of each fragment, keyed by document id and guid. Allowing a fragment doesn't create an entry in
 * the map, and neither record is checked against the other.
 */
#include "DataModel/Migration/MigrationStateValidator.h"

namespace Qv {
MigrationStateValidator::~MigrationStateValidator() = default;

// Joins the parts with an underscore, so "abc" and 12 give "abc_12".
std::string MigrationStateValidator::getAssetGuidWithSegmentId(const std::string& assetGuid, unsigned segmentId) {
  return assetGuid + '_' + std::to_string(segmentId);
}

std::string MigrationStateValidator::getDocIdWithGuid(const std::string& docId, const std::string& guid) {
  return docId + '_' + guid;
}

void MigrationStateValidator::allowMigratorToDirtyFragment(const std::string& fragmentId) {
  m_allowedFragments.insert(fragmentId);
}

bool MigrationStateValidator::isMigratorAllowedToDirtyFragment(const std::string& fragmentId) const {
  return m_allowedFragments.count(fragmentId) != 0;
}

void MigrationStateValidator::addMigratorDirtiedFragment(const std::string& migratorName, const std::string& docId,
                                                         const std::string& guid) {
  // Creates the entry if needed and keeps repeated names. The flag hasDirtied is not touched; it
  // has its own setter.
  m_fragments[getDocIdWithGuid(docId, guid)].migrators.push_back(migratorName);
}

void MigrationStateValidator::hasMigratorDirtiedFragment(bool hasDirtied, const std::string& docId,
                                                         const std::string& guid) {
  m_fragments[getDocIdWithGuid(docId, guid)].hasDirtied = hasDirtied;
}

bool MigrationStateValidator::hasMigratorDirtiedFragment(const std::string& docId, const std::string& guid) const {
  // Uses find() instead of the index operator, so that a question adds no entry and works on a
  // const object.
  const auto found = m_fragments.find(getDocIdWithGuid(docId, guid));
  return found != m_fragments.end() && found->second.hasDirtied;
}

void MigrationStateValidator::checkForDirtyFragment(bool check, const std::string& docId, const std::string& guid) {
  m_fragments[getDocIdWithGuid(docId, guid)].check = check;
}

bool MigrationStateValidator::checkForDirtyFragment(const std::string& docId, const std::string& guid) const {
  const auto found = m_fragments.find(getDocIdWithGuid(docId, guid));
  return found != m_fragments.end() && found->second.check;
}
}
