#pragma once
// Files and folders, and the properties of a document that is not open.
#include <boost/filesystem/path.hpp>
#include <string>

namespace Qv {
class Status;
}

namespace Qv::Utility {
// These three never throw. After a failure, which is logged and raises an alert, they return false. Without
// `overwrite`, an existing target stays, and the answer is true. A target is replaced as a whole or not at all.
bool copyFile(boost::filesystem::path from, boost::filesystem::path to, bool overwrite);
// First removes what is at `to`. When `from` is no folder, or one of the two lies in the other, nothing is touched and
// the answer is false.
bool copyDirectoryRecursively(boost::filesystem::path from, boost::filesystem::path to);
bool createDirectories(boost::filesystem::path);

// The text that Document::getPropertiesData gives as JSON when the document is open; empty when there is none.
std::string readPropertiesStream(const std::wstring& packagePath, Status&);
void writePropertiesStream(const std::wstring& packagePath, const std::string& properties, Status&);  // UI thread
}
