// What the windows for signatures share.
#pragma once

#include <QString>
#include <cstdint>

/// A time, in seconds since 1970, as the user reads it; empty for 0.
QString dateText(std::int64_t seconds);
