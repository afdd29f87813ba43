/*
 * Checks that initials come from the given and family name, else from the first and last word of
 * the display name, else are a question mark.
 */
#include "DataModel/Document/CloudBrowserUser.h"

#include <gtest/gtest.h>

TEST(CloudBrowserUserTest, Initials) {
  const struct {
    const wchar_t *given, *family, *display, *initials;
  } cases[] = {{L"ada", L"lovelace", L"x", L"AL"},
               {L"", L" ", L" ada  king lovelace ", L"AL"},
               {L"ada", L"", L"countess", L"C"},
               {L" ", L"", L"  ", L"?"}};
  for (const auto& one : cases)
    EXPECT_EQ(Qv::CloudBrowser::User::calc_initials(one.given, one.family, one.display), one.initials);
}
