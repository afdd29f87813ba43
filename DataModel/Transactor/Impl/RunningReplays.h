#pragma once
// The replays that run on the calling thread. Several do when a global transaction takes all its documents back, or
// when a receiver undoes another document. Each may still read a state that names an entity of any document, so
// whatever loses its last reference meanwhile is held, and what has to go goes when the last of them has ended.
//
// An entity may be of a document that is in no replay: only one of another document owned it. That document joins in
// for the time in which the entity ends or is made again, so its history records nothing and keeps what is lost.
#include "DataModel/Transactor/DataModelTransactor.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace Qv {
class DataModelTransactor::RunningReplays {
public:
  static bool any() { return s_here; }
  static void start() noexcept;  // The process ends when there is no memory for it, before half a replay is saved.
  static void end();
  // These do nothing when no replay runs.
  static void hold(const StrongRef<Entity>&);
  static void noteScheduled(const Entity*);  // for deletion; it may be owned by others in a circle
  static void letGoOf(const Asset*);         // which closes, since a receiver may close another document
  static void noteMadeAgain(const Entity*);  // one that was lost; its creation is told at the end

  class Joining {  // the scope in which documents join in
  public:
    Joining() = default;
    explicit Joining(TransactionMgr* history) { add(history); }
    ~Joining();
    Joining(const Joining&) = delete;
    Joining& operator=(const Joining&) = delete;
    void add(TransactionMgr*);  // nothing for one that is in a replay already, or that another thread owns

  private:
    static void join(TransactionMgr*, bool joining);
    std::vector<TransactionMgr*> m_joined;
    const TransactionMgr* m_pLast = nullptr;
  };

private:
  void tellMadeAgain();
  void joinEnding(Joining&) const;
  void destroyEntities();
  void destroyCircles() const;

  static constinit thread_local RunningReplays* s_here;
  unsigned int m_nReplays = 0;
  std::vector<StrongRef<Entity>> m_held;
  std::vector<std::pair<Segment*, uint64>> m_scheduled;
  std::vector<PassiveRef<Entity>> m_madeAgain;
};
}
