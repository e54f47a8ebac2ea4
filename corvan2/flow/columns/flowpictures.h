// Pictures that lines run around go where the paragraph goes that they stand beside.
#pragma once

struct DKTLStory;
struct VNKFlowRoom;

/// After an edit, when all lines are where they belong: notes how far pictures have gone, and breaks lines anew that
/// have come beside one or left it.
void vnkFlowCarryPictures(DKTLStory& story);
/// Then, when these have found their room: the places that lines leave to pictures go there too.
void vnkFlowShowPictures(DKTLStory& story, const VNKFlowRoom& room);
/// What was read from a page stands where that was. Notes how far it is from where it belongs.
void vnkFlowFindPictures(DKTLStory& story);
/// Before an edit: the places go to where the story's lines belong.
void vnkFlowTakePicturesHome(DKTLStory& story);
