#pragma once

namespace Qv {
class Document;

namespace OrvidaDOCSoftwareVersion {
// Prints to standard output which software version last saved the document; for one that none has, the running one.
void logDocSoftwareVersion(const Document*);
}
}
