/*
 * Connects the host with the library at the start and takes it down at the end. The start
 * registers types, commands and services, and creates a few text commands that belong to no other
 * module. The end stops the backups first, then saves the options, and shuts down the library's
 * managers last.
 */
#include "Host/Application.h"

#include "DataModel/Offline/OfflineFileCache.h"
#include "DataModel/Utility/LibraryMgr.h"
#include "Host/DocumentCommands.h"
#include "Host/GraphServices.h"
#include "Host/OfflineCache.h"
#include "Host/Recovery.h"
#include "Host/SampleFiles.h"
#include "Host/Types.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Events/Options.h"
#include "Platform/Objects/MetaType.h"

#include <set>

namespace Host {
namespace {
using namespace Qv;

// Without a flag the command only reports. With both flags the mode ends up off, because /off is
// handled second. The answer is read back from the option after the change, so it tells the state
// that holds now.
class TextCmdOptionsRepairMode : public TextCommand {
public:
  TextCmdOptionsRepairMode()
      : TextCommand(L"Options", L"RepairMode",
                    L"[/on] [/off] Repairs documents while they are opened, or shows whether it does") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    if (parameters.hasFlag(L"on")) PersistenceOptionGroup::repairModeOn(true);
    if (parameters.hasFlag(L"off")) PersistenceOptionGroup::repairModeOn(false);
    return {0, PersistenceOptionGroup::repairModeOn() ? L"Repair mode is on" : L"Repair mode is off"};
  }
};

class TextCmdOptionsDualHomeDataIntegrityCheck : public TextCommand {
public:
  TextCmdOptionsDualHomeDataIntegrityCheck()
      : TextCommand(L"Options", L"DualHomeDataIntegrityCheck",
                    L"[/on] [/off] Accepted without effect: there is one home") {}

protected:
  // Reads no parameters: /on, /off and neither of them give the same default result.
  TextCommandResult onExecute(const TextCommandParameters&) override { return {}; }
};

class TextCmdMetaTypesList : public TextCommand {
public:
  TextCmdMetaTypesList() : TextCommand(L"MetaTypes", L"List", L"Lists the names of all meta types") {}

protected:
  TextCommandResult onExecute(const TextCommandParameters&) override {
    // The set sorts the names and merges equal ones: "B", "A" and "B" give a line for A and one
    // for B. Without any types the text is empty.
    std::set<std::string> names;
    for (const MetaType* metaType : MetaTypeMgr::get()->metaTypes()) names.insert(metaType->name());
    std::wstring text;
    for (const std::string& name : names) text += ToIString(name) + L"\r\n";
    return {0, text};
  }
};
}

void startApplication() {
  registerTypes();
  registerDocumentCommands();
  registerOfflineCache();
  registerGraphServices();
  // Describes the host's own groups, and groups of the library that have no description there.
  static const TextCommandSubjectArea groups[] = {
      {L"ActiveComponentData", L"References from the current document to others", true},
      {L"Asset", L"The active asset", true},
      {L"MetaTypes", L"The classes of entities and values", true},
      {L"OfflineFileCache", L"Files of closed documents", true},
      {L"Options", L"Settings of the library", true},
      {L"Orvida", L"Inserting one design into another", true},
      {L"Test", L"Comparisons with stored results", true},
      {L"TestHelper", L"Objects for tests of scripts", true},
      {L"VeClientCommands", L"What a window's menu offers", true}};
  // Static, so the commands are made when this function first runs, and outlive it.
  static TextCmdOptionsRepairMode repairMode;
  static TextCmdOptionsDualHomeDataIntegrityCheck dualHomeDataIntegrityCheck;
  static TextCmdMetaTypesList metaTypesList;
  TestSampleFile::maker(makeSampleFile);
}

void endApplication() {
  endBackups();
  Status status;
  // A failure is only logged. The shutdowns below must run in any case, and nobody is left to
  // handle an exception.
  if (!OptionMgr::get()->save({}, status, false, false, false))
    AppLogMgr::appLog(AppLogMgr::eFailure, status.toString());
  LibraryMgr::get()->shutdown();
  OfflineFileCache::get()->shutdown();
}
}
