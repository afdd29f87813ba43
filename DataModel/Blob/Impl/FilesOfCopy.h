#pragma once
// The external files of a copy in "_XRef_". A save of the original deletes external files that the original no longer
// needs. So the copy keeps hard links to them, or plain copies where no link can be made. Each copy has a folder of its
// own for that, since copies of several versions of a design use the same file names.
//
//   COPY.Files/TIME/package              the copy as it was made; tells whether the files still belong to the copy
//   COPY.Files/TIME/DOCUMENT.Blobs/...   the files, at the places that the records name
//   COPY.Files/.lock                     see ExternalFolder.h
//
// TIME is the time of the copy. A version is made under another name and renamed when it is complete, before the copy
// appears. Until then its maker holds COPY.Files. Whoever holds that folder alone deletes incomplete versions of killed
// processes, and older versions that nobody uses. When the copy is saved, it gets its external files beside it, like
// any document.
#include <boost/system/error_code.hpp>
#include <string>

namespace Qv {
class ExternalRecord;

namespace FilesOfCopy {
// Copies a document file like copyFileKeepingTime(), and keeps its external files for the copy. The source is the
// original or another copy of it. If a file can't be kept, that is no failure: the copy reads the file beside the
// original.
bool copyDocumentFile(const std::wstring& source, const std::wstring& copy, const std::wstring& original,
                      boost::system::error_code&);
// Removes the kept files, except for those that are in use or belong to the present copy.
void remove(const std::wstring& copy);
// Whether an open document may need external files that lie in the folder or below it.
bool areInUse(const std::wstring& folder);

// The path to which a record in the copy's package is relative.
std::wstring baseOf(const ExternalRecord&, const std::wstring& copy, const std::wstring& original);
}
}
