#pragma once
// Where a segment's XML documents come from and go to: its folder in the package, the file of its testor, or a given
// stream. The caller adds to the status what a failure means.
#include <string>

namespace Qv {
class IXmlWriteStream;
class Segment;
class Status;
class XMLDocument;

bool loadXmlPart(const Segment& segment, const std::wstring& name, XMLDocument& document, Status& status);
// A testor's document takes the root as one more child.
bool saveXmlPart(const Segment& segment, const std::wstring& name, const XMLDocument& document, IXmlWriteStream* stream,
                 Status& status);
}
