// What an edit of a story has changed on its pages, for the document to tell everybody, and what it could not do.
#pragma once

#include <QString>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct DocChange;

/// Whether some of a text has no room, and isn't seen.
bool HasNoRoom(const DKTLStory& story);
/// The page where that begins, -1 when all has room.
int FindPageWithoutRoom(const DKTLStory& story);

/// Widens a change to all pages that have to be drawn anew.
void NoteDamage(const std::vector<DKTLDamage>& damages, DocChange& what);

/// A notice about what an edit could not do. It goes with the next edit.
void ShowNoticeOfEdit(const QString& text);
