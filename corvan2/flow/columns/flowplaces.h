// Where the lines of a text belong when its pages say that they have moved, and what these say after an edit.
#pragma once

#include <vector>

struct DKPage;
struct DKTLStory;
struct VNKFlowRoom;

/// Where lines of the story belong that its pages say have moved.
void vnkFlowFindPlaces(DKTLStory& story);
/// Tells the pages what has moved on them. `homes`: the pages that the story's lines belong to.
void vnkFlowNoteMoved(const DKTLStory& story, const VNKFlowRoom& room, const std::vector<DKPage*>& homes);
