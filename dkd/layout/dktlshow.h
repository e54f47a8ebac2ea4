// From the lines of a story to the objects of its pages.
#pragma once

#include <functional>
#include <unordered_map>
#include <unordered_set>

#include "dkd/layout/dktlstory.h"

/// Lines that changed become objects, those that only moved get another matrix, and grounds and borders of texts fit
/// them again. All or nothing: after an error the pages and the story's objects are as they were.
int dkTLShow(DKTLStory& story);

/// A story as it is now, for somebody who tries an edit that is perhaps to be taken back.
DKTLStory dkTLStoryCopy(const DKTLStory& story);

/// Whether the story's objects can be changed at all. Returns 0 or an error code; asked before each edit, so that
/// dkTLShow has nothing to refuse.
int dkTLCheckEditable(DKTLStory& story);

/// Counts a change of a story's frames that shows nothing new on its pages.
void dkTLSetChanged(DKTLStory& story);

/// The objects by which the pages show a story now, those of lines that have changed since among them.
std::unordered_set<const DKText*> dkTLGetTexts(const DKTLStory& story);

/// Notes an area of a page that has to be drawn anew; `annots`: it has other annotations now.
void dkTLAddDamage(DKTLStory& story, DKPage* page, const Rect& area, bool annots = false);
/// The area of an object, with the edges that its drawing may reach over.
void dkTLAddDamageOf(DKTLStory& story, DKPage* page, const DKVisual* visual);

// ---- For those who change lines

/// Notes how a line looks before its characters, its width or its frame change. Its objects are gone from it then.
void dkTLLineTouch(DKTLStory& story, DKTLLine& line);
/// The same for one that only goes to another page: its letters stand there as they did.
void dkTLLineLeave(DKTLStory& story, DKTLLine& line);

/// New lines need an object of their page to stand behind: gives its number among the story's homes, or makes one, in
/// front of `next` or over all of the page.
std::uint32_t dkTLHomeOn(DKTLStory& story, DKPage* page, const DKVisual* next = nullptr);

/// Frames have got other numbers: how lines were before the first edit is forgotten.
void dkTLForgetOriginals(DKTLStory& story);
/// A frame goes aside: lines that come back to what they were begin there, too.
void dkTLMoveOriginals(DKTLStory& story, std::uint32_t galley, double dx);
/// Somebody else has moved objects, on their page. Those that lines had before may come back from there.
void dkTLOriginalsFollow(DKTLStory& story, const std::unordered_map<const DKVisual*, Point>& moved);

struct DKTLCodes {
  std::uint32_t first, end;  ///< as the font counts them
};
/// Which codes of each text object the story's lines show.
using DKTLShownParts = std::unordered_map<const DKText*, std::vector<DKTLCodes>>;
std::shared_ptr<DKTLShown> dkTLShownCreate(const DKTLStory& story, DKTLShownParts parts);

/// Whether another line has objects in common with this one.
bool dkTLLineIsShared(const DKTLStory& story, const DKTLLine& line);
/// What is known of the objects of lines that have left a story for another one.
std::shared_ptr<DKTLShown> dkTLShownOfPart(const DKTLStory& story, const DKTLStory& part);
/// Takes over what is known of the objects of a story whose lines this one has got.
void dkTLShownJoin(DKTLStory& story, const DKTLStory& other);
