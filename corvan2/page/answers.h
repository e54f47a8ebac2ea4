// What somebody has written on lines of underscores: it lies over the text that asks for it, and is none of that.
#pragma once

#include <vector>

struct VNKLine;
struct VNKPage;

class VNKAnswers {
 public:
  /// The page has its lines.
  explicit VNKAnswers(const VNKPage& page);
  bool Has(const VNKLine& line) const;

 private:
  std::vector<const VNKLine*> asking_;  ///< lines with underscores
};
