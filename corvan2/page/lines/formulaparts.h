// Fractions, roots and large signs amid a line of text. Their letters stand above and below its baseline, and still
// belong to it: they go where the line goes.
#pragma once

struct VNKPage;

/// Gives them to the lines that they stand in, when these are as they were drawn. Formulas that are set apart from the
/// text stay as they are.
void vnkPageJoinFormulaParts(VNKPage& page);
