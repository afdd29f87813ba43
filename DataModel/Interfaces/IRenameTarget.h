#pragma once
#include "Platform/Objects/Object.h"

#include <optional>
#include <string>
#include <unordered_set>

namespace Qv::DataModel {
// The capability of an object to take a new name.
class IRenameTarget {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  virtual std::wstring userName() const { return {}; }
  virtual bool hasDefaultUserName() const { return false; }

  bool canRename() const { return onCanRename(); }
  bool canRenameViaScripting() const { return onCanRenameViaScripting(); }
  std::wstring renameText() const { return onRenameText(); }  // the present name
  // Takes the name as it is: it neither asks canRename nor makes the name unique.
  void rename(const std::wstring& name) { onRename(name); }
  // The name itself when it is free, else the first free one of "name (1)" to "name (8192)". When there is none, or it
  // would have more than 1023 characters, the brackets hold a new uuid.
  std::wstring getUniqueName(const std::wstring& name) const { return onGetUniqueName(name); }

protected:
  virtual ~IRenameTarget() = default;

private:
  virtual bool onCanRename() const { return false; }
  virtual std::wstring onRenameText() const = 0;
  virtual void onRename(const std::wstring& name) = 0;
  virtual bool isUniqueName(const std::wstring&) const { return true; }
  // An object that gives the set is not asked isUniqueName for each number.
  virtual std::optional<std::unordered_set<std::wstring>> getAllUsedUniqueNames() const { return std::nullopt; }
  virtual std::wstring onGetUniqueName(const std::wstring& name) const;
  virtual bool onCanRenameViaScripting() const { return canRename(); }
};
}
