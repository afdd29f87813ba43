#pragma once
// Reads and writes a segment's XML documents. They lie in the segment's folder in the package, or in the file of its
// testor, or go to a given stream. The caller adds to the status what a failure means.
#include <string>

namespace Qv {
class IXmlWriteStream;
class Segment;
class Status;
class XMLDocument;

bool loadXmlPart(const Segment& segment, const std::wstring& name, XMLDocument& document, Status& status);
// When the segment has a testor, the root element becomes one more child in the testor's document.
bool saveXmlPart(const Segment& segment, const std::wstring& name, const XMLDocument& document, IXmlWriteStream* stream,
                 Status& status);
}
