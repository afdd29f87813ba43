#pragma once
// Bookkeeping for the application's migrators: which fragments of data they may dirty, and which they have dirtied.
#include <map>
#include <set>
#include <string>
#include <vector>

namespace Qv {
// Each pass of the migrators of an asset or segment has an empty validator. The library only provides it and reads
// nothing of it. It has no lock, so only one thread at a time may use it.
class MigrationStateValidator {
public:
  MigrationStateValidator() = default;
  virtual ~MigrationStateValidator();

  static std::string getAssetGuidWithSegmentId(const std::string& assetGuid, unsigned segmentId);  // a fragment id
  void allowMigratorToDirtyFragment(const std::string& fragmentId);
  bool isMigratorAllowedToDirtyFragment(const std::string& fragmentId) const;

  // Both questions about a fragment return false until the function of the same name has set the answer.
  void addMigratorDirtiedFragment(const std::string& migratorName, const std::string& docId, const std::string& guid);
  void hasMigratorDirtiedFragment(bool hasDirtied, const std::string& docId, const std::string& guid);
  bool hasMigratorDirtiedFragment(const std::string& docId, const std::string& guid) const;
  void checkForDirtyFragment(bool check, const std::string& docId, const std::string& guid);
  bool checkForDirtyFragment(const std::string& docId, const std::string& guid) const;

  // Puts a new validator into the slot of its owner until the end of the scope.
  class Scope;

private:
  struct Fragment {
    bool hasDirtied = false;
    bool check = false;
    std::vector<std::string> migrators;
  };
  static std::string getDocIdWithGuid(const std::string& docId, const std::string& guid);

  std::map<std::string, Fragment> m_fragments;
  std::set<std::string> m_allowedFragments;
};

class MigrationStateValidator::Scope {
public:
  explicit Scope(MigrationStateValidator*& slot) : m_slot(slot) { slot = &m_validator; }
  ~Scope() { m_slot = nullptr; }
  Scope(const Scope&) = delete;
  Scope& operator=(const Scope&) = delete;

private:
  MigrationStateValidator m_validator;
  MigrationStateValidator*& m_slot;
};
}
