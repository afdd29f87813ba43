#pragma once
// Object paths in a form that outlives their objects. The application's passivators turn paths into bytes and back.
#include "Platform/Objects/ObjectPath.h"

#include <cstdint>
#include <vector>

namespace Qv {
class IObjectPathPassivator;
class Segment;

// The bytes of a path, and the passivator that wrote them. It can't be activated after that passivator has ended.
class PassiveObjectPath {
public:
  using Bytes = std::vector<std::uint8_t>;

  IObjectPathPassivator* passivator() const { return m_pPassivator; }
  void passivator(IObjectPathPassivator* passivator) { m_pPassivator = passivator; }
  Segment* startingSegment() const { return m_pStartingSegment; }  // what the bytes are relative to; may be null
  const Bytes& bytes() const { return m_bytes; }
  void passiveData(const Bytes& bytes) { passiveData(nullptr, bytes); }
  void passiveData(Segment* startingSegment, const Bytes& bytes);
  bool hasPassiveData() const { return !m_bytes.empty(); }
  bool canAttemptActivation() const { return hasPassiveData() && m_pPassivator; }

private:
  IObjectPathPassivator* m_pPassivator = nullptr;
  Segment* m_pStartingSegment = nullptr;
  Bytes m_bytes;
};

// The manager asks each passivator from its construction to its destruction. Copies are not asked.
class IObjectPathPassivator {
public:
  virtual ~IObjectPathPassivator();
  // False when the path is not of this passivator's kind.
  virtual bool passivate(const ObjectPath& path, PassiveObjectPath& passivePath) = 0;
  // Appends the paths that the bytes stand for now: none, one or several.
  virtual void activate(const PassiveObjectPath& passivePath, std::vector<ObjectPath>& paths) = 0;

protected:
  IObjectPathPassivator();
  IObjectPathPassivator(const IObjectPathPassivator&) = default;
  IObjectPathPassivator& operator=(const IObjectPathPassivator&) = default;
};

// Made on the UI thread. Only the thread that owns the documents uses it.
class ObjectPathPassivatorMgr {
public:
  static ObjectPathPassivatorMgr* get();
  void add(IObjectPathPassivator* passivator);
  void remove(IObjectPathPassivator* passivator);
  // Asks the passivators, the oldest first, until one takes the path. False when none does.
  bool passivate(const ObjectPath& path, PassiveObjectPath& passivePath);
  void activate(const PassiveObjectPath& passivePath, std::vector<ObjectPath>& paths);

private:
  ObjectPathPassivatorMgr();
  std::vector<IObjectPathPassivator*> m_passivators;
};
}
