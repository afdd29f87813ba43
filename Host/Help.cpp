/*
 * Composes the answers of the help command from the commands that are registered at that moment.
 * The topic selects the general text, a group or a single command, and the output text is filled
 * even when the topic is unknown. Commands are collected anew for each request, so one that isn't
 * available at the time is neither listed nor found by name.
 */
#include "Host/Help.h"

#include "Platform/Commands/TextCommand.h"

#include <boost/algorithm/string.hpp>
#include <map>

namespace Host {
namespace {
using Qv::TextCommand;
using Qv::TextCommandMgr;

// Keeps at least two blanks after the text, so that columns don't touch. With a width of 20, 5
// characters grow to 20, but 19 grow to 21.
std::wstring padded(std::wstring text, std::size_t width) {
  text.resize(std::max(text.size() + 2, width), L' ');
  return text;
}

// The map sorts the groups by name, while the commands of a group keep the manager's order.
std::map<std::wstring, std::vector<TextCommand*>> groups() {
  std::map<std::wstring, std::vector<TextCommand*>> result;
  for (TextCommand* command : TextCommandMgr::get()->commands())
    if (command->isAvailable()) result[command->group()].push_back(command);
  return result;
}

std::wstring overview() {
  std::wstring text =
      L"A command line is a command, its parameters and its flags, for example\n"
      L"  Group.Name 12 \"text with blanks\" /flag\n\n"
      L"To begin with:\n"
      L"  Document.Create OrvidaAssetType                makes a document\n"
      L"  MemberSet.CreateEmployeeSample /inActiveAsset  fills it with sample data\n"
      L"  DocumentMgt.Save staff.ovx                     saves it\n"
      L"  Document.Open staff.ovx                        opens it again, in this session or another\n\n"
      L"What Document.Create or Document.Open gave last is the current document, and its asset the active one.\n"
      L"AssetMgt, AutoSave, BlobMgt, DocumentMgt, MemberSet, PDocument and Segment take the document that was opened\n"
      L"last, even when another is the current one. Document.Open makes one current that is open already, but doesn't\n"
      L"open it again. Name the document where a command takes one, or close the others.\n\n"
      L"Groups of commands:\n";
  for (const auto& [group, commands] : groups())
    text += L"  " + padded(group, 20) + TextCommandMgr::get()->groupHelp(group) + L'\n';
  return text + L"\nhelp GROUP lists a group's commands, help GROUP.NAME explains one.\n";
}

std::wstring fullName(const TextCommand& command) { return command.group() + L'.' + command.name(); }

std::wstring describe(const std::vector<TextCommand*>& commands) {
  // The longest name plus 2 sets the column, so padded fills each name to exactly this width.
  std::size_t width = 0;
  for (const TextCommand* command : commands) width = std::max(width, fullName(*command).size() + 2);
  std::wstring text;
  // Further lines of a help text are indented by the same width and so line up below its first
  // line.
  for (const TextCommand* command : commands)
    text += padded(fullName(*command), width) +
            boost::replace_all_copy(command->helpText(), L"\n", L"\n" + std::wstring(width, L' ')) + L'\n';
  return text;
}
}

bool help(const std::wstring& topic, std::wstring& text) {
  if (topic.empty()) {
    text = overview();
    return true;
  }
  for (const auto& [group, commands] : groups()) {
    // Case doesn't matter, for groups as for commands. A full name contains the group and a dot,
    // as in Document.Open.
    if (boost::iequals(topic, group)) {
      const std::wstring about = TextCommandMgr::get()->groupHelp(group);
      text = (about.empty() ? L"" : about + L"\n\n") + describe(commands);
      return true;
    }
    for (TextCommand* command : commands) {
      if (!boost::iequals(topic, fullName(*command))) continue;
      text = describe({command});
      return true;
    }
  }
  text = L"There is no group or command " + topic + L". Type help to see the groups.";
  return false;
}
}
