/*
 * Makes the cloning context, the sample classes and two unit tests known to the data model. The
 * registers and tests are static locals, so a second call doesn't make them again.
 */
#include "DataModel/Registration.h"

#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Cloning/Samples/EmployeeNodeC.h"
#include "DataModel/Cloning/Samples/ManagerC.h"
#include "DataModel/Cloning/Samples/WorkerC.h"
#include "DataModel/Cloning/UnitTests/CloningEmployeeSampleUnitTests.h"

namespace Qv {
void registerCloning() {
  static InterfaceRegister context("Qv::CloningContext", &CloningContext::queryInterfaceOrGetInterfaces);

  // The call itself matters: the meta type of DateC, for one, is a static that is built on the
  // first call.
  ManagerC::s_metaType();
  static InterfaceRegister observer("Qv::IManagerCObserver", &IManagerCObserver::queryInterfaceOrGetInterfaces);
  DateC::s_metaType();
  EmployeeC::s_metaType();
  EmployeeNodeC::s_metaType();
  PersonC::s_metaType();
  WorkerC::s_metaType();
  static InterfaceRegister worker("Qv::WorkerC", &WorkerC::queryInterfaceOrGetInterfaces);

  static TestCloneEmployeeSampleUnitTest employeeSample;
  static TestCloneEntityAsBaseMetaTypeTest entityAsBaseMetaType;
}
}
