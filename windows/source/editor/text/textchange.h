// What an edit of a story has changed on its pages, for the document to tell everybody, and what it could not do.
#pragma once

#include <QString>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct DocChange;

/// Whether some of a text has no room, and isn't seen.
bool HasNoRoom(const DKTLStory& story);
/// Where that goes which has no room in its place: nowhere, to the nearest white of its page, or out of sight.
enum class TextRest { None, InWhite, Hidden };
TextRest GetTextRest(const DKTLStory& story);
/// Tells the user in the status bar.
void ShowTextRest(TextRest rest);

/// Widens a change to all pages that have to be drawn anew.
void NoteDamage(const std::vector<DKTLDamage>& damages, DocChange& what);

/// A notice about what an edit could not do. It goes with the next edit.
void ShowNoticeOfEdit(const QString& text);
