// What the text layout keeps in a document: how text is shown and edited there, and whether the layout that a file
// brought along still holds.
//
// A file says that its layout was stored by carrying the date of that save twice. A program that changed it later
// changed one of them only, and then nothing of the stored layout is trusted.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "dkd/object/dkobj.h"

struct DKDoc;
struct DKPage;

// ---- How text is shown and edited

/// For scanned pages whose text was recognised: that text, which is invisible otherwise, is shown over a pale page.
void dkDocSetOCRCorrectionMode(DKDoc* doc, bool on);
bool dkDocGetOCRCorrectionMode(DKDoc* doc);

/// Lines are broken within words; on at first.
void dkDocSetHyphenation(DKDoc* doc, bool on);
bool dkDocGetHyphenation(DKDoc* doc);

// ---- Fitting text

/// Frames whose text has to be fitted once editing ends, each one once. False while it does not wait but is fitted at
/// once.
bool dkDocQueueAutoFit(DKDoc* doc, const void* galley, std::function<void()> fit);
/// Fits them in the order in which they came.
void dkDocRunAutoFit(DKDoc* doc);
/// Whether frames wait; gives what held before.
bool dkDocSetAutoFitQueuing(DKDoc* doc, bool on);

// ---- The layout in the file

bool dkDocLayoutInfoValid(DKDoc* doc);
/// The layout that stands in the page's content is its own. Content that is written anew without it loses that.
bool dkPageHasValidStructure(const DKPage* page);
void dkPageSetValidStructure(DKPage* page, bool valid);
/// The same for a page that was copied from another document, by its dictionary.
void dkDocSetValidStructure(DKDoc* doc, DKDict* page, bool valid);

/// Notes the present time as that of the last change. The stored layout stays valid when the settings want it kept.
void dkDocSetModDate(DKDoc* doc);

/// A number for a new text frame, which no other one of the document has. The file only notes it with dkDocKeepGIDs,
/// when such a frame is written.
std::int64_t dkDocNextGID(DKDoc* doc);
void dkDocReserveGID(DKDoc* doc, std::int64_t gid);  ///< a frame has it already
void dkDocKeepGIDs(DKDoc* doc);
/// Whether the dictionary of a page lists frames.
bool dkPageHasFrames(const DKDict* page);
/// Notes in a page's dictionary that it has this frame. Its content need not tell of it: text flows there from an
/// edited page.
void dkDocNoteGID(DKDoc* doc, DKRef page, std::int64_t gid);
/// The first page with the frame of this number, -1 when there is none.
int dkDocFindPageByGID(DKDoc* doc, std::int64_t gid);
