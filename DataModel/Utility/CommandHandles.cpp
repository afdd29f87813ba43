/*
 * Lets text commands name a document, asset or segment by its session-wide id and read, set or
 * clear the current one. The code is written once as a template: Kind supplies the texts that
 * differ, and kindOf gives the key under which TextCommandsContext holds objects of the class. The
 * command functions parse and format text around find, current and makeCurrent. Their result is 0
 * or 1 for success or failure, with an id or a message as text.
 */
#include "DataModel/Utility/CommandHandles.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/TextCommandsContext.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>

namespace Qv {
namespace {
constexpr int currentWorkspace = -1;

template <class T>
struct Kind;
template <>
struct Kind<Document> {
  static constexpr const char* name = "document";
  static constexpr const wchar_t* notFound = L"No document found for the specified sessionWideID";
};
template <>
struct Kind<Asset> {
  static constexpr const char* name = "asset";
  static constexpr const wchar_t* notFound = L"No asset found for the specified sessionWideID";
};
template <>
struct Kind<Segment> {
  static constexpr const char* name = "segment";
  static constexpr const wchar_t* notFound = L"No segment found for the specified sessionWideID";
};

// Looks the string up once for each class and keeps it, so that find can compare kinds by pointer.
template <class T>
const UniqueString* kindOf() {
  static const UniqueString* const kind = UniqueString::find(Kind<T>::name, /*create*/ true);
  return kind;
}

// The text "0" stands for no object, which is why setCurrent refuses 0 as a handle.
template <class T>
std::wstring handleText(const T* object) {
  return std::to_wstring(object ? object->sessionWideID() : 0);
}
}

template <class T>
T* CommandHandles<T>::find(unsigned int handle) {
  const UniqueString* kind = nullptr;
  void* object = nullptr;
  const bool isKnown = TextCommandsContext::get()->getQualifiedPointer(handle, kind, object);
  // The kind must match before the cast, because the context hands out an untyped pointer and the
  // cast itself checks nothing.
  return isKnown && kind == kindOf<T>() ? static_cast<T*>(object) : nullptr;
}

// The whole text must be a number: "12" is looked up, while "12a" and an empty text give null.
template <class T>
T* CommandHandles<T>::find(const std::wstring& handle) {
  int number = 0;
  return boost::conversion::try_lexical_convert(handle, number) ? find(number) : nullptr;
}

template <class T>
T* CommandHandles<T>::current() {
  return static_cast<T*>(TextCommandsContext::get()->getCurrentObject(kindOf<T>(), currentWorkspace));
}

template <class T>
void CommandHandles<T>::makeCurrent(T* object) {
  TextCommandsContext::get()->setCurrentObject(kindOf<T>(), object, currentWorkspace);
}

template <class T>
TextCommandResult CommandHandles<T>::getCurrent() {
  const T* const object = current();
  return {object ? 0 : 1, handleText(object)};
}

template <class T>
TextCommandResult CommandHandles<T>::setCurrent(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No sessionWideID specified"};
  int handle = 0;
  if (!boost::conversion::try_lexical_convert(parameters[0], handle) || handle == 0)
    return {1, L"Invalid sessionWideID specified"};
  T* const object = find(handle);
  if (!object) return {1, Kind<T>::notFound};
  // Must be read before makeCurrent, since the command answers with the object it replaces. If 7
  // is current and 9 is set, the answer is "7"; if none was current, it is "0".
  const std::wstring former = handleText(current());
  makeCurrent(object);
  return {0, former};
}

template <class T>
TextCommandResult CommandHandles<T>::clearCurrent() {
  T* const former = current();
  // With nothing current there is nothing to clear, and the command still succeeds with the text
  // "0".
  if (former) TextCommandsContext::get()->clearCurrentObject(kindOf<T>(), former, currentWorkspace);
  return {0, handleText(former)};
}

// The member definitions are in this file, so other files can link only to the instantiations
// listed here. A further class needs a line here and its own Kind.
template class CommandHandles<Document>;
template class CommandHandles<Asset>;
template class CommandHandles<Segment>;
}
