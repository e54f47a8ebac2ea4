// Whether comments and fields look the same to everybody.
#pragma once

struct DKDict;
struct DKDoc;
struct DKPage;

/// Some readers draw the values of fields, all of them or where the form asks for it, and others the looks that these
/// have. Comments can have several looks, with none of them chosen.
bool dkPageShowsOneLook(DKPage* page);
/// Some programs store a look also where it shows nothing. True where there is none, too.
bool dkAnnotHasEmptyLook(const DKDict* annot);
/// Whether a text field or a list that somebody has filled in holds what it can, and its look has only text, a frame, a
/// ground and the marks of lines and cells: nothing that could be read with the value, and nothing that hides it. The
/// form may have been made with a colour of its own, which `before` tells.
bool dkFieldShowsOnlyItsValue(DKDoc* doc, const DKDict* widget, const DKDict* before);
