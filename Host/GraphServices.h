#pragma once
// What the library asks of an application about its cloud. There is none: graphs are those of the open documents.

namespace Host {
void registerGraphServices();
}
