/*
 * Collects the outcome of an operation as a list of trees: a status holds codes, and each code can
 * hold child codes that explain it. Errors enter as texts or as caught exceptions, and the status
 * keeps the worst severity of its top-level codes up to date as they are added or merged. Printing
 * and searching both walk the trees depth first, a parent before its children. Separately, one
 * error code text is kept for the whole process behind a lock.
 */
#include "Platform/Base/Status.h"

#include "Platform/Base/Text.h"

#include <algorithm>
#include <mutex>

namespace Qv {
// The narrow text is made here and stored, because what() may not throw and has to return a
// pointer that stays valid as long as the exception.
Exception::Exception(const std::wstring& message, const std::string& code)
    : m_message(message), m_code(code), m_what(ToHString(message)) {}
const std::wstring& Exception::message() const { return m_message; }
const std::string& Exception::code() const { return m_code; }
const char* Exception::what() const noexcept { return m_what.c_str(); }

StatusCode::StatusCode() = default;
StatusCode::StatusCode(ESeverity severity, const std::wstring& message, const std::string& code)
    : m_severity(severity), m_message(message), m_code(code) {}

StatusCode StatusCode::makeError(const std::wstring& message, const std::string& code) {
  return {ESeverity::eError, message, code};
}
StatusCode StatusCode::makeError(const Exception& exception) {
  return makeError(exception.message(), exception.code());
}
// An exception of the library's own type, even when caught as its base, keeps its wide message and
// its code. Any other one only has its what() text to give.
StatusCode StatusCode::makeError(const std::exception& exception) {
  if (auto* own = dynamic_cast<const Exception*>(&exception)) return makeError(*own);
  return makeError(ToIString(exception.what()));
}
StatusCode StatusCode::makeWarning(const std::wstring& message, const std::string& code) {
  return {ESeverity::eWarning, message, code};
}
StatusCode StatusCode::makeNote(const std::wstring& message, const std::string& code) {
  return {ESeverity::eNote, message, code};
}

StatusCode::ESeverity StatusCode::severity() const { return m_severity; }
const std::wstring& StatusCode::message() const { return m_message; }
const std::string& StatusCode::code() const { return m_code; }
const std::vector<StatusCode>& StatusCode::children() const { return m_children; }

// The copy is made before the list grows, so a code added to itself gets a child with the old
// children and no endless tree arises. The parent's own severity stays as it is, even when the
// child is worse.
StatusCode& StatusCode::add(const StatusCode& child) {
  m_children.push_back(StatusCode(child));  // the child may be this very code
  return *this;
}

namespace {
// A code without a message shows its code text instead. Line breaks go between entries and not
// after the last one, so callers that join several trees must add their own.
void append(std::wstring& text, const StatusCode& code, std::size_t indent) {
  text.append(indent, L' ');
  text += code.message().empty() ? ToIString(code.code()) : code.message();
  for (const StatusCode& child : code.children()) {
    text += L"\r\n";
    append(text, child, indent + 2);
  }
}

// Matches by prefix: "File" finds "File.Missing" as well. The result points into the given list
// and is valid only until that list changes.
const StatusCode* find(const std::vector<StatusCode>& codes, StatusCode::ESeverity severity, const std::string& code) {
  for (const StatusCode& each : codes) {
    if (each.severity() == severity && each.code().starts_with(code)) return &each;
    if (const StatusCode* child = find(each.children(), severity, code)) return child;
  }
  return nullptr;
}
}

std::wstring StatusCode::toString() const {
  std::wstring text;
  append(text, *this, 0);
  return text;
}

void Status::add(const StatusCode& code) {
  m_codes.push_back(code);
  // Relies on the severities being declared from mildest to worst. Children don't count here.
  m_worst = std::max(m_worst, code.severity());
}
void Status::addError(const std::wstring& message, const std::string& code) {
  add(StatusCode::makeError(message, code));
}
void Status::addWarning(const std::wstring& message, const std::string& code) {
  add(StatusCode::makeWarning(message, code));
}

Status& Status::operator+=(const Status& other) {
  const std::size_t count = other.m_codes.size();  // `other` may be this object, whose list grows
  for (std::size_t i = 0; i < count; ++i) m_codes.push_back(other.m_codes[i]);
  m_worst = std::max(m_worst, other.m_worst);
  m_reported |= other.m_reported;
  return *this;
}

void Status::clear() { *this = Status(); }
int Status::exitCode() const { return isError() ? 1 : 0; }

std::wstring Status::toString() const {
  std::wstring text;
  for (const StatusCode& code : m_codes) {
    if (&code != &m_codes.front()) text += L"\r\n";
    append(text, code, 0);
  }
  return text;
}

// Hands out a copy, so the result outlives later changes to this status. The flag is needed to
// tell a miss from a found code, since a miss comes with a default code.
std::pair<bool, StatusCode> Status::matching(StatusCode::ESeverity severity, const std::string& code) const {
  const StatusCode* found = find(m_codes, severity, code);
  return {found != nullptr, found ? *found : StatusCode()};
}
std::pair<bool, StatusCode> Status::matchingError(const std::string& code) const {
  return matching(StatusCode::ESeverity::eError, code);
}
std::pair<bool, StatusCode> Status::matchingWarning(const std::string& code) const {
  return matching(StatusCode::ESeverity::eWarning, code);
}
std::pair<bool, StatusCode> Status::matchingNote(const std::string& code) const {
  return matching(StatusCode::ESeverity::eNote, code);
}
StatusCode Status::getLastTopLevelStatusCode() const { return m_codes.empty() ? StatusCode() : m_codes.back(); }

namespace {
struct ErrorCode {
  std::mutex mutex;
  std::string text;
};
// Allocated once and never destroyed, so that the error code can still be set and read while the
// process ends.
ErrorCode& errorCodeState() {
  static ErrorCode& state = *new ErrorCode;
  return state;
}
}

ErrorCodeDefMgr* ErrorCodeDefMgr::get() {
  static ErrorCodeDefMgr manager;
  return &manager;
}
void ErrorCodeDefMgr::setErrorCode(const std::string& code) {
  const std::lock_guard lock(errorCodeState().mutex);
  errorCodeState().text = code;
}
// Returns a copy made under the lock; a reference could be read while another thread sets a new
// code.
std::string ErrorCodeDefMgr::errorCode() const {
  const std::lock_guard lock(errorCodeState().mutex);
  return errorCodeState().text;
}
void ErrorCodeDefMgr::clearErrorCode() { setErrorCode({}); }
}
