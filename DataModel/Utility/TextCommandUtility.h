#pragma once
// What text commands work on. Each answers null, and gives the reason, when there is no such object.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class Asset;
class Document;
class Segment;

namespace Utility {
Asset* getActiveAsset(std::wstring& error);
Segment* getActiveSegment(std::wstring& error);
Document* getDefaultDocument(std::wstring& error);  // the current one, else the last that is open
Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, unsigned index, std::wstring& error);
Segment* getLastDesignSegment();                                  // of the active asset of the last open document
std::wstring getDocumentSessionWideId(const std::wstring& path);  // empty: not open
}
}
