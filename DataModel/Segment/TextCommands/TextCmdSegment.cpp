/*
 * Implements commands that list the segment types, keep a current segment, change roots and manage
 * standalone segments. Those that do the work themselves answer with code 0 and a result, or with
 * code 1 and a reason. They check their input before they change anything, and the root commands
 * mark the asset as changed afterwards. The current segment is kept by CommandHandles<Segment>,
 * while standalone segments are found by name or position through Segment itself.
 */
#include "DataModel/Segment/TextCommands/TextCmdSegment.h"

#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Text.h"

namespace Qv {
TextCommandSubjectAreaSegment::TextCommandSubjectAreaSegment()
    : TextCommandSubjectArea(L"Segment", L"Test commands for segments", true) {}

TextCommandSubjectAreaSegmentTypes::TextCommandSubjectAreaSegmentTypes()
    : TextCommandSubjectArea(L"SegmentTypes", L"Test commands for segments", true) {}

TextCmdSegmentTypesList::TextCmdSegmentTypesList() : TextCommand(L"SegmentTypes", L"List", L"List the segment types") {}

TextCommandResult TextCmdSegmentTypesList::onExecute(const TextCommandParameters&) {
  std::vector<SegmentType*> types;
  // The types come in the order of their identifiers. Temporary types made without an identifier
  // are missing, because they don't register.
  SegmentTypeMgr::get()->types(types);
  std::wstring text = L"SegmentTypes\r\n===============\r\n";
  for (const SegmentType* const type : types) text += type->toString() + L"\r\n";
  return {0, text};
}

// ---- the current segment ----

TextCmdSegmentGetCurrent::TextCmdSegmentGetCurrent()
    : TextCommand(L"Segment", L"GetCurrent", L"Returns a SessionWideID for the current segment") {}

TextCommandResult TextCmdSegmentGetCurrent::onExecute(const TextCommandParameters&) {
  return CommandHandles<Segment>::getCurrent();
}

TextCmdSegmentSetCurrent::TextCmdSegmentSetCurrent()
    : TextCommand(L"Segment", L"SetCurrent",
                  L"<SessionWideID> Sets a segment as the current segment and returns the previously active one (so "
                  L"you can restore it if it is non zero") {}

TextCommandResult TextCmdSegmentSetCurrent::onExecute(const TextCommandParameters& parameters) {
  return CommandHandles<Segment>::setCurrent(parameters);
}

TextCmdSegmentClearCurrent::TextCmdSegmentClearCurrent()
    : TextCommand(L"Segment", L"ClearCurrent",
                  L"Clears the current segment and returns the previously active one (so you can restore it if it is "
                  L"non zero") {}

TextCommandResult TextCmdSegmentClearCurrent::onExecute(const TextCommandParameters&) {
  return CommandHandles<Segment>::clearCurrent();
}

// ---- roots ----

TextCmdSegmentAddRoot::TextCmdSegmentAddRoot()
    : TextCommand(L"Segment", L"AddRoot",
                  L"<entityRef> <rootId> Add the entity as a root with the passed id in its segment") {}

TextCommandResult TextCmdSegmentAddRoot::onExecute(const TextCommandParameters& parameters) {
  // The count is tested first, so that parameters[1] is read only when it was given.
  if (parameters.parameters() < 2 || parameters[1].empty())
    return {1, L"Please input both the entity Ref and the root name"};
  const StrongRef<Entity> entity = Utility::entityToChange(parameters);
  const std::string name = ToHString(parameters[1]);
  // The name has to be free only in the entity's own segment, so two segments can each have a root
  // of the same name.
  if (entity->segment()->rootEntity(name)) return {1, L"Root with the given name already exists"};
  // A file keeps only one name for each root, so a save would drop one of the two.
  if (entity->hasRootNames() && !entity->segment()->isTransient()) return {1, L"The passed entity is a root already"};
  // In a transient segment the entity may have a root name already, so there one entity can be a
  // root under several names.
  entity->segment()->addRoot(entity, name);
  Utility::markChanged(entity->asset());
  return {0, L"1"};
}

TextCmdSegmentRemoveRoot::TextCmdSegmentRemoveRoot()
    : TextCommand(L"Segment", L"RemoveRoot", L"<Entity Ref> Remove the specified entity as a root of its segment") {}

TextCommandResult TextCmdSegmentRemoveRoot::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No root identifier specified."};
  const StrongRef<Entity> entity = Utility::entityToChange(parameters);
  const auto [isRoot, name] = entity->isRoot();
  if (!isRoot) return {1, L"The passed entity is not a root"};
  // The root may have been the last owner of the entity. The strong reference taken above keeps it
  // alive, so that the next line can still ask it for its asset.
  entity->segment()->removeRoot(name);
  Utility::markChanged(entity->asset());
  return {0, L"1"};
}

// ---- segments without an asset ----

TextCmdSegmentCreateTransientStandalone::TextCmdSegmentCreateTransientStandalone()
    : TextCommand(L"Segment", L"CreateTransientStandalone", L"<ID:String> creates a standalone transient segment") {}

TextCommandResult TextCmdSegmentCreateTransientStandalone::onExecute(const TextCommandParameters& parameters) {
  if (parameters[0].empty()) return {1, L"No name specified for the transient segment."};
  const std::string name = ToHString(parameters[0]);
  // The name is the key by which the delete command finds the segment, so it must be unique among
  // the standalone segments.
  if (Segment::standaloneSegment(name)) return {1, L"Segment with that name already exists"};
  const Segment* const segment = Segment::makeTransientStandalone(name);
  if (!segment) return {1, L"Failed to created segment"};
  // This number is the handle that commands such as SetCurrent and GetProperties take.
  return {0, std::to_wstring(segment->sessionWideID())};
}

TextCmdSegmentDeleteTransientStandalone::TextCmdSegmentDeleteTransientStandalone()
    : TextCommand(L"Segment", L"DeleteTransientStandalone", L"<ID:String> deletes a standalone transient segment") {}

TextCommandResult TextCmdSegmentDeleteTransientStandalone::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No name specified for the transient segment."};
  Segment* const segment = Segment::standaloneSegment(ToHString(parameters[0]));
  if (!segment) return {1, L"No Standalone Segment with that name exists"};
  // The text is empty when nothing stands against closing. Otherwise it is the reason, which goes
  // back to the user while the segment stays open.
  if (const std::wstring refusal = Occupation::refusal(Occupation::eCloseSegment, segment); !refusal.empty())
    return {1, refusal};
  segment->close();  // it loses its name and its handle even if entities leak
  return {0, L"1"};
}

TextCmdSegmentListTransientStandalone::TextCmdSegmentListTransientStandalone()
    : TextCommand(L"Segment", L"ListTransientStandalone", L"Lists all the transient standalone segments") {}

TextCommandResult TextCmdSegmentListTransientStandalone::onExecute(const TextCommandParameters&) {
  std::wstring text;
  // The unsigned index selects the overload by position, not the one by name. Without standalone
  // segments the answer is an empty text with code 0.
  for (unsigned int i = 0; i < Segment::standaloneSegments(); ++i)
    text += Segment::standaloneSegment(i)->toString() + L"\r\n";
  return {0, text};
}
}
