// Asks for a page of a file that is to stand behind or before other pages, and for those pages.
#pragma once

#include <functional>
#include <memory>

#include "utils/pagecontrols.h"

struct DKDoc;
struct DKWatermark;

class WatermarkDialog : public PageRangeDialog {
 public:
  /// Puts a watermark on pages. After false, when it was stopped or failed, the dialog stays open.
  using Place = std::function<bool(const DKWatermark& watermark, const std::vector<int>& pages)>;

  WatermarkDialog(DKDoc* doc, const PageSelection& selection, Place place, QWidget* parent);

 protected:
  void OnInitDialog() override { showPageCount(); }
  void OnOK() override;

 private:
  void browse();
  void browseBuiltIn();
  void chooseFile(const QString& path);
  void showPageCount();
  std::unique_ptr<DKDoc> openFile();
  std::unique_ptr<DKDoc> writeWords();

  DKDoc* doc_;
  Place place_;
  QString file_, words_;  ///< the second counts where both are given
  int page_ = 1, location_ = 0, opacity_ = 0;
  bool fit_ = false;
};
