// Place, size, scale, rotation and skew of the selected objects as numbers that can be changed.
#pragma once

#include "dkd/visual/dkvissummary.h"
#include "platform/dialog.h"
#include "platform/frame.h"

class CMainFrame;
class ObjectTool;

class TransformPane : public CDockablePane {
 public:
  TransformPane(CMainFrame& frame, ObjectTool& tool);
  /// Shows what is selected now.
  void Refresh();

 private:
  enum Way { Across, Upward };

  void build();
  Point reference() const;
  void moveTo(Way way, double place);
  void resize(Way way, double size);
  void rescale(Way way, double percent);
  void scale(Way way, double factor);
  void rotate(double degrees);
  void skew(double degrees);

  ObjectTool& tool_;
  CPropertyPage* form_ = nullptr;
  DKCommon<double> angle_, skew_, scale_[2];  ///< as shown
};
