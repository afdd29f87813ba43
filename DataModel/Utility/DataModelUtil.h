#pragma once
// Functions over documents and assets.
#include "DataModel/Request/ChangeType.h"
#include "Platform/Graph/Graph.h"

#include <string>

namespace Qv {
class Document;
class Status;
}

namespace Qv::Utility {
std::wstring ChangeTypeToString(EChangeType);
eComposition getDefaultComposition();   // of new documents
bool hasNewerVersion(const Document*);  // as far as the cloud's versions are known
// One analytics event with one property: the value, or when it is empty the code.
void trackErrorCodes(const std::wstring& event, const std::wstring& property, const std::wstring& value,
                     const std::string& errorCode);
// Whether a newer build wrote the data that could not be read, and which.
bool isDocumentCompatibilityError(const Status&, std::string& version);
}
