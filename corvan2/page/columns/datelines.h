// The line with the date and the number of a newsletter, over its columns.
#pragma once

#include <optional>

struct VNKPage;

/// Where it ends, on a page whose columns reach from `left` to `right`. Its two ends look like the first lines of
/// these.
std::optional<double> vnkFindDateline(const VNKPage& page, double left, double right);
