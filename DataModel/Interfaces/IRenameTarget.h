#pragma once
#include "Platform/Objects/Object.h"

#include <optional>
#include <string>
#include <unordered_set>

namespace Qv::DataModel {
// An object that can be renamed.
class IRenameTarget {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  virtual std::wstring userName() const { return {}; }
  virtual bool hasDefaultUserName() const { return false; }

  bool canRename() const { return onCanRename(); }
  bool canRenameViaScripting() const { return onCanRenameViaScripting(); }
  std::wstring renameText() const { return onRenameText(); }  // the present name
  // Sets the name as it is given. It neither asks canRename() nor makes the name unique.
  void rename(const std::wstring& name) { onRename(name); }
  // Returns the name itself if it is free. Otherwise it returns the first free name from "name (1)" to "name (8192)".
  // If there is none, or it would have more than 1023 characters, a new uuid stands in the brackets.
  std::wstring getUniqueName(const std::wstring& name) const { return onGetUniqueName(name); }

protected:
  virtual ~IRenameTarget() = default;

private:
  virtual bool onCanRename() const { return false; }
  virtual std::wstring onRenameText() const = 0;
  virtual void onRename(const std::wstring& name) = 0;
  virtual bool isUniqueName(const std::wstring&) const { return true; }
  // If an object returns the set of used names, isUniqueName() isn't called for each candidate.
  virtual std::optional<std::unordered_set<std::wstring>> getAllUsedUniqueNames() const { return std::nullopt; }
  virtual std::wstring onGetUniqueName(const std::wstring& name) const;
  virtual bool onCanRenameViaScripting() const { return canRename(); }
};
}
