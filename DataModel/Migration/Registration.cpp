/*
 * Registers the versioned sample classes, their migrators and the migration tests.
 * registerMigration() calls the two local functions in turn, samples first, so the test objects
 * are constructed after the calls for the sample types. It has to run before a document is opened,
 * because the migrator factories are read without a lock from then on.
 */
#include "DataModel/Registration.h"

#include "DataModel/Migration/Samples/InternWorkerM.h"
#include "DataModel/Migration/Samples/ManagerM.h"
#include "DataModel/Migration/Samples/SimplePersonM.h"
#include "DataModel/Migration/Samples/SimpleStudentM.h"
#include "DataModel/Migration/Samples/SimpleWorkerM.h"
#include "DataModel/Migration/Samples/StudentM.h"
#include "DataModel/Migration/Samples/WorkerM.h"
#include "DataModel/Migration/UnitTests/MaxMigratorStateValidator.h"
#include "DataModel/Migration/UnitTests/MigrationUnitTestContext.h"
#include "DataModel/Migration/UnitTests/MigrationUnitTests.h"

namespace Qv {
namespace {
// Except for SimpleStudentM, the returned meta types are not used. The calls are made only for
// what they do on the way.
void registerVersionedSamples() {
  InternEmployeeM::s_metaType();
  ManagerM::s_metaType();
  // This registers just the class. A MigratorTable makes the object later, when a type declares
  // the migrator by its name.
  DocumentMigrator::registerClass<PeekEntitiesToMigrateDocumentMigrator>();
  DateM::s_metaType();
  EmployeeM::s_metaType();
  PersonInfoM::s_metaType();
  PersonM::s_metaType();
  AddressM::s_metaType();
  RaiseM::s_metaType();
  SimplePersonM::s_metaType();
  AssetMigrator::registerClass<SimplePersonMAssetMigrator>();
  SimpleStudentM::s_metaType()->disallowMigration(0);  // refuses files that hold objects of version 0
  SimpleWorkerM::s_metaType();
  StudentInfoM::s_metaType();
  StudentM::s_metaType();
  AssetMigrator::registerClass<StudentMAssetMigrator>();
  SegmentMigrator::registerClass<StudentMSegmentMigrator>();
  WorkerM::s_metaType();
  InternWorkerM::s_metaType();
  RaisesM::s_metaType();
  EmployeeNodeM::s_metaType();
}

void registerMigrationTests() {
  // The test objects are static, so they are constructed at the first call, in this order, and
  // last until the program ends. Automatic variables would be gone when the function returns.
  // Nothing reads the variables, so their names matter only within this function.
  static TestmigrationNewMemberAddedTest newMemberAdded;
  static TestmigrationNewBaseMemberAddedTest newBaseMemberAdded;
  static TestmigrationMemberDeletedTest memberDeleted;
  static TestmigrationBaseMemberDeletedTest baseMemberDeleted;
  static TestmigrationMemberTypeChangedTest memberTypeChanged;
  static TestmigrationBaseMemberTypeChangedTest baseMemberTypeChanged;
  static TestmigrationDataMembersMovingToParentTest dataMembersMovingToParent;
  static TestmigrationDataMembersMovingToLeafTest dataMembersMovingToLeaf;
  static TestmigrationDataMembersMovingToRelativeTest dataMembersMovingToRelative;
  static TestmigrationReparentByAddNewParentTest reparentByAddNewParent;
  static TestmigrationReparentByRemoveOldParentTest reparentByRemoveOldParent;
  static TestmigrationEntityAddedIntoAssetMigratorTest entityAddedIntoAssetMigrator;
  static TestmigrationValueInstanceAddedIntoAssetMigratorTest valueInstanceAddedIntoAssetMigrator;
  static TestmigrationSpecifyOrderofAssetMigratorsTest specifyOrderofAssetMigrators;
  static TestmigrationAssetExtensionsMigratorsTest assetExtensionsMigrators;
  static TesttestDelayedAssetMigrator testDelayedAssetMigrator;
  static TestsegmentMigrationDataMembersMovingToRelativeTest segmentMigrationDataMembersMovingToRelative;
  static TestmigrationDocumentMigratorTest documentMigrator;
  static TestmigrationMultiDocDocumentMigratorsUnitTest multiDocDocumentMigrators;
  static TestmigrationOpenNewVersionTest openNewVersion;
  static TestmigrationOpenOldVersionInXMLTest openOldVersionInXML;
  static TestmigrationDisallowSchemaMigrationTest disallowSchemaMigration;
  // Unlike the static objects above, these two calls would be made again if the function were
  // called a second time.
  registerTestMigrators();
  MaxMigratorStateValidator::registerValidation();
}
}

void registerMigration() {
  registerVersionedSamples();
  registerMigrationTests();
}
}
