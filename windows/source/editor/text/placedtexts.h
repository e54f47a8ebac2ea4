// Text that was marked over several boxes, such as a row of a table: it is copied with its looks and the places of its
// parts, and comes as the same row where there is no text yet.
#pragma once

#include <QByteArray>

#include "dkd/visual/dkpagetext.h"

class CMainFrame;
struct DKPage;

/// A page with only these texts; empty where one of them is marked in part.
QByteArray CopyPlacedTexts(DKPage* page, const DKPageText& text, const DKTextRange& range);
/// What they are called on the clipboard.
QString GetPlacedTextsFormat();

/// Puts them on a page, their first line at this point of it and in their old columns, if these are there. False when
/// the clipboard has none, or it went wrong.
bool PastePlacedTexts(CMainFrame& frame, int page, Point at);
