#pragma once
// The kinds of documents and assets that the application knows, and its objects that the library asks.

namespace Host {
void registerTypes();
}
