// Articles: a headline with the columns below it, who wrote it, what was pulled out of it, and its pictures.
#pragma once

struct VNKPage;

/// Fills VNKPage::stories, and says which blocks are headlines, bylines and the like. The blocks are known already;
/// `size` is that of most text. Returns 0, or an error code when less than `least` percent of the page have found their
/// article: its words, or the pictures with captions.
int vnkPageFindStories(VNKPage& page, double size, double least = 0);
