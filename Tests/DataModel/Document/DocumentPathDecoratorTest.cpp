/*
 * Runs a table of paths through encode, then feeds each encoded path to decode and isVirtualPath.
 */
#include "DataModel/Document/DocumentPathDecorator.h"

#include <gtest/gtest.h>

namespace Qv {
TEST(DocumentPathDecorator, MarkerGoesBeforeTheExtensionAndOutOfAnyPlace) {
  const DocumentPathDecorator& decorator = *DocumentPathDecorator::get();
  const wchar_t* const time = L"2024-01-01T00:00:00Z";
  // The marker is __vp__ plus Unix seconds, 1704067200 for the time above. A marked path or an
  // unreadable time leaves the path unchanged. Decoding strips markers from folders too, but only
  // those with digits.
  const struct {
    const wchar_t *path, *time, *encoded, *decoded;
    bool isVirtual;
  } cases[] = {{L"C:\\work\\a.b.ovx", time, L"C:/work/a.b__vp__1704067200.ovx", L"C:/work/a.b.ovx", true},
               {L"v1.0/a", time, L"v1.0/a__vp__1704067200", L"v1.0/a", true},
               {L"w\\a__vp__7.ovx", time, L"w\\a__vp__7.ovx", L"w\\a.ovx", true},
               {L"w__vp__7/a__vp__.ovx__vp__8", L"", L"w__vp__7/a__vp__.ovx__vp__8", L"w/a__vp__.ovx", false},
               {L"a.ovx", L"yesterday", L"a.ovx", L"a.ovx", false}};
  for (const auto& [path, when, encoded, decoded, isVirtual] : cases) {
    EXPECT_EQ(decorator.encode(path, when), encoded);
    EXPECT_EQ(decorator.decode(encoded), decoded);
    EXPECT_EQ(decorator.isVirtualPath(encoded), isVirtual);
  }
}
}
