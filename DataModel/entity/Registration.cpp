/*
 * Makes the entity classes, their text commands, a property generator and the unit tests known to
 * the program. registerEntity() is the entry point and calls the two helpers above it. Nearly
 * everything is a static local object, so it is constructed when control first reaches its line,
 * in the order of the lines, and a second call constructs nothing again. The objects live until
 * the program exits and are then destroyed in reverse order.
 */
#include "DataModel/Registration.h"

#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityChangeDetector.h"
#include "DataModel/entity/EntityChangeSummarizer.h"
#include "DataModel/entity/EntityEvents.h"
#include "DataModel/entity/IEntityObserver.h"
#include "DataModel/entity/Impl/BuiltinPropertyGenerator.h"
#include "DataModel/entity/TextCommands/PythonEntityObserver.h"
#include "DataModel/entity/TextCommands/TextCmdEntity.h"
#include "DataModel/entity/TextCommands/TextCmdEntityChange.h"
#include "DataModel/entity/TextCommands/TextCmdPEntity.h"
#include "DataModel/entity/UnitTests/EntityEventsUnitTests.h"
#include "DataModel/entity/UnitTests/EntityNameValueMapUnitTest.h"
#include "DataModel/entity/UnitTests/EntityTransactionUnitTest.h"

namespace Qv {
namespace {
// Runs after registerEntity() has registered INonTxdEntityObserver, so the base interface of
// PythonEntityObserver is registered before the derived one.
void registerPEntityCommands() {
  static InterfaceRegister observer("PythonEntityObserver", &PythonEntityObserver::queryInterfaceOrGetInterfaces);
  static TextCmdPEntityAddPreChange addPreChange;
  static TextCmdPEntityRemovePreChange removePreChange;
  static TextCmdPEntityAddPostChange addPostChange;
  static TextCmdPEntityRemovePostChange removePostChange;
  static TextCmdPEntityAddPreDelete addPreDelete;
  static TextCmdPEntityRemovePreDelete removePreDelete;
  static TextCommandSubjectAreaPEntity area;
  static TextCmdPEntityProperties properties;
  static TextCmdPEntitySetProperties setProperties;
  static TextCmdPEntityAddEntityCustomProperties addEntityCustomProperties;
  static TextCmdPEntityRemoveEntityCustomProperties removeEntityCustomProperties;
  static TextCmdPEntityID id;
  static TextCmdPEntitySegment segment;
  static TextCmdPEntityIsEntityOfInterface isEntityOfInterface;
  static TextCmdPEntityIsEntityOfAnyInterfaces isEntityOfAnyInterfaces;
  static TextCmdPEntityEntitiesOfInterface entitiesOfInterface;
  static TextCmdPEntityEntitiesOfAnyInterfaces entitiesOfAnyInterfaces;
  static TextCmdPEntityGetEntityInterfaces getEntityInterfaces;
}

// Nothing uses these objects by name afterwards, so constructing them has to do all the work. A
// new test needs its own static object here, with a name that is unique in this function.
void registerUnitTests() {
  static TestcrossDocEntityObserverUnitTest crossDocObserver;
  static TestderivedEntityObserverUnitTest derivedObserver;
  static TestentityEventsUnitTest events;
  static TestentityObserverUnitTest observer;

  static TestEntityNameValueMapAbortUnitTest nameValueMapAbort;
  static TestEntityNameValueMapUnitTestInBinary nameValueMapInBinary;
  static TestEntityNameValueMapUnitTestInXml nameValueMapInXml;
  static TestEntityNameValueMapValueMetaTypeUnitTest nameValueMapValueMetaType;
  static TestEntityNameValueMapVectorUnitTest nameValueMapVector;

  static TestCompressEntityBulletinsBasicUnitTest compressBasic;
  static TestCompressEntityBulletinsComplexUnitTest compressComplex;
  static TestEntityTransactionLoadNoTargetRefUnitTest loadNoTargetRef;
  static TestEntityTransactionMergeBulletinUnitTest mergeBulletin;
  static TestEntityTransactionNameValueMapUnitTest nameValueMap;
  static TestEntityTransactionRootEntityUnitTest rootEntity;
  static TestEntityTransactionnonRootEntityUnitTest nonRootEntity;
  static TestentityTransactionMgrUnitTest0 transactionMgr0;
  static TestentityTransactionMgrUnitTest1 transactionMgr1;
  static TestentityTransactionMgrUnitTest2 transactionMgr2;
  static TestentityTransactionMgrUnitTest3 transactionMgr3;
  static TestentityTransactionMgrUnitTest4 transactionMgr4;
  static TestentityTransactionMgrUnitTest5 transactionMgr5;
}
}

void registerEntity() {
  // Each InterfaceRegister gets a name and the address of a static function, which isn't called on
  // this line. The compiler can't check that the two belong to the same class, so take care when
  // copying such a line.
  static InterfaceRegister changeSummarizer("Qv::EntityChangeSummarizer",
                                            &EntityChangeSummarizer::queryInterfaceOrGetInterfaces);
  static InterfaceRegister detector("Qv::EntityChangeDetector", &EntityChangeDetector::queryInterfaceOrGetInterfaces);
  static InterfaceRegister detectorChange("Qv::EntityChangeDetectorDataChange",
                                          &EntityChangeDetectorDataChange::queryInterfaceOrGetInterfaces);
  // Must be static, because the manager's list holds plain pointers and a generator leaves the
  // list when it is destroyed. Generators are asked in the order of their construction, so this
  // one comes before those that are made later, for example by an add-in.
  static BuiltinPropertyGenerator propertyGenerator;
  static InterfaceRegister entity("Qv::Entity", &Entity::queryInterfaceOrGetInterfaces);
  static TextCommandSubjectAreaEntityChange entityChange;
  static TextCmdEntityChangeThreadTracking threadTracking;
  // The result is dropped, so only the effect of the call counts. Unlike the static objects around
  // it, this call runs again whenever registerEntity() does.
  Entity::s_metaType();
  static InterfaceRegister observer("Qv::IEntityObserver", &IEntityObserver::queryInterfaceOrGetInterfaces);
  static InterfaceRegister otherObserver("Qv::INonTxdEntityObserver",
                                         &INonTxdEntityObserver::queryInterfaceOrGetInterfaces);
  registerPEntityCommands();
  static TextCommandSubjectAreaEntity entityArea;
  static TextCmdEntityIsValid isValid;
  static TextCmdEntityDump dump;
  static TextCmdEntityDumpReferencingEntities dumpReferencingEntities;
  static InterfaceRegister metaTypeFilter("Qv::MetaTypeFilter", &MetaTypeFilter::queryInterfaceOrGetInterfaces);
  EntityChangeDetector::s_metaType();
  // The tests come last, when the classes and commands above are already registered.
  registerUnitTests();
}
}
