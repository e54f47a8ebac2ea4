/*
 * Checks how numbers become text and back: reals must return exactly and without an exponent,
 * fixed texts are rounded and drop needless zeros, and rounding to integers gives 0 for NaN and
 * infinity.
 */
#include "global/vnknumbers.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(Numbers, RealsReadBackTheSameAndHaveNoExponent) {
  for (double value : {0.00049, 1e-7, 123456789.125, -0.1, 3.0, 1e300, 5e-324}) {
    std::string text;
    vnkAppendReal(text, value);
    EXPECT_EQ(text.find_first_of("eE,"), std::string::npos) << text;
    double read = 0;
    EXPECT_EQ(vnkReadReal(text, read), text.size());
    EXPECT_EQ(read, value) << text;
  }
}

TEST(Numbers, WhatNoFileCanHoldIsRoundedToNothing) {
  EXPECT_EQ(vnkRound(-2.6), -3);
  EXPECT_EQ(vnkRound(NAN), 0);
  EXPECT_EQ(vnkRound(-HUGE_VAL), 0);
  EXPECT_GT(vnkRound(1e300), 0);
}

TEST(Numbers, FixedTextsAreRoundedAndShort) {
  // -0.0001 with three decimals rounds to zero and must lose its sign too.
  const struct {
    double value;
    int decimals;
    const char* text;
  } cases[] = {{1.5, 3, "1.5"}, {2, 3, "2"},   {-0.0001, 3, "0"},       {0.12345678, 5, "0.12346"},
               {100, 0, "100"}, {NAN, 3, "0"}, {-12.3456, 3, "-12.346"}};
  for (const auto& c : cases) {
    std::string text;
    vnkAppendFixed(text, c.value, c.decimals);
    EXPECT_EQ(text, c.text);
  }
}
