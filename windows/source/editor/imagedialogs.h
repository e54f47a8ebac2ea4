// Dialogs about one image.
#pragma once

#include "dkd/content/dkimageinfo.h"
#include "platform/dialog.h"

/// Lists what is known about an image.
class SevoPicProps : public CDialog {
 public:
  SevoPicProps(DKDoc* doc, const DKImage* image, QWidget* parent);
};

/// The name by which another image can take the place of this one later, and how it will fill that place.
class ImageAttributesDialog : public CDialog {
 public:
  ImageAttributesDialog(DKPage* page, const DKImage* image, QWidget* parent);
  QString name;  ///< empty: the image has none any more
  DKImageFit GetFit() const;

 private:
  int scale_, vertical_, horizontal_;
};
