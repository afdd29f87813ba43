/*
 * Records which text commands each Python module offers, until buildModules() makes functions of
 * them at the interpreter's start. bindServerFunction() keeps an info record for good and calls
 * bind(), which links record and command both ways and lists the command in its module. A command
 * must be bound before that start to become a function.
 */
#include "Platform/Commands/Scripting.h"

#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

#include <algorithm>
#include <deque>
#include <map>

namespace Qv {
namespace {
std::string textOf(const char* text) { return text ? text : ""; }

std::vector<std::string> listOf(const char** names) {
  std::vector<std::string> list;
  for (; names && *names; ++names) list.emplace_back(*names);
  return list;
}

std::string withoutPercent(std::string format) {
  std::erase(format, '%');
  return format;
}

// The library's commands look up these two modules while the library loads, and never again.
auto& modules() {
  // Never destroyed, and a map keeps its entries in place, so the pointers from find() stay valid.
  static auto& all = *new std::map<std::wstring, PythonApiModule>{{L"vkn_server", {}}, {L"vkn_unittest", {}}};
  return all;
}
}

PythonTextCommandInfo::PythonTextCommandInfo(const char* argFormat, const char* paramFormat, const char* optionalFormat,
                                             const char** flagNames, const char** argNames, const char* resultKind)
    : m_argFormat(textOf(argFormat)),
      m_conversions(withoutPercent(textOf(paramFormat) + textOf(optionalFormat))),
      m_flagNames(listOf(flagNames)),
      m_argNames(listOf(argNames)),
      m_resultKind(resultKind && *resultKind ? *resultKind : 's') {}

void PythonTextCommandInfo::setPythonApiInfo(const char*, const char* function) { m_function = function; }

void PythonTextCommandInfo::bind(TextCommand& command, const char* module, const char* function) {
  command.install(this);
  install(&command);
  setPythonApiInfo(module, function);
  // With a module that is not in the table, the command is installed all the same but listed
  // nowhere.
  if (PythonApiModule* api = PythonApiModule::find(ToIString(module))) api->addTextCommand(&command);
}

void bindServerFunction(TextCommand& command, ServerFunction function) {
  // bind() hands out the address of the record, so it lives in a deque, which does not move its
  // elements.
  static auto& records = *new std::deque<PythonTextCommandInfo>;
  // listOf() needs the null at the end. The record copies the names, so these lists may end with
  // the call.
  function.argNames.push_back(nullptr);
  function.flagNames.push_back(nullptr);
  records
      .emplace_back(function.argFormat, function.paramFormat, function.optionalFormat, function.flagNames.data(),
                    function.argNames.data(), function.resultKind)
      .bind(command, "vkn_server", function.name);
}

PythonApiModule* PythonApiModule::find(const std::wstring& name, bool create) {
  if (create) return &modules()[name];
  auto found = modules().find(name);
  return found == modules().end() ? nullptr : &found->second;
}

void PythonApiModule::addTextCommand(const TextCommand* command, bool) { m_commands.push_back(command); }

std::vector<std::string> PythonApiModule::names() {
  std::vector<std::string> result;
  for (const auto& [name, module] : modules()) result.push_back(ToHString(name));
  return result;
}
}
