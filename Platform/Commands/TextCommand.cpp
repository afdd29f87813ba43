#include "Platform/Commands/TextCommand.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <atomic>
#include <boost/lexical_cast.hpp>

namespace Qv {
namespace {
std::atomic<int> runningCommands{0};  // counts nested calls

struct RunningCommand {
  RunningCommand() { ++runningCommands; }
  ~RunningCommand() { --runningCommands; }
};

std::wstring fullName(const TextCommand& command) { return command.group() + L'.' + command.name(); }

// Ignores the case of A to Z only, so that the answer is the same on every machine.
bool equalIgnoringCase(const std::wstring& a, const std::wstring& b) {
  auto lower = [](wchar_t c) { return c >= L'A' && c <= L'Z' ? c + (L'a' - L'A') : c; };
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [lower](wchar_t x, wchar_t y) { return lower(x) == lower(y); });
}

TextCommandResult failure(std::wstring message) {
  return {1, message.empty() ? L"The command failed." : std::move(message)};
}
}

TextCommandResult::TextCommandResult(int code, std::wstring message, void* object, Status status)
    : code(code), message(std::move(message)), object(object), status(std::move(status)) {}

// ---- Parameters ----

unsigned TextCommandParameters::parameters() const { return static_cast<unsigned>(m_positional.size()); }

const std::wstring& TextCommandParameters::parameter(unsigned i) const {
  static const auto& none = *new std::wstring;
  return i < m_positional.size() ? m_positional[i].text : none;
}

int TextCommandParameters::parameterAsInt(unsigned i) const { return boost::lexical_cast<int>(parameter(i)); }

void* TextCommandParameters::parameterAsAddress(unsigned i) const {
  return i < m_positional.size() ? m_positional[i].address : nullptr;
}

bool TextCommandParameters::hasFlag(const std::wstring& name) const {
  return std::any_of(m_flags.begin(), m_flags.end(),
                     [&name](const std::wstring& flag) { return equalIgnoringCase(flag, name); });
}

const std::vector<std::wstring>& TextCommandParameters::flags() const { return m_flags; }
void TextCommandParameters::addParameter(std::wstring text) { m_positional.push_back({std::move(text), nullptr}); }
void TextCommandParameters::addAddress(void* address) { m_positional.push_back({{}, address}); }
void TextCommandParameters::addFlag(std::wstring name) { m_flags.push_back(std::move(name)); }

// ---- Commands and groups ----

TextCommand::TextCommand(const std::wstring& group, const std::wstring& name, const std::wstring& help,
                         const std::string& paramFormat, bool, bool, MCPCmdType)
    : m_group(group), m_name(name), m_help(help), m_paramFormat(paramFormat) {
  if (!TextCommandMgr::get()->m_commands.emplace(fullName(*this), this).second)
    QV_ALERT(L"Two commands have the name " + fullName(*this));
}

TextCommand::~TextCommand() {
  auto& commands = TextCommandMgr::get()->m_commands;
  // The entry may belong to another command, which had the name first.
  if (auto found = commands.find(fullName(*this)); found != commands.end() && found->second == this)
    commands.erase(found);
}

bool TextCommand::onIsAvailable() const { return true; }
std::wstring TextCommand::onHelpText() const { return m_help; }
std::string TextCommand::onParamFormat() const { return m_paramFormat; }
bool TextCommand::onIsMainThreadBound() const { return true; }

TextCommandSubjectArea::TextCommandSubjectArea(const std::wstring& name, const std::wstring& help, bool)
    : m_name(name), m_help(help) {
  TextCommandMgr::get()->m_groups.emplace(name, this);
}

TextCommandSubjectArea::~TextCommandSubjectArea() {
  auto& groups = TextCommandMgr::get()->m_groups;
  if (auto found = groups.find(m_name); found != groups.end() && found->second == this) groups.erase(found);
}

// ---- Manager ----

TextCommandMgr* TextCommandMgr::get() {
  static auto* const manager = new TextCommandMgr;
  return manager;
}

bool TextCommandMgr::runningTextCmds() { return runningCommands.load(std::memory_order_relaxed) > 0; }

TextCommand* TextCommandMgr::command(const std::wstring& fullName) const {
  auto found = m_commands.find(fullName);
  return found == m_commands.end() ? nullptr : found->second;
}

std::vector<TextCommand*> TextCommandMgr::commands() const {
  std::vector<TextCommand*> all;
  for (const auto& [name, command] : m_commands) all.push_back(command);
  return all;
}

std::wstring TextCommandMgr::groupHelp(const std::wstring& group) const {
  auto found = m_groups.find(group);
  return found == m_groups.end() ? std::wstring() : found->second->m_help;
}

void TextCommandMgr::output(std::function<void(const std::wstring&)> sink) { m_output = std::move(sink); }

TextCommandResult TextCommandMgr::executeCommand(const std::wstring& line, bool) {
  TextCommandResult result = executeCommandWithoutOutput(line);
  if (m_output) m_output(result.message);
  return result;
}

TextCommandResult TextCommandMgr::executeCommandWithoutOutput(const std::wstring& line, bool) {
  constexpr const wchar_t* blanks = L" \t\r\n\f\v";
  const std::size_t begin = std::min(line.find_first_not_of(blanks), line.size());
  const std::size_t end = std::min(line.find_first_of(blanks, begin), line.size());
  const std::wstring name = line.substr(begin, end - begin);
  TextCommand* found = command(name);
  if (!found) return failure(L"Unknown command: " + name);
  return execute(*found, TextCommandParameters::parse(line.substr(end)));
}

TextCommandResult TextCommandMgr::execute(TextCommand& command, const TextCommandParameters& parameters) {
  if (!command.isAvailable()) return failure(L"Unknown command: " + fullName(command));
  if (command.onIsMainThreadBound() && !OS::platformIsUIThread())
    return failure(fullName(command) + L" can only run on the main thread.");
  RunningCommand running;
  try {
    return command.onExecute(parameters);
  } catch (const Exception& e) {
    return failure(e.message());
  } catch (const std::exception& e) {
    return failure(ToIString(e.what()));
  } catch (...) {
    return failure({});
  }
}
}
