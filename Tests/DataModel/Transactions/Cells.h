/*
 * Keeps numbers by id and records each change in a bulletin, so that an abort, undo or redo can
 * put the right number back. A set() uses the bulletin that records the cell now, or makes one,
 * and then writes the map. The bulletins call back: they write the map when they restore, and they
 * leave the table of current bulletins when a step starts, ends or is replayed. They hold a
 * reference to their Cells, which must therefore outlive them.
 */
#pragma once
// Numbers by id. Their changes are recorded like those of the entities of one segment, or like those of objects that
// only their bulletins can tell apart.
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"

#include <map>
#include <optional>

namespace Qv {
class SilentTransactor : public ITransactor {
public:
  explicit SilentTransactor(TransactionMgr* mgr, Asset* asset = nullptr) : ITransactor(mgr, asset) {}
  const std::string& identifier() const override {
    static const std::string id = "Silent";
    return id;
  }
  void preStart() override {}
  void postStart() override {}
  void preCommit() override {}
  void postCommit() override {}
  void preAbort() override {}
  void postAbort() override {}
  void preAbortUnidentifiedChanges() override {}
  void postAbortUnidentifiedChanges() override {}
  void preUndo() override {}
  void postUndo() override {}
  void preRedo() override {}
  void postRedo() override {}
};

class Cells {
public:
  using State = std::map<uint64, int>;

  Cells(TransactionMgr* mgr, bool asEntities) : m_transactor(new SilentTransactor(mgr)), m_asEntities(asEntities) {}
  const State& state() const { return m_state; }
  void set(uint64 id, std::optional<int> value) {  // no value deletes the cell
    const auto old = get(id);
    // Also covers the deletion of a cell that doesn't exist, so below a missing old number means
    // that a new one is given.
    if (old == value) return;
    CellBulletin*& bulletin = m_bulletins[id];
    if (!bulletin) {
      const auto action = !old ? Bulletin::eCreate : value ? Bulletin::eModify : Bulletin::eDelete;
      // The address of this object is used only to tell its cells from those of another one. There
      // is no Segment behind it.
      bulletin = m_asEntities ? new CellBulletin(*this, action, reinterpret_cast<Segment*>(this), id, old)
                              : new CellBulletin(*this, action, id, old);
    } else if (!value) {
      // A cell made and deleted under one bulletin leaves nothing to restore. A modified one
      // becomes a delete that keeps its first m_before.
      bulletin->action(bulletin->action() == Bulletin::eCreate ? Bulletin::eZombie : Bulletin::eDelete);
    }
    // If the cell is set again, it gets a new bulletin with eCreate.
    if (!value) bulletin = nullptr;
    write(id, value);
  }

  int preStarts = 0;  // how often the hooks were called

private:
  std::optional<int> get(uint64 id) const {
    const auto it = m_state.find(id);
    return it == m_state.end() ? std::nullopt : std::optional(it->second);
  }
  void write(uint64 id, std::optional<int> value) {
    if (value)
      m_state[id] = *value;
    else
      m_state.erase(id);
  }

  class CellBulletin : public Bulletin {
  public:
    CellBulletin(Cells& cells, EAction action, Segment* segment, uint64 id, std::optional<int> before)
        : Bulletin(cells.m_transactor, action, Change::eIdentified, segment, id),
          m_cells(cells),
          m_id(id),
          m_before(before) {}
    CellBulletin(Cells& cells, EAction action, uint64 id, std::optional<int> before)
        : Bulletin(cells.m_transactor, action, Change::eIdentified), m_cells(cells), m_id(id), m_before(before) {}

  private:
    // Otherwise the table would keep a pointer to a dead bulletin, and the next set() would use
    // it.
    ~CellBulletin() override { detach(); }
    void onPreStart(Transaction*) override {
      ++m_cells.preStarts;
      // Edits from here on belong to the new transaction and need their own bulletin.
      detach();
    }
    void onPostStart(Transaction*) override {}
    void onPreCommit(Transaction*) override { detach(); }
    void onPostCommit(Transaction*) override {}
    void onPreAbort(Transaction*) override {}
    void onPostAbort(Transaction*) override { restore(m_before); }
    // Read only now, so set() needn't report further numbers to the bulletin.
    void onPreUndo(Transaction*) override { m_after = m_cells.get(m_id); }
    void onPostUndo(Transaction*) override { restore(m_before); }
    void onPreRedo(Transaction*) override {}
    void onPostRedo(Transaction*) override { restore(m_after); }
    void onPreNotifyChange(bool) override {}
    void onPostNotifyChange(bool) override {}
    bool onIsSameTypeChange(Bulletin*) const override { return false; }
    std::wstring onToString() const override { return std::to_wstring(m_id); }
    bool onIsSameObject(Bulletin* other) const override { return static_cast<CellBulletin*>(other)->m_id == m_id; }
    void onMergeBulletin(Bulletin* other) override {
      // If a cell went from 1 to 2 and was then deleted, the delete has 2 here and takes over the
      // 1.
      if (action() == eDelete) m_before = static_cast<CellBulletin*>(other)->m_before;
    }
    bool onHandleAssetDelete(Asset*) override { return true; }

    void detach() {
      CellBulletin*& current = m_cells.m_bulletins[m_id];
      // The table may already hold a newer bulletin, which must stay.
      if (current == this) current = nullptr;
    }
    void restore(std::optional<int> value) {
      if (action() != eZombie) m_cells.write(m_id, value);
      detach();
    }

    Cells& m_cells;
    const uint64 m_id;
    std::optional<int> m_before, m_after;
  };

  ITransactor* m_transactor;
  const bool m_asEntities;
  State m_state;
  std::map<uint64, CellBulletin*> m_bulletins;  // the bulletins that record each cell now
};
}
