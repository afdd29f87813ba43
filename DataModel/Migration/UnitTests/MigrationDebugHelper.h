#pragma once
// A scope in which the process behaves as an older version of the application did, so that the ordinary saver writes
// old files. For tests and benches, on one thread; no other document may be in use meanwhile.
#include "DataModel/Migration/MigrationInfo.h"
#include "Platform/Objects/MetaType.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class AssetType;
class DocumentType;
class MemberSet;
class Segment;
class SegmentType;

class MigrationDebugHelper {
public:
  MigrationDebugHelper();   // empties the three logs of migrator runs
  ~MigrationDebugHelper();  // puts everything back, and empties the logs of asset and document migrators
  MigrationDebugHelper(const MigrationDebugHelper&) = delete;
  MigrationDebugHelper& operator=(const MigrationDebugHelper&) = delete;

  // Makes that version of an entity class or value struct the current one. Old members lie in migration helpers, so an
  // object with such members needs its helpers before it is written.
  void changeMetaTypeVersion(MetaType* metaType, unsigned version);
  void createMigrationHelpers(MetaType* valueMetaType, void* value);  // for the struct and its bases
  void deleteMigrationHelpers(MetaType* valueMetaType, void* value);

  // Sets the number that new data is stored with: the number of the last migrator that the data has been through, plus
  // one.
  void changeAssetTypeVersion(AssetType* type, const std::string& module, unsigned number);
  void changeDocumentTypeVersion(DocumentType* type, const std::string& module, unsigned number);
  void changeSegmentTypeVersion(SegmentType* type, const std::string& module, unsigned number);
  void changeAssetTypeVersion(AssetType* type, unsigned number) {
    changeAssetTypeVersion(type, AssetMigrationInfo::appModuleName(), number);
  }
  void changeDocumentTypeVersion(DocumentType* type, unsigned number) {
    changeDocumentTypeVersion(type, DocumentMigrationInfo::appModuleName(), number);
  }
  void changeSegmentTypeVersion(SegmentType* type, unsigned number) {
    changeSegmentTypeVersion(type, SegmentMigrationInfo::appModuleName(), number);
  }

private:
  template <class Type>
  void changeMemberSet(Type* type, unsigned version, const std::function<void(MemberSet*)>& fill);
  template <class Type>
  static void replaceMemberSet(Type* type, MemberSet* set);
  template <class Type>
  void changeNumber(Type* type, const std::string& module, unsigned number);

  MetaTypeDebugHelper m_metaTypeDebugHelper;
  Segment* const m_pSegment;  // in this segment, objects are made to measure older member sets
  std::vector<std::unique_ptr<MemberSet>> m_newMemberSets;
  std::vector<std::function<void()>> m_restorations;  // run last to first
};
}
