/*
 * Turns object paths into text and back. The text lists the entity ids in the order of the path,
 * separated by ':', and a qualified path adds its leaf qualifier and client type after '+' signs,
 * as in "12:7+3+5". Reading looks up each id in a segment. Conversion to and from external ids is
 * left to two functors, which must be registered before it is asked for.
 */
#include "DataModel/Utility/ObjectPathText.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>
#include <boost/lexical_cast.hpp>
#include <boost/tokenizer.hpp>
#include <cstdlib>

namespace Qv::Utility {
namespace {
struct ExternIdFunctors {
  std::function<std::string(const ObjectPath&)> fromPath;
  std::function<bool(const Document*, const std::string&, ObjectPath&)> toPath;
};

// A static inside a function is built at the first call, so functors can be registered even while
// other statics are being initialised.
ExternIdFunctors& externIdFunctors() {
  static ExternIdFunctors functors;
  return functors;
}

// Empty pieces are dropped, so "+3+5" gives just "3" and "5".
std::vector<std::string> piecesOfPathText(const std::string& text) {
  const boost::tokenizer<boost::char_separator<char>> pieces(text, boost::char_separator<char>(":+"));
  return {pieces.begin(), pieces.end()};
}
}

std::string getPathTextFromObjectPath(const ObjectPath& path) {
  std::string text;
  for (std::size_t i = 0; i < path.size(); ++i) {
    if (i != 0) text += ':';
    if (const Entity* const entity = interfaceOf<Entity>(path.stack()[i])) text += std::to_string(entity->id());
  }
  if (path.isQualified()) text += formatText("+%1%+%2%", path.leafQualifier(), path.leafClientType());
  return text;
}

// On false, the entities found so far may already have been pushed onto `path`. A piece that isn't
// a number makes lexical_cast throw instead.
bool getObjectPathFromPathText(Segment* segment, const std::string& text, ObjectPath& path) {
  const std::size_t plus = text.find('+');
  for (const std::string& id : piecesOfPathText(text.substr(0, plus))) {
    const auto number = boost::lexical_cast<std::uint64_t>(id);
    const StrongRef<Entity> entity = segment ? segment->entity(number) : nullptr;
    if (!entity) return false;
    path.push(entity.target());
  }
  if (plus == std::string::npos) return true;
  const std::vector<std::string> leafValues = piecesOfPathText(text.substr(plus));
  if (leafValues.size() != 2) return false;
  path.leafQualifier(boost::lexical_cast<std::uint64_t>(leafValues[0]));
  path.leafClientType(boost::lexical_cast<std::uint32_t>(leafValues[1]));
  return true;
}

unsigned char idEnd() { return '-'; }

// Reads one id and moves `position` past its terminator, ready for the next call: from "12-7" it
// returns 12 and leaves `position` at the 7. Without a terminator it reads up to `end`; without
// digits it returns 0.
std::uint64_t str2id(std::vector<unsigned char>::const_iterator& position,
                     std::vector<unsigned char>::const_iterator end) {
  const auto terminator = std::find(position, end, idEnd());
  const std::string digits(position, terminator);
  position = terminator == end ? end : terminator + 1;
  return static_cast<std::uint64_t>(std::strtoll(digits.c_str(), nullptr, 10));
}

void registerJXTExternIdFromObjectPathFunctor(std::function<std::string(const ObjectPath&)> functor) {
  externIdFunctors().fromPath = std::move(functor);
}

void registerObjectPathFromJXTExternIdFunctor(
    std::function<bool(const Document*, const std::string&, ObjectPath&)> functor) {
  externIdFunctors().toPath = std::move(functor);
}

std::string getJXTExternIdFromObjectPath(const ObjectPath& path) { return externIdFunctors().fromPath(path); }

bool getObjectPathFromJXTExternId(const Document* document, const std::string& externId, ObjectPath& path) {
  return externIdFunctors().toPath(document, externId, path);
}
}
