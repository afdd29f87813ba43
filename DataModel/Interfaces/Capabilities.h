#pragma once
// Interfaces by which the application's editing commands ask an object what they can do with it. An object that has a
// capability returns its id from queryInterface. The provide... functions make a new request, which the caller runs and
// destroys. They return null when there is none. Renaming is in IRenameTarget.h.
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
  // True when the object must be deleted together with others, by one request. provideMultiDeleteRequest may change
  // both lists of paths.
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

// Marks an object that can be exported. The application derives its own interface for exporting from this one.
class IExportable {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  virtual ~IExportable() = default;
};

// An object into which others can be pasted. The library only passes on the bool parameters here and in IPasteSource.
// Their meaning is up to the application.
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

// An object that can be copied, cut or moved.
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

// An object with a name that users see. It need not be renamable.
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

// An object that adds data of its own to the output of the application's validators.
class IValidatorData {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  virtual void additionalData(XMLNode&) {}

protected:
  virtual ~IValidatorData() = default;
};
}
