#pragma once
#include "DataModel/Request/Request.h"
#include "Platform/Graph/Geometry.h"
#include "Platform/Objects/ObjectPath.h"

namespace Qv {
// The base of the application's paste operations. It calls the hooks below for each path that is pasted. Everything
// else it only stores.
class IPasteRequest : public Request {
public:
  // The application defines the other values.
  enum EParametricPositionAction : std::uint32_t { eDefaultPositionAction = 2 };
  using PathPairs = std::vector<std::pair<ObjectPath, ObjectPath>>;
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  const std::vector<ObjectPath>& pastePaths() const { return m_pastePaths; }  // the objects that are pasted
  const ObjectPath& sinkPath() const { return m_sinkPath; }                   // the place into which they are pasted
  // The subclass fills these two.
  std::vector<ObjectPath>& resultPaths() { return m_resultPaths; }
  PathPairs& pasteVsResultComponentPaths() { return m_pasteVsResultComponentPaths; }

  bool deepCopy() const { return m_bDeepCopy; }
  void deepCopy(bool deep) { m_bDeepCopy = deep; }
  EParametricPositionAction parametricPositionAction() const { return m_positionAction; }
  void parametricPositionAction(EParametricPositionAction action) { m_positionAction = action; }
  const TqGeMatrix3d& defaultTransform() const { return m_defaultTransform; }
  void defaultTransform(const TqGeMatrix3d& transform) { m_defaultTransform = transform; }

  virtual void onPastePath(const ObjectPath& path) = 0;

protected:
  // The subclass decides what the two flags mean.
  IPasteRequest(Asset* asset, const std::vector<ObjectPath>& pastePaths, const ObjectPath& sinkPath, bool firstFlag,
                bool secondFlag);
  ~IPasteRequest() override = default;
  bool firstFlag() const { return m_bFirstFlag; }
  bool secondFlag() const { return m_bSecondFlag; }

  void onExecute(Status& status) override;
  virtual void onPrePastePaths() {}
  virtual void onPrePastePath(const ObjectPath&) {}
  virtual void onPostPastePath(const ObjectPath&) {}
  virtual void onPostPastePaths() {}

private:
  const std::vector<ObjectPath> m_pastePaths;
  const ObjectPath m_sinkPath;
  std::vector<ObjectPath> m_resultPaths;
  PathPairs m_pasteVsResultComponentPaths;
  const bool m_bFirstFlag, m_bSecondFlag;
  bool m_bDeepCopy = false;
  EParametricPositionAction m_positionAction = eDefaultPositionAction;
  TqGeMatrix3d m_defaultTransform;
};
}
