// Paragraphs as they were before their first edit.
//
// What is typed and deleted again, made bold and not any more, or sent to another frame and back, is to look as if
// nobody had touched it. So each paragraph is noted when it is first edited, and whoever changes text asks here whether
// it is again what it was then. Lines are compared by dkTLShow itself, which has their objects.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "dkd/layout/dktlstory.h"

/// Notes a paragraph as it is before an edit.
void dkTLParaTouch(DKTLStory& story, std::uint32_t para);
/// All that was noted of a story, for a copy of it.
std::shared_ptr<DKTLBefore> dkTLBeforeCopy(const DKTLStory& story);

/// The lines of a paragraph that has the characters again which it had before, or one word in the place of another that
/// was as wide; none for any other one. `pushOf` tells how pictures push its lines now.
struct DKTLLinesBefore {
  std::vector<std::uint32_t> ends = {};  ///< counted from its start
  std::vector<double> drops = {};        ///< below the line before; empty when its lines stand apart otherwise now
};
DKTLLinesBefore dkTLParaFindLines(const DKTLStory& story, std::uint32_t para,
                                  const std::function<DKTLPush(std::size_t line)>& pushOf);

/// Whether people take letters of one style for those of another, which they had before.
using DKTLAlike = std::function<bool(std::uint16_t now, std::uint16_t before)>;

/// How wide the letters are, in points, that a paragraph had before its first edit and has no more.
double dkTLParaMissingLetters(const DKTLStory& story, std::uint32_t para);
/// Whether a paragraph still has all letters that it had before its first edit, perhaps years ago, and typed ones.
bool dkTLParaHasAllLetters(const DKTLStory& story, std::uint32_t para);
/// Whether it has these alone, and as much room as then: DKTL_ENDED_LINE tells where its lines ended.
bool dkTLParaIsAuthored(const DKTLStory& story, std::uint32_t para);

/// Letters of a paragraph that were one sign before its first edit, and read and look so again: ligatures that another
/// font didn't have.
struct DKTLParted {
  std::uint32_t first, end;
  DKTLChar sign;
};
std::vector<DKTLParted> dkTLParaFindParted(const DKTLStory& story, std::uint32_t para, const DKTLAlike& alike);

/// The characters that a paragraph had before its first edit, when it reads again as then; else none.
std::span<const DKTLChar> dkTLParaGetOriginal(const DKTLStory& story, std::uint32_t para);

/// Letters of a paragraph that read and look again as they did before its first edit get their codes and distances of
/// then, while it is as long. `alike` tells of a letter's style and of the one that it had.
void dkTLParaRestoreChars(DKTLStory& story, std::uint32_t para, const DKTLAlike& alike);

// ---- For those who compare texts with what they were

/// Somebody may have typed again what was deleted.
bool dkTLCharIsSame(const DKTLChar& a, const DKTLChar& b);
/// Whether lines of two paragraphs have the same room, and may part words alike.
bool dkTLHaveSameEdges(const DKTLParaProps& a, const DKTLParaProps& b);

// ---- The looks of letters that aren't there

/// Text was deleted at a place: whoever types there next writes as it was.
void dkTLNoteGone(DKTLStory& story, std::uint32_t at, const DKTLChar& looks);
/// nullptr when something else was changed since.
const DKTLChar* dkTLFindGone(const DKTLStory& story, std::uint32_t at);
void dkTLForgetGone(DKTLStory& story);
/// A font lacked a letter, which got a style with another one: `of` is that of the text around it.
void dkTLNoteStandIn(DKTLStory& story, std::uint16_t style, std::uint16_t of);
/// The style of the text that a letter belongs to: mostly its own.
std::uint16_t dkTLStyleAround(const DKTLStory& story, std::uint16_t style);
