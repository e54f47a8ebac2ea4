// Articles: a headline with the columns below it, who wrote it, what was pulled out of it, and its pictures.
#pragma once

struct VNKPage;

struct VNKStoryLimits {
  double confidence = 0;  ///< percent of the page that have found their article: its words, or the captioned pictures
  double breakOutLines = 6, breakOutWords = 20;  ///< of a text that was pulled out, at most
  double headlineWords = 30;                     ///< at most
};

/// Fills VNKPage::stories, and says which blocks are headlines, bylines and the like. The blocks are known already;
/// `size` is that of most text. Returns 0, or an error code when less of the page than wanted have found their article.
int vnkPageFindStories(VNKPage& page, double size, const VNKStoryLimits& limits = {});
