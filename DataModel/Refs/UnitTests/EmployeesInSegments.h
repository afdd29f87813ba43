#pragma once
// The sample of the reference tests: employees in three segments of a new document, which closes with its last lock.
#include "DataModel/Asset/SilentAssetScope.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Utility/Lock.h"

namespace Qv {
struct EmployeesInSegments {
  static constexpr const char* otherManagerRoot = "MgrWithTransientWorker";
  EmployeesInSegments();  // a failed check leaves the manager null

  SilentAssetScope silent;
  Lock<Document> document;
  Segment* seg0 = nullptr;  // holds the employees
  Segment* seg1 = nullptr;  // holds Harry's node
  StrongRef<Manager> anna;
  StrongRef<Worker> harry, mark;
};
}
