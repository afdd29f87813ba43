#pragma once

namespace Qv {
class Document;

namespace OrvidaDOCSoftwareVersion {
// Prints to standard output which software version last saved the document, or the running one when none has.
void logDocSoftwareVersion(const Document*);
}
}
