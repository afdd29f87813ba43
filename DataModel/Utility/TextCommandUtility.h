#pragma once
// Functions by which text commands find the objects on which they work.
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class Asset;
class Document;
class JSONNode;
class Segment;

namespace Utility {
// These return null when there is no such object. Those that take a text for it also give the reason.
Asset* getActiveAsset(std::wstring& error);
Segment* getActiveSegment(std::wstring& error);
// The current document, else the last one in the list of open documents.
Document* getDefaultDocument(std::wstring& error);
Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, unsigned index, std::wstring& error);
StrongRef<Entity> getEntityRefParameter(const TextCommandParameters& parameters, unsigned index, std::wstring& error);
// The document that was opened or created last. The copy of a referenced file is returned only when nothing else is
// open.
Document* getLatestDocument();
std::wstring getDocumentSessionWideId(const std::wstring& path);  // empty when no document is open from the file

// These throw an exception when they fail. Its text becomes the answer of the command.
StrongRef<Entity> entityOf(const TextCommandParameters& parameters);  // returns the entity that parameter 0 names
// Does the same, and then calls `prepareChange`.
StrongRef<Entity> entityToChange(const TextCommandParameters& parameters);
JSONNode propertiesOf(const TextCommandParameters& parameters);  // the JSON object in parameter 0
// Calls `prepareChange`, and returns the design segment of the latest document's active asset. Null when there is none.
Segment* getLastDesignSegment();
std::string metaTypeNameOf(const std::wstring& text);  // "Person" also names the meta type "PersonMetaType"
// Returns the document of the file at the path, and opens it if need be. When there is no such file, returns the open
// document whose path or name fits best.
Document* findOrOpenDocument(const std::wstring& path);
// Initialises the asset. Otherwise it may lack its entities, and their changes are neither recorded nor announced. Null
// is ignored.
void initializeAsset(Asset* asset);
// These throw when the document doesn't allow the operation now. The first is for a change that is to be saved, the
// second for a close. The third is for an undo or erase, which may take entities away that somebody is using.
void requireChangeable(const Document* document);
void requireClosable(const Document* document);
void requireUnused(const Document* document);
void requireAllUnused();  // does the same for all open documents
// Call this before an asset changes. It initialises the asset. It throws when the asset is deleted or undone, or can't
// be changed now. Null is ignored.
void prepareChange(Asset* asset);

// Marks the asset dirty. A change of entities doesn't do that by itself, and a save leaves clean assets out. Null is
// ignored.
void markChanged(Asset* asset);
TextCommandResult resultOf(const Status& status);  // has the exit code and the text of the status
}
}
