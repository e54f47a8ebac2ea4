// Lines: words side by side on one baseline.
//
// Files draw most lines from left to right, so words are first joined in drawing order as far as they are close. What
// is left in pieces is joined by its place. White space that is wider than between words either belongs to the line (a
// tab, a line that was justified hard) or parts two columns; then it goes on above and below.
#pragma once

struct VNKPage;

void vnkPageFindLines(VNKPage& page);
