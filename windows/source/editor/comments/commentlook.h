// Comments as pictures: the one that follows the mouse, and those that pickers show.
#pragma once

#include <QIcon>
#include <QImage>
#include <string>

#include "dkd/content/dkcolour.h"

class CTalvekSevoView;
struct Comment;

/// What a comment shows, as large as in the view and on nothing. It fills the box where it is seen.
QImage DrawComment(const CTalvekSevoView& view, const Comment& comment);

/// The icon of a note in a colour, and a stamp in its own.
QIcon DrawNoteIcon(const std::string& name, const DKRGB& colour);
QIcon DrawStampIcon(const std::string& name);
