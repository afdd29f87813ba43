#pragma once
// Functions that blob folders and blob parts share. The asset is null in a cloning stream.
#include <string>

namespace Qv {
class Asset;
class Status;
class ZipFolder;
class ZipPart;

// Copies the file into the package. Null on failure. If a backup is cancelled, this stops in the middle of the file.
ZipPart* storeBlobFile(const Asset*, ZipFolder&, const std::wstring& file, const std::wstring& partName);
// False when the part is missing or damaged. If the document is a copy in "_XRef_", the damaged copy is made anew for
// the next open.
bool extractBlobFile(const Asset*, const ZipFolder& folder, const std::wstring& partName, const std::wstring& file);
void trackBlobLoadError(const Asset*, const char* errorCode);
std::wstring blobLoadReport(const Asset*, const wchar_t* what, const Status&);
}
