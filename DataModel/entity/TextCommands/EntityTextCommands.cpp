/*
 * Creates an entity from a JSON text. The text names the class, whose meta type makes the entity
 * in the given segment, and the same text then supplies the values of the members. The first step
 * that fails ends the work with a null reference and its reason.
 */
#include "DataModel/entity/TextCommands/EntityTextCommands.h"

#include "DataModel/Visitor/JSONSetMembersVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/Text.h"

namespace Qv::EntityTextCommands {
namespace {
// "Qv::Manager" becomes "ManagerMetaType". A name without a namespace is already the name of a meta type.
std::string metaTypeName(const std::string& interfaceId) {
  const std::size_t colons = interfaceId.rfind("::");
  if (colons == std::string::npos) return interfaceId;
  // For "Qv::Manager", colons is 2, so the name starts at 4 and gets the suffix. For "::Manager",
  // colons is 0 and the result is plain "Manager".
  return interfaceId.substr(colons + 2) + (colons == 0 ? "" : "MetaType");
}
}

StrongRef<Entity> createStandaloneEntity(const std::wstring& json, Segment* segment, std::wstring* error) {
  const auto fail = [error](const wchar_t* reason) {
    if (error) *error = reason;
    return StrongRef<Entity>();
  };
  const std::string text = ToHString(json);
  const JSONNode description(text);
  if (!description.isValid()) return fail(L"Bad json to create an entity");
  std::string interfaceId;
  if (!description["interfaceId"].get(interfaceId)) return fail(L"No interfaceId property in json to create entity");
  // The cast also gives null for a meta type that isn't one of an entity, so one check covers
  // unknown and unsuitable names.
  auto* const metaType = dynamic_cast<EntityMetaType*>(MetaTypeMgr::get()->metaTypeByName(metaTypeName(interfaceId)));
  if (!metaType) return fail(L"The interfaceId property in the creation json is not valid");
  const StrongRef<Entity> entity = metaType->create(segment);
  if (!entity) return fail(L"The entity could not be created from the json");

  JSONSetMembersVisitor visitor(entity.target(), text);
  visitor.notifyOfChange(false);
  visitor.setMembers();
  if (visitor.visitorStatus().isError()) return fail(L"Bad json provided to create the entity");
  // Runs only after all members are set without an error, so an entity that is only partly filled
  // never gets this far.
  entity->postCreation(DataChange::eTransacted);
  return entity;
}
}
