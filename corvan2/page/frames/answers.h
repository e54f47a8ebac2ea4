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
  /// Where the underscores end on which it was written; HUGE_VAL for a line that is no answer.
  double FindEnd(const VNKLine& line) const;

 private:
  const VNKLine* findAsking(const VNKLine& line) const;

  const VNKPage& page_;
  std::vector<const VNKLine*> asking_;  ///< lines with underscores
};
