#pragma once
// Returns what the library asks an application about its cloud. This one has none, so its graphs are made from the open
// documents.

namespace Host {
void registerGraphServices();
}
