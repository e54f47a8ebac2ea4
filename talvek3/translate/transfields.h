// Labels of a form, whose translations can be longer than the white before their fields.
#pragma once

struct DKTLStory;

/// How much of its width a text may keep so that none of its lines runs under the field behind it, or out of the button
/// that it stands on; 1 when it has room.
double transGetRoomBeforeFields(const DKTLStory& story);

/// Makes letters as narrow as that. Returns 0 or an error code.
int transKeepOffFields(DKTLStory& story);
