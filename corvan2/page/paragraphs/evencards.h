// Cards beside each other are as wide as each other, and so is the room of their texts, which short ones don't show.
#pragma once

struct VNKPage;

/// Gives centred texts that begin at one height the width at which the author's lines were broken in any of them, and
/// no less than most of them have. Their paragraphs are known.
void vnkPageEvenCards(VNKPage& page);
