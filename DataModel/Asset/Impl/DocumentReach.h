#pragma once
// Questions about whole documents that the references of assets need answered.

namespace Qv {
class Document;

namespace DocumentReach {
// Whether the references of one document lead to another, or to a copy of the same file. A document reaches itself.
// From a copy, the way also leads through the open document of its original, including references that are not saved
// yet. Assets that are deleted or undone count too: an undo may bring them back, and until then they keep their targets
// open.
bool reaches(const Document* from, const Document* to);
// Whether the source has a persistent link to the target's design. Auxiliary links are ignored.
bool linksTo(const Document* source, const Document* target);
// For a copy or a configuration member: the open document in which it is edited. Null when there is none.
const Document* editedCounterpart(const Document*);
}
}
