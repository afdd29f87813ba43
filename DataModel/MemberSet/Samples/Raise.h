/*
 * Declares a pay raise, made of a date and a wage rate, and a record that combines the next due
 * date with a vector of past raises. Both are plain values that can be copied and compared, and
 * both carry a version and a helper pointer for migration. They know nothing of the entity that
 * holds them.
 */
#pragma once
// Two sample values: a pay raise, and all raises of a worker.
#include "DataModel/MemberSet/Samples/Date.h"

#include <vector>

namespace Qv {
class Raise final {
public:
  explicit Raise(const Date& date = {}, float newWageRate = 0);
  virtual void* queryMTInterface(const ValueMetaType* metaType);

  const Date& date() const { return m_date; }
  // Records no change. To alter a raise inside an entity, go through the entity's own setter.
  void date(const Date& date) { m_date = date; }
  float newWageRate() const { return m_newWageRate; }
  void newWageRate(float rate) { m_newWageRate = rate; }
  // Ignores the migration fields. The rates are compared exactly, without a tolerance.
  friend bool operator==(const Raise& a, const Raise& b) {
    return a.m_date == b.m_date && a.m_newWageRate == b.m_newWageRate;
  }
  std::wstring toString() const;
  std::uint32_t& migratingVersion() { return m_migratingVersion; }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }
  static ConcreteValueMetaType<Raise>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  std::uint32_t m_migratingVersion = 0;
  MigrationHelper* m_pMigrationHelper = nullptr;
  Date m_date;
  float m_newWageRate;
};
using RaiseValueMetaType = ConcreteValueMetaType<Raise>;

class Raises final {
public:
  explicit Raises(const Date& nextDueRaise = {}, const std::vector<Raise>& pastRaises = {});
  virtual void* queryMTInterface(const ValueMetaType* metaType);

  const Date& nextDueRaise() const { return m_nextDueRaise; }
  void nextDueRaise(const Date& date) { m_nextDueRaise = date; }
  const std::vector<Raise>& pastRaises() const { return m_pastRaises; }
  // Chosen for objects that aren't const; it lets the caller add or remove raises directly.
  std::vector<Raise>& pastRaises() { return m_pastRaises; }
  // The vectors must agree in length and order: rates 0.6 then 0.7 differ from 0.7 then 0.6.
  friend bool operator==(const Raises& a, const Raises& b) {
    return a.m_nextDueRaise == b.m_nextDueRaise && a.m_pastRaises == b.m_pastRaises;
  }
  std::wstring toString() const;
  std::uint32_t& migratingVersion() { return m_migratingVersion; }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }
  static ConcreteValueMetaType<Raises>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  std::uint32_t m_migratingVersion = 0;
  MigrationHelper* m_pMigrationHelper = nullptr;
  Date m_nextDueRaise;
  std::vector<Raise> m_pastRaises;
};
using RaisesValueMetaType = ConcreteValueMetaType<Raises>;
}
