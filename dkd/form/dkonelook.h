// Whether comments and fields look the same to everybody.
#pragma once

#include <string_view>

#include "global/ichar.h"

struct DKDict;
struct DKDoc;
struct DKObj;
struct DKPage;

/// Some readers draw the values of fields, all of them or where the form asks for it, and others the looks that these
/// have. Comments can have several looks, with none of them chosen.
bool dkPageShowsOneLook(DKPage* page);
/// Whether its fields say the same in the same place when readers draw them anew, as a form can ask them to.
bool dkPageIsSameDrawnAnew(DKPage* page);
/// Some programs paint the ground of a place to sign, which has no look yet: whether nothing lies under it.
bool dkPageHidesNothingUnsigned(DKPage* page);
/// Whether its look has words, with or without a value.
bool dkFieldSpeaks(const DKDict* field);
/// Whether there are words where nobody has signed yet: some programs draw a sign of their own instead.
bool dkFieldSpeaksUnsigned(const DKDict* field);
/// Some programs store a look also where it shows nothing. True where there is none, too.
bool dkAnnotHasEmptyLook(const DKDict* annot);
/// Where one can't write anything else, a list has what was chosen, and its place there says the same.
bool dkFieldHoldsItems(const DKDict* field);

/// Whether a default appearance names a font, a size and a colour only: some programs run all that stands there.
bool dkStyleIsPlain(std::string_view style);
/// What those have who draw its value by themselves: a font, a size and a colour in which it can be read, and no more,
/// for some pass that over.
bool dkFieldIsWrittenPlainly(const DKDict* field);

constexpr ichar kDKFalseLetter = 0xFFFD;  ///< one that looks like another
/// Letters that are joined, or drawn in another order than they are read.
bool dkLetterHasOwnOrder(ichar c);
/// Of a text with formats, as comments and fields can have it.
istr dkMarkupGetText(const DKObj& markup);
/// Only what people see.
istr dkTextWithoutBlanks(istrview text);
/// Whether a text field or a list can show these letters, without blanks: its value, as much of that as several lines
/// have room for, or what its format makes of it. `inOrder`: they stand as people read them.
bool dkFieldMayShow(const DKDict* field, istrview shown, bool inOrder = true);
