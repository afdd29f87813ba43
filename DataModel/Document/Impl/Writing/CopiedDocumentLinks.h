#pragma once

namespace Qv {
class Document;

// For a copied document, whose links were led to copies of their targets and remember the former targets. Auxiliary
// links that still lead to a former target are led to its copy as well, in the document and in all that it references,
// in memory and in their files. A failure only raises an alert.
void fixAuxLinksForCloudCopy(const Document*);
}
