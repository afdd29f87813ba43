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
// The document that was opened or created last; the copy of a referenced file only when nothing else is open.
Document* getLatestDocument();
std::wstring getDocumentSessionWideId(const std::wstring& path);  // empty: not open

// These throw an exception with the reason, which makes it the answer of the command.
StrongRef<Entity> entityOf(const TextCommandParameters& parameters);        // named by parameter 0
StrongRef<Entity> entityToChange(const TextCommandParameters& parameters);  // the same, after `prepareChange`
JSONNode propertiesOf(const TextCommandParameters& parameters);             // the JSON object in parameter 0
// The design segment of the latest document's active asset, after `prepareChange`. Null when there is none.
Segment* getLastDesignSegment();
std::string metaTypeNameOf(const std::wstring& text);  // "Person" also names the meta type "PersonMetaType"
// The document of the file at the path, opened if need be. Where there is no file, the open document whose path or name
// fits best.
Document* findOrOpenDocument(const std::wstring& path);
// An asset that isn't initialised may lack its entities, and their changes are neither recorded nor told. Null is
// ignored.
void initializeAsset(Asset* asset);
// These throw when the document doesn't allow it now: a change that is to be saved, a close, and an undo or erase,
// which takes entities away that somebody may be at work on.
void requireChangeable(const Document* document);
void requireClosable(const Document* document);
void requireUnused(const Document* document);
void requireAllUnused();  // the same for every open document
// Call it before an asset changes. It throws when the asset is deleted or undone or can't be changed now, and else
// initialises it. Null is ignored.
void prepareChange(Asset* asset);

// Marks the asset dirty: a change of its entities doesn't, and a save leaves clean assets out. Null is ignored.
void markChanged(Asset* asset);
TextCommandResult resultOf(const Status& status);  // its exit code and its text
}
}
