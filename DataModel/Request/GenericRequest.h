#pragma once
#include "DataModel/Request/Request.h"

#include <functional>

namespace Qv {
// A request whose edit is a function. When that also changes assets of other documents, or assets that aren't loaded,
// call addAsset() for each of these, since the next save leaves them out otherwise.
class GenericRequest : public Request {
public:
  using Body = std::function<void(Status&)>;
  GenericRequest(Asset* asset, Body body) : Request(asset), m_body(std::move(body)) {}
  static RequestPtr make(Asset* asset, Body body);  // empty without an asset or a body

protected:
  ~GenericRequest() override = default;
  void onExecute(Status& status) override;

private:
  const Body m_body;
};
}
