#pragma once
// What an object lets the application's editing commands do with it. An object that has a capability answers its id
// from queryInterface. The requests that these provide are new objects, which the caller runs and destroys; null means
// that there is none. Renaming is in IRenameTarget.h.
#include "Platform/Objects/Object.h"
#include "Platform/Objects/ObjectPath.h"

#include <string>
#include <vector>

namespace Qv {
class Request;
class XMLNode;
}

namespace Qv::DataModel {
class IDeletable {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  bool canDelete(const ObjectPath& path) const { return onCanDelete(path); }
  Request* provideDeleteRequest(const ObjectPath& path) const { return onProvideDeleteRequest(path); }
  // Whether the object is deleted together with others, by one request. The object may change both lists of paths.
  bool requiresMultiDelete(const ObjectPath& path) const { return onRequiresMultiDelete(path); }
  Request* provideMultiDeleteRequest(std::vector<ObjectPath>& paths, std::vector<ObjectPath>& otherPaths) const {
    return onProvideMultiDeleteRequest(paths, otherPaths);
  }

protected:
  virtual ~IDeletable() = default;

private:
  virtual bool onCanDelete(const ObjectPath&) const { return true; }
  virtual Request* onProvideDeleteRequest(const ObjectPath& path) const = 0;
  virtual bool onRequiresMultiDelete(const ObjectPath&) const { return false; }
  virtual Request* onProvideMultiDeleteRequest(std::vector<ObjectPath>&, std::vector<ObjectPath>&) const {
    return nullptr;
  }
};

// Marks an object that can be exported. The application's interface of exporting derives from it.
class IExportable {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  virtual ~IExportable() = default;
};

// Where objects can be pasted. The flags here and in IPasteSource are the application's, and are only passed on.
class IPasteSink {
public:
  using Paths = std::vector<ObjectPath>;
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  bool canPaste(const Paths& sources, const ObjectPath& sink, bool first, bool second) const {
    return onCanPaste(sources, sink, first, second);
  }
  Request* providePasteRequest(const Paths& sources, const ObjectPath& sink, bool first, bool second,
                               bool third) const {
    return onProvidePasteRequest(sources, sink, first, second, third);
  }
  bool canReorder(const Paths& sources, const ObjectPath& sink) const { return onCanReorder(sources, sink); }

protected:
  virtual ~IPasteSink() = default;

private:
  virtual bool onCanPaste(const Paths&, const ObjectPath&, bool, bool) const { return false; }
  virtual Request* onProvidePasteRequest(const Paths& sources, const ObjectPath& sink, bool, bool, bool) const = 0;
  virtual bool onCanReorder(const Paths&, const ObjectPath&) const { return false; }
};

// What can be copied, cut or moved.
class IPasteSource {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  bool canCopy(const ObjectPath& path) const { return onCanCopy(path); }
  bool canCut(const ObjectPath& path) const { return onCanCut(path); }
  bool canReorder() const { return onCanReorder(); }
  bool canMove(const ObjectPath& path) const { return onCanMove(path); }
  bool canValidateForPaste() const { return onCanValidateForPaste(); }
  bool isValidForPaste(const ObjectPath& path, bool flag) const { return onIsValidForPaste(path, flag); }

protected:
  virtual ~IPasteSource() = default;

private:
  virtual bool onCanCopy(const ObjectPath&) const { return true; }
  virtual bool onCanCut(const ObjectPath&) const { return true; }
  virtual bool onCanReorder() const { return false; }
  virtual bool onCanMove(const ObjectPath&) const { return false; }
  virtual bool onCanValidateForPaste() const { return false; }
  virtual bool onIsValidForPaste(const ObjectPath&, bool) const { return false; }
};

// What has a name to show, whether or not it can be renamed.
class IUserName {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  std::wstring getUserName() const { return onGetUserName(); }

protected:
  virtual ~IUserName() = default;

private:
  virtual std::wstring onGetUserName() const = 0;
};

// What adds data of its own to the output of the application's validators.
class IValidatorData {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  virtual void additionalData(XMLNode&) {}

protected:
  virtual ~IValidatorData() = default;
};
}
