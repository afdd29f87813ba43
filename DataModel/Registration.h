#pragma once
// Registers what the library offers when it is loaded. Each module has one file with all of its registrations, as
// function-local statics in the order of its tables. They are made in the order below, and destroyed in reverse at the
// end of the process.

namespace Qv {
void registerMemberSet();
void registerMigration();
void registerEntity();
void registerSegment();
void registerStream();
void registerTransactions();
void registerRefs();
void registerVisitor();
void registerCloning();
void registerAsset();
void registerDocument();
void registerBlob();
void registerLinks();
void registerRelationshipGraph();
void registerAutoSave();
void registerOffline();
void registerUtility();
void registerRequest();
void registerSelection();
void registerCapabilities();
}
