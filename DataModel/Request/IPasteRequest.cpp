/*
 * Drives a paste as a fixed sequence of hooks. For the paths A and B, the three inner hooks run
 * for A and then for B, between the two outer ones, which run even without paths.
 */
#include "DataModel/Request/IPasteRequest.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(IPasteRequest, "Qv::IPasteRequest", Object)

IPasteRequest::IPasteRequest(Asset* asset, const std::vector<ObjectPath>& pastePaths, const ObjectPath& sinkPath,
                             bool firstFlag, bool secondFlag)
    : Request(asset),
      m_pastePaths(pastePaths),
      m_sinkPath(sinkPath),
      m_bFirstFlag(firstFlag),
      m_bSecondFlag(secondFlag) {}

void IPasteRequest::onExecute(Status& status) {
  Request::onExecute(status);
  onPrePastePaths();
  for (const ObjectPath& path : m_pastePaths) {
    onPrePastePath(path);
    onPastePath(path);
    onPostPastePath(path);
  }
  onPostPastePaths();
}
}
