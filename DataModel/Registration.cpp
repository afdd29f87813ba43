/*
 * Calls the modules' registration functions in sequence from the constructor of a constant, so
 * static initialization alone starts them.
 */
#include "DataModel/Registration.h"

namespace Qv {
namespace {
// The only global object of the library that has a constructor.
struct Load {
  Load() {
    // An exception that escapes one of these calls ends in std::terminate, since they run during
    // static initialization.
    registerMemberSet();
    registerMigration();
    registerEntity();
    registerSegment();
    registerStream();
    registerTransactions();
    registerRefs();
    registerVisitor();
    registerCloning();
    registerAsset();
    registerDocument();
    registerBlob();
    registerLinks();
    registerRelationshipGraph();
    registerAutoSave();
    registerOffline();
    registerUtility();
    registerRequest();
    registerSelection();
    registerCapabilities();
  }
} const load;
}
}
