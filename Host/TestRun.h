#pragma once
// The built-in tests on the console.
#include <string>
#include <vector>

namespace Qv {
class UnitTest;
}

namespace Host {
void listTests();  // prints one line for each test, its fields separated by tabs
std::vector<Qv::UnitTest*> testsOfCategory(const std::string& category);      // all for an empty text
Qv::UnitTest* testNamed(const std::string& name);                             // null when there is no such test
bool runTests(const std::vector<Qv::UnitTest*>& tests, bool (*afterEach)());  // true when all passed
}
