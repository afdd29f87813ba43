#pragma once
// The replays that run on the calling thread. There are several when a global transaction takes all its documents back,
// or when a receiver undoes another document. Each may still read a state that names an entity of any document. So an
// entity that loses its last reference meanwhile is held until the last replay has ended.
//
// An entity that is lost or made again may belong to a document that is in no replay, when only an entity of another
// document owned it. Its document joins in for that time, so its history records nothing and keeps the state of what is
// lost.
#include "DataModel/Transactor/DataModelTransactor.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace Qv {
class DataModelTransactor::RunningReplays {
public:
  static bool any() { return s_here; }
  // Ends the process when there is no memory for it: otherwise half a replay could be saved.
  static void start() noexcept;
  static void end();
  // These do nothing when no replay runs.
  static void hold(const StrongRef<Entity>&);
  // An entity that is scheduled for deletion; owners in a circle may keep it alive.
  static void noteScheduled(const Entity*);
  // Releases the held entities of an asset that closes during a replay, such as when a receiver closes another
  // document.
  static void letGoOf(const Asset*);
  // Call this for a lost entity that was made again; observers hear of its creation at the end.
  static void noteMadeAgain(const Entity*);

  class Joining {  // the added documents take part in the running replay while this object lives
  public:
    Joining() = default;
    explicit Joining(TransactionMgr* history) { add(history); }
    ~Joining();
    Joining(const Joining&) = delete;
    Joining& operator=(const Joining&) = delete;
    void add(TransactionMgr*);  // does nothing when the document is in a replay already, or when another thread owns it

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
