#pragma once
#include "Platform/Objects/Object.h"

namespace Qv {
class LogicalSelection;

// Working state that the application attaches to one logical selection. The selection then owns it, and destroys it
// when it dies or is retired.
class SelectionSessionBase : public Object {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  LogicalSelection* selection() const { return m_pSelection; }  // null once onPreDelete has run
  void preInvalidate() { onPreInvalidate(); }
  void postRevalidate() { onPostRevalidate(); }
  void destroy();  // calls onPreDelete, whose exceptions become alerts, and deletes the session

protected:
  explicit SelectionSessionBase(LogicalSelection* selection) : m_pSelection(selection) {}
  ~SelectionSessionBase() override;
  virtual void onPreInvalidate() {}  // can't refuse the invalidation: an exception becomes an alert
  virtual void onPostRevalidate() {}
  virtual void onPreDelete() { m_pSelection = nullptr; }  // overrides call the base

private:
  LogicalSelection* m_pSelection;
};
}
