#pragma once

namespace Qv {
class Document;

// The links of a copied document were led to copies of their targets, and remember the former ones. Auxiliary links
// that still lead to those follow, in the document and in all that it references, in memory and in their files. A
// failure only raises an alert.
void fixAuxLinksForCloudCopy(const Document*);
}
