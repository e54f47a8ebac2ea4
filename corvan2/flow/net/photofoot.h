// Headlines on photos. A photo has the height that it has, and its words mostly stand at its foot, below much of it
// that is free: so they grow upwards, and come down again when they get shorter.
#pragma once

struct DKTLStory;

/// How far up a text has to go, after an edit, for its last line to stand where its author had it. 0 where it stands
/// otherwise.
double vnkGetRiseOnPhoto(const DKTLStory& story);
