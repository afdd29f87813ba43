/*
 * Sets up the meta types, interfaces, text commands and unit tests of the member sets.
 * registerMemberSet() is the entry point and calls the helpers, one for each group. Meta types are
 * created through their getters, whose results are dropped. Commands, tests and interface entries
 * are static locals, so they are constructed on the first call, skipped on later calls, and live
 * until the program ends.
 */
#include "DataModel/Registration.h"

#include "DataModel/MemberSet/CollectionMetaTypes.h"
#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/MemberSet/PairMetaType.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/MemberSet/Samples/EmployeeNode.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/MockEntity.h"
#include "DataModel/MemberSet/Samples/NameValueMapTestor.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/MemberSet/TangentPointData.h"
#include "DataModel/MemberSet/TextCommands/TextCmdMemberSet.h"
#include "DataModel/MemberSet/TextCommands/TextCmdMetaTypes.h"
#include "DataModel/MemberSet/TextCommands/TextCmdOptionsAllowLoadingOfLargeCollections.h"
#include "DataModel/MemberSet/TextCommands/TextCmdRefs.h"
#include "DataModel/MemberSet/UnitTests/MemberSetEmployeeSampleUnitTests.h"
#include "Platform/Commands/Scripting.h"

namespace Qv {
namespace {
void registerIntrinsics() {
// QV_INTRINSICS applies X to its list of types, so a type that is added there is registered here
// as well. The other two macro arguments aren't needed.
#define X(T, enumerator, text) IntrinsicMetaType<T>::get();
  QV_INTRINSICS(X)
#undef X
}

void registerCollections() {
  static TextCmdOptionsAllowLoadingOfLargeCollections allowLoadingOfLargeCollections;
  CollectionMetaTypeVector::Get();
  CollectionMetaTypeList::Get();
  CollectionMetaTypeArray::Get();
  CollectionMetaTypePrivatePointer::Get();
  CollectionMetaTypeVariableArray::Get();
  CollectionMetaTypeSet::Get();
  CollectionMetaTypeMap::Get();
  CollectionMetaTypeMultiSet::Get();
  CollectionMetaTypeMultiMap::Get();
  CollectionMetaTypeHashSet::Get();
  CollectionMetaTypeHashMap::Get();
  CollectionMetaTypeHashMultiSet::Get();
  CollectionMetaTypeHashMultiMap::Get();
  CollectionMetaTypeUnorderedSet::Get();
  CollectionMetaTypeUnorderedMap::Get();
  CollectionMetaTypeUnorderedMultiSet::Get();
  CollectionMetaTypeUnorderedMultiMap::Get();
}

void registerReferences() {
  // These are the two instances of the RefMetaType template, one for each kind of reference.
  StrongRefMetaType::get();
  PassiveRefMetaType::get();
  // Static locals are destroyed in the reverse order of their construction. The subject area is
  // declared first, so it outlives the commands below it.
  static TextCommandSubjectAreaRefs refs;
  static TextCmdRefsResetMetrics resetMetrics;
  static TextCmdRefsDumpMetrics dumpMetrics;
}

void registerSamples() {
  Employee::s_metaType();
  static InterfaceRegister employee("Qv::Employee", &Employee::queryInterfaceOrGetInterfaces);
  Manager::s_metaType();
  // The observer is a pure interface without data, so it has an interface entry but no meta type.
  static InterfaceRegister managerObserver("Qv::IManagerObserver", &IManagerObserver::queryInterfaceOrGetInterfaces);
  static InterfaceRegister manager("Qv::Manager", &Manager::queryInterfaceOrGetInterfaces);
  Date::s_metaType();
  PersonInfo::s_metaType();
  Person::s_metaType();
  Raise::s_metaType();
  Raises::s_metaType();
  SimplePerson::s_metaType();
  Student::s_metaType();
  static InterfaceRegister student("Qv::Student", &Student::queryInterfaceOrGetInterfaces);
  StudentInfo::s_metaType();
  Worker::s_metaType();
  static InterfaceRegister worker("Qv::Worker", &Worker::queryInterfaceOrGetInterfaces);
  EmployeeNode::s_metaType();
  MockEntity::s_metaType();

  NameValueMapTestor::s_metaType();
  static InterfaceRegister testor("Qv::NameValueMapTestor", &NameValueMapTestor::queryInterfaceOrGetInterfaces);
  static TextCmdTestHelperCreateNameValueMapTestor createTestor;
  // The command is declared before its Python info, so it exists before bind() receives it and is
  // destroyed after the info.
  static PythonTextCommandInfo createTestorInfo(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  // Unlike the construction of the statics, this runs on every call of the function.
  createTestorInfo.bind(createTestor, "vkn_unittest", "create_name_value_map_testor");
}

void registerUnitTests() {
  // The variables aren't used again. Constructing them is all that happens here.
  static TestderivedValueMetaTypeUnitTest derivedValueMetaType;
  static TestmemberSimplePersonUnitTestBinary simplePersonBinary;
  static TestmemberWorkerSampleUnitTest workerSample;
  static TestnestedMemberMapUnitTestXML nestedMemberMapXML;
  static TestpostAssetLoadForValueMetaTypeUnitTest postAssetLoadForValueMetaType;
}

void registerSampleCommands() {
  // As with the references, the subject area comes before the commands and is destroyed after
  // them.
  static TextCommandSubjectAreaMemberSet memberSet;
  static TextCmdMemberSetChangeEmployeeSample changeEmployeeSample;
  static TextCmdMemberSetCreateEmployeeSample createEmployeeSample;
  static TextCmdMemberSetCreateSampleForTest createSampleForTest;
  static TextCmdMemberSetSimpleSample simpleSample;
  static TextCmdMemberSetTestMacros testMacros;
  static TextCmdMemberSetTestTypeof testTypeof;
  static PythonTextCommandInfo createSampleForTestInfo(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  createSampleForTestInfo.bind(createSampleForTest, "vkn_unittest", "create_sample_for_test");
}
}

// The building blocks come first: intrinsics, collections, pairs and references. The samples
// follow, whose members are made of them; an employee, for example, holds a vector, a map and
// references.
void registerMemberSet() {
  registerIntrinsics();
  registerCollections();
  PairMetaType::get();
  TangentPointData::s_metaType();
  registerReferences();
  registerSamples();
  registerSampleCommands();
  static TextCmdMetaTypesDumpData dumpData;
  static TextCmdMetaTypesDumpMemberScriptIds dumpMemberScriptIds;
  registerUnitTests();
}
}
