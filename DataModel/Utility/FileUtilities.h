#pragma once
// Files and folders, and the properties of a document that is not open.
#include <boost/filesystem/path.hpp>
#include <string>

namespace Qv {
class Status;
}

namespace Qv::Utility {
// These three never throw: a failure is logged, raises an alert and answers false.
// Without `overwrite` a target that exists stays, and the answer is true. A target is replaced whole or not at all.
bool copyFile(boost::filesystem::path from, boost::filesystem::path to, bool overwrite);
// Removes what is at `to` first. False, with nothing touched, when `from` is no folder or one lies in the other.
bool copyDirectoryRecursively(boost::filesystem::path from, boost::filesystem::path to);
bool createDirectories(boost::filesystem::path);

// The JSON text that Document::getPropertiesData gives when the document is open; empty when there is none.
std::string readPropertiesStream(const std::wstring& packagePath, Status&);
void writePropertiesStream(const std::wstring& packagePath, const std::string& properties, Status&);  // UI thread
}
