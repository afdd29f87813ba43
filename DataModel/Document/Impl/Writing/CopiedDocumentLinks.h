#pragma once

namespace Qv {
class Document;

// Call this for a copied document whose links now point to copies of their targets. Auxiliary links may still point to
// the former targets. This changes them to the copies, in the document and in all documents that it references, in
// memory and on disk. A failure only causes an alert.
void fixAuxLinksForCloudCopy(const Document*);
}
