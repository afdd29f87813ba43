#pragma once
// What text commands work on.
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class Asset;
class Document;
class JSONNode;
class Segment;

namespace Utility {
// These answer null when there is no such object, and give the reason where they take a text for it.
Asset* getActiveAsset(std::wstring& error);
Segment* getActiveSegment(std::wstring& error);
Document* getDefaultDocument(std::wstring& error);  // the current one, else the last that is open
Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, unsigned index, std::wstring& error);
StrongRef<Entity> getEntityRefParameter(const TextCommandParameters& parameters, unsigned index, std::wstring& error);
// The one that was opened or created last; the copy of a referenced file only when nothing else is open.
Document* getLatestDocument();
std::wstring getDocumentSessionWideId(const std::wstring& path);  // empty: not open

// These throw an exception with the reason, which makes it the answer of the command.
StrongRef<Entity> entityOf(const TextCommandParameters& parameters);        // named by parameter 0
StrongRef<Entity> entityToChange(const TextCommandParameters& parameters);  // the same, after `prepareChange`
JSONNode propertiesOf(const TextCommandParameters& parameters);             // the JSON object in parameter 0
// The design segment of the latest document's active asset, after `prepareChange`. Null when there is none.
Segment* getLastDesignSegment();
std::string metaTypeNameOf(const std::wstring& text);  // "Person" also names the meta type "PersonMetaType"
// The file at the path; where there is none, the open document whose path or name fits best.
Document* findOrOpenDocument(const std::wstring& path);
// An asset that isn't initialised may lack its entities, and their changes are neither recorded nor told. Null is
// ignored.
void initializeAsset(Asset* asset);
// These refuse what can't be done to the document now: a change that is to be saved, a close, and to take entities away
// that somebody may be at work on, as an undo or an erase does.
void requireChangeable(const Document* document);
void requireClosable(const Document* document);
void requireUnused(const Document* document);
void requireAllUnused();  // the same for every open document
// Before an asset changes: it must be changeable, neither deleted nor undone, and is initialised. Null is ignored.
void prepareChange(Asset* asset);

// A change of entities marks nothing, and a save leaves a clean asset out. Null is ignored.
void markChanged(Asset* asset);
TextCommandResult resultOf(const Status& status);  // its exit code and its text
}
}
