// Lines of programs, and of what programs print: letters of one width, which blanks bring below each other. Whatever
// white is between them, they are one line.
#pragma once

#include <cstdint>
#include <span>

struct VNKLine;
struct VNKPage;

/// Whether a line is set in such letters.
bool vnkLineIsFixed(const VNKPage& page, const VNKLine& line);
/// Whether a remark stands behind program text.
bool vnkLineIsCommentOf(const VNKPage& page, const VNKLine& line, const VNKLine& next);
/// Whether a line of a listed program, which has a number, goes on with what comes next.
bool vnkLineGoesOnProgram(const VNKPage& page, const VNKLine& line, const VNKLine& next);
/// Whether two pieces are a line of a listing: an option and what it does, a question and its answer. `row`: the
/// numbers of all lines at this height.
bool vnkLinesAreListed(const VNKPage& page, const VNKLine& left, const VNKLine& right,
                       std::span<const std::uint32_t> row);
