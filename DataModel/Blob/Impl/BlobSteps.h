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
// False when it is missing or damaged. A damaged copy in "_XRef_" is made again for the next open.
bool extractBlobFile(const Asset*, const ZipFolder& folder, const std::wstring& partName, const std::wstring& file);
void trackBlobLoadError(const Asset*, const char* errorCode);
std::wstring blobLoadReport(const Asset*, const wchar_t* what, const Status&);
}
