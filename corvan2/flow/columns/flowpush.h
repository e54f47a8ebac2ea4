// How far an edit pushes what stands below it.
#pragma once

struct DKTLStory;

/// Notes how far the last edit has pushed what is below it. False when the story is no text of columns.
bool vnkFlowPush(DKTLStory& story);
