#pragma once
// The external files of a copy in "_XRef_". A save of the original deletes those that it needs no more, so a copy keeps
// hard links to them, or plain copies where no link can be made. Each copy has a folder of its own for them, since the
// copies of several versions of a design name the same places.
//
//   COPY.Files/TIME/package              the copy as it was made; tells whether the files are still those of the copy
//   COPY.Files/TIME/DOCUMENT.Blobs/...   the files, at the places that the records name
//   COPY.Files/.lock                     see ExternalFolder.h
//
// The time is that of the copy. A version is filled under another name, and gets its own before the copy appears. Its
// maker holds COPY.Files until then. Whoever holds that folder alone deletes what killed makers have left, and the
// files of older versions that nobody has in use. A save of the copy puts its files beside it, as that of any document
// does.
#include <boost/system/error_code.hpp>
#include <string>

namespace Qv {
class ExternalRecord;

namespace FilesOfCopy {
// As copyFileKeepingTime(), and the copy gets its files. The source is the original or another copy of it. A file that
// can't be kept is no failure: it is read beside the original.
bool copyDocumentFile(const std::wstring& source, const std::wstring& copy, const std::wstring& original,
                      boost::system::error_code&);
void remove(const std::wstring& copy);  // What is in use or belongs to the present copy stays.
// Whether an open document may need external files that lie in the folder, at any depth.
bool areInUse(const std::wstring& folder);

// The path that a record of the copy's package is relative to.
std::wstring baseOf(const ExternalRecord&, const std::wstring& copy, const std::wstring& original);
}
}
