/*
 * Declares one unit test per line through QV_UNIT_TEST, each with UnitTest as its second argument.
 * The list goes from changes to members and class hierarchies on to the migrators of assets and
 * documents, and ends with the ways a file can be opened.
 */
#pragma once
// Built-in tests that write files as older versions did, and open them again.
#include "Platform/Commands/UnitTest.h"

namespace Qv {
// The first three kinds of change are listed twice, once for a member of the class itself and once
// for a member of its base.
QV_UNIT_TEST(migrationNewMemberAddedTest, UnitTest);
QV_UNIT_TEST(migrationNewBaseMemberAddedTest, UnitTest);
QV_UNIT_TEST(migrationMemberDeletedTest, UnitTest);
QV_UNIT_TEST(migrationBaseMemberDeletedTest, UnitTest);
QV_UNIT_TEST(migrationMemberTypeChangedTest, UnitTest);
QV_UNIT_TEST(migrationBaseMemberTypeChangedTest, UnitTest);
QV_UNIT_TEST(migrationDataMembersMovingToParentTest, UnitTest);
QV_UNIT_TEST(migrationDataMembersMovingToLeafTest, UnitTest);
QV_UNIT_TEST(migrationDataMembersMovingToRelativeTest, UnitTest);
QV_UNIT_TEST(migrationReparentByAddNewParentTest, UnitTest);
QV_UNIT_TEST(migrationReparentByRemoveOldParentTest, UnitTest);
QV_UNIT_TEST(migrationEntityAddedIntoAssetMigratorTest, UnitTest);
QV_UNIT_TEST(migrationValueInstanceAddedIntoAssetMigratorTest, UnitTest);
QV_UNIT_TEST(migrationSpecifyOrderofAssetMigratorsTest, UnitTest);
QV_UNIT_TEST(migrationAssetExtensionsMigratorsTest, UnitTest);
QV_UNIT_TEST(testDelayedAssetMigrator, UnitTest);
QV_UNIT_TEST(segmentMigrationDataMembersMovingToRelativeTest, UnitTest);
QV_UNIT_TEST(migrationDocumentMigratorTest, UnitTest);
QV_UNIT_TEST(migrationMultiDocDocumentMigratorsUnitTest, UnitTest);
QV_UNIT_TEST(migrationOpenNewVersionTest, UnitTest);
QV_UNIT_TEST(migrationOpenOldVersionInXMLTest, UnitTest);
QV_UNIT_TEST(migrationDisallowSchemaMigrationTest, UnitTest);
}
