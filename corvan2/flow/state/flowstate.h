// What is known of a text that runs through columns, between its edits: where all that stands there was at first.
#pragma once

#include "corvan2/flow/state/flowtext.h"

struct VNKMoved;

/// Whether a text is so long that it keeps to the white around it, for all that it had moved did harm.
bool vnkFlowStays(const DKTLStory& story);
/// What stands on a page, as it was before texts moved it. With it come the pages that these have reached.
VNKFlowSheet& vnkFlowGetSheet(DKTLStory& story, DKPage* page);
/// Notes a column of a page if something stands in it that belongs to a later one, `to` on `home`.
void vnkFlowNoteFilled(const VNKFlowSheet& sheet, VNKFlowColumn& column, const VNKFlowSheet& home,
                       const VNKFlowColumn& to);
/// A text was cut in two: both parts go where it goes.
void vnkFlowKeepTogether(VNKColumnFlow& flow, const DKVisual* text, DKVisual* part);
/// The author's last paragraph, without any text now: nothing keeps room for it until somebody types there again.
bool vnkFlowIsGone(const DKTLStory& story, const DKTLLine& line);
std::vector<VNKFlowMark> vnkFlowGetMarks(const DKTLStory& story);  ///< of its lines
/// Notes what the story shows before an edit.
void vnkFlowNoteSeen(DKTLStory& story);
/// Whether all lines were moved alike within their column. Then an edit that changes no line's height may leave them
/// there, and nobody has to know what else stands on the page.
bool vnkFlowStandsTogether(const DKTLStory& story);
const VNKMoved* vnkFlowFindNote(const std::vector<VNKMoved>& notes, const DKTLLine& line);
/// Lets a frame begin with another line.
void vnkFlowBeginAt(DKTLStory& story, std::uint32_t galley, const VNKFlowBegin& line);
