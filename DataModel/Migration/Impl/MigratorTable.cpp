/*
 * Makes the migrators that a type declares and runs them in table order. The constructor template
 * declares each slot, which creates the migrators that are due by number. Others are made when
 * migrator() is asked for them by name while data loads. run() then repeats its pass until nothing
 * is due, and raiseToExecuted() turns the outcome into numbers to store. Late creation is guarded
 * by a lock and an atomic pointer, but the run flags and the list of executed names are not, so
 * only one thread at a time may run a table.
 */
#include "DataModel/Migration/Impl/MigratorTable.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Migration/Impl/MigratorImpl.h"
#include "DataModel/Migration/Migrator.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
MigratorTable::MigratorTable(std::size_t slots, Create create) : m_create(std::move(create)), m_slots(slots) {}

MigratorTable::~MigratorTable() {
  for (Slot& slot : m_slots) delete slot.migrator.exchange(nullptr);
}

void MigratorTable::declare(std::size_t index, const std::string& name, const std::string& module, unsigned number,
                            bool isDue) {
  Slot& slot = m_slots[index];
  slot.name = name;
  slot.module = module;
  slot.number = number;
  // The slot keeps its name without a migrator, so that migrator() can still make one on request.
  if (!isDue) return;
  fill(slot, /*isDue*/ true);
  // There is no alert for the server module: each asset type declares its migrators, but few applications have them.
  if (!slot.migrator && module != AssetMigrationInfo::serverModuleName())
    QV_ALERT(formatText(L"No migrator is registered as %1%, so what it should convert stays as it is.", name));
}

void MigratorTable::fill(Slot& slot, bool isDue) {
  Migrator* const migrator = m_create(slot.name);
  // Marked before the pointer is stored, as another thread may read the slot without the lock from
  // then on.
  if (migrator && isDue) migrator->markAsRequiredToRun();
  slot.migrator = migrator;
}

// Finds the last declaration of the name. Most tables are never asked, so there is no index of names.
std::size_t MigratorTable::find(const std::string& name) const {
  // Counts down, so a miss ends at 0 and a hit gives the index plus one: with three slots, a name
  // in the last one gives 3.
  std::size_t index = m_slots.size();
  while (index != 0 && m_slots[index - 1].name != name) --index;
  return index;
}

Migrator* MigratorTable::migrator(const std::string& name, bool runsWhenAsked) {
  const std::size_t found = find(name);
  if (found == 0) return nullptr;
  Slot& slot = m_slots[found - 1];
  if (Migrator* const migrator = slot.migrator) return migrator;
  const std::lock_guard lock(m_creating);
  // Checked again under the lock, since another thread may have filled the slot while this one
  // waited. A second fill would leak the first migrator and leave its entities behind.
  if (!slot.migrator) fill(slot, runsWhenAsked);
  return slot.migrator;
}

bool MigratorTable::isDue(const Slot& slot) {
  const Migrator* const migrator = slot.migrator;
  return migrator && migrator->isRequiredToRun() && !slot.hasRun;
}

bool MigratorTable::hasDueMigrator() const { return std::any_of(m_slots.begin(), m_slots.end(), isDue); }

// A migrator may hand work to another one that stands before it in the table. That one runs in the next pass.
void MigratorTable::run(const Document* document, Status& status) {
  while (hasDueMigrator()) {
    for (Slot& slot : m_slots) {
      if (!isDue(slot)) continue;
      // Set before the call, so a migrator that throws is no longer due and can't be run twice.
      slot.hasRun = true;
      if (!catchInto(status, L"Got an unknown exception when migrating data.", [&] { slot.migrator.load()->run(); }))
        return status.addError(formatText(L"The migrator %1% of %2% failed.", slot.name, document->displayName()),
                               "MigrationFailed");
      slot.isDone = true;
      m_executedMigrators.push_back(slot.name);
    }
  }
}

void MigratorTable::raiseToExecuted(MaxMigratorNumbers& numbers, std::initializer_list<const MigratorTable*> tables) {
  MaxMigratorNumbers reached;
  std::vector<const Slot*> waiting;
  for (const MigratorTable* const table : tables) {
    if (!table) continue;
    for (const Slot& slot : table->m_slots) {
      const Migrator* const migrator = slot.migrator;
      if (slot.isDone)
        reached[slot.module] = std::max(reached.of(slot.module), slot.number + 1);
      else if (migrator && migrator->isRequiredToRun() && slot.number >= numbers.of(slot.module))
        waiting.push_back(&slot);
    }
  }
  // Lowers the numbers only after all tables are counted. With 3 and 5 done and 4 still waiting in
  // one module, 6 falls to 4. The migrator 4 is then due again, and 5 with it.
  for (const Slot* const slot : waiting)
    if (reached.of(slot->module) > slot->number) reached[slot->module] = slot->number;
  numbers.raiseTo(reached);
}

bool MigratorTable::hasUnusedWork() const {
  return std::any_of(m_slots.begin(), m_slots.end(), [](const Slot& slot) {
    const Migrator* const migrator = slot.migrator;
    return migrator && !slot.hasRun && !isDue(slot) &&
           (!migrator->entitesToMigrate().empty() || !migrator->impl()->valueInstancesToMigrate().empty());
  });
}

void MigratorTable::forgetEntities(const std::function<bool(const Entity*)>& isForgotten) {
  for (const Slot& slot : m_slots)
    if (const Migrator* const migrator = slot.migrator) migrator->impl()->forgetEntities(isForgotten);
}
}
