#pragma once
// What the references of assets need to know of whole documents.

namespace Qv {
class Document;

namespace DocumentReach {
// Whether the references of one document lead to another, or to a copy of the same file. A document reaches itself.
// From a copy, the way also leads through the open document of its original, with references that are not saved yet.
// Assets that are deleted or undone count too: an undo may bring them back, and until then they hold their targets
// open.
bool reaches(const Document* from, const Document* to);
// Whether a persistent link of the source that is not auxiliary leads to the target's design.
bool linksTo(const Document* source, const Document* target);
// The open document in which a copy or a configuration member is edited; null when there is none.
const Document* editedCounterpart(const Document*);
}
}
