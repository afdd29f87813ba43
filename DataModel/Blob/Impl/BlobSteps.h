#pragma once
// Steps that blob folders and blob parts share. The asset is null in a cloning stream.
#include <string>

namespace Qv {
class Asset;
class Status;
class ZipFolder;
class ZipPart;

// Null on failure. A backup that is cancelled stops in the middle of the file.
ZipPart* storeBlobFile(const Asset*, ZipFolder&, const std::wstring& file, const std::wstring& partName);
void trackBlobLoadError(const Asset*, const char* errorCode);
std::wstring blobLoadReport(const Asset*, const wchar_t* what, const Status&);
}
