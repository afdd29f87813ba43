#pragma once
// Answers the library's questions about the application's cloud. This application has no cloud, so its graphs are made
// from the open documents.

namespace Host {
void registerGraphServices();
}
