// Link Properties: where a link leads, or what a marked area is for.
//
// The dialog stays open while people turn pages and zoom, since that is how they show where a link leads: what the
// window shows on OK is the target.
#pragma once

#include <functional>

#include "editor/links/areapages.h"

class CTalvekSevoView;

class CLinkDialog : public CDialog {
 public:
  CLinkDialog(const CTalvekSevoView& view, QWidget* parent);

  /// Takes what the user has set up; false when that could not be done, and the dialog stays open.
  using Take = std::function<bool(const VNKAnnotSetup& setup)>;
  /// Begins with a setup, that of a link or area on a page.
  void Open(const VNKAnnotSetup& setup, bool isNew, int page, Take take);

 protected:
  void OnOK() override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  enum Type { GoToView, CropBox, ImageBox, TableBox, OpenFile, WebLink };

  void showType();
  void showZoom();
  void changeType();
  void browse();
  bool hasMoved() const;
  DKDest target() const;
  QString& text(int type) { return type == OpenFile ? file_ : type == WebLink ? address_ : label_; }

  const CTalvekSevoView& view_;
  AreaPagesControls pages_;
  VNKAnnotSetup setup_;
  Take take_;
  DKDest shown_;  ///< by the window when the dialog was opened
  int type_ = 0, shownType_ = 0, zoom_ = 0, zoomBefore_ = 0, openIn_ = 0;
  bool visible_ = false, ignoresBorders_ = false, keepsTarget_ = false;
  bool byArrow_ = false;                     ///< the type is being changed so
  QString target_, file_, address_, label_;  ///< the text field, and what it held for each type
};
