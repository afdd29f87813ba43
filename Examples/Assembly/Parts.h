#pragma once
// What these parts have in common with the documents of any application: their type, a class, edits and saves.
// Examples/Staff explains it.
#include <DataModel/Segment/Segment.h>
#include <DataModel/entity/ConcreteEntityMetaType.h>
#include <functional>
#include <string>

class Bolt : public Qv::Entity {
  QV_ENTITY_CLASS(Bolt)

public:
  static Qv::StrongRefCreator<Bolt> make(Qv::Segment* segment) { return Qv::created(new Bolt(segment)); }
  int length() const { return m_length; }
  void length(int);

private:
  explicit Bolt(Qv::Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Bolt(Qv::Segment* segment, Qv::uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return L"Bolt"; }

  int m_length = 10;
};

Qv::AssetType* registerTypes();
void check(const Qv::Status&);  // throws an exception with the error of the status

Qv::Document* create(Qv::AssetType*, const std::wstring& path);
Qv::Document* open(const std::wstring& path);
Qv::Segment* designOf(const Qv::Document*);  // loads its entities, too
void edit(const Qv::Document*, const std::string& name, const std::function<void(Qv::Segment*)>& change);
void save(Qv::Document*);
