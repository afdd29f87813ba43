#pragma once

namespace Qv {
class Document;

namespace OrvidaDOCSoftwareVersion {
// Prints to standard output which software version has last saved the document. If the document was never saved, this
// is the running version.
void logDocSoftwareVersion(const Document*);
}
}
