// How the user wants redacted places to look: the preferences for all who redact something.
#pragma once

#include "dkd/edit/dkpageredact.h"

struct RedactColour {
  const char* name;
  int red, green, blue;
};
/// By the numbers that the preferences have.
constexpr RedactColour kRedactColours[] = {
    {"red", 255, 0, 0},           {"green", 0, 255, 0},           {"blue", 0, 0, 255},
    {"light red", 255, 200, 200}, {"light green", 200, 255, 200}, {"light blue", 200, 200, 255},
    {"yellow", 255, 255, 0},      {"orange", 255, 128, 0},        {"purple", 128, 0, 255},
    {"black", 0, 0, 0},           {"white", 255, 255, 255}};

DKRedactStyle GetRedactStyle();
