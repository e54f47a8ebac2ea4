// Dialogs about images, and about pages that are placed like one.
#pragma once

#include "dkd/content/dkimageinfo.h"
#include "dkd/visual/dkresample.h"
#include "utils/pagecontrols.h"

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

/// The name that images get with a number behind it, and how others will fill their places.
class NameImagesDlg : public CDialog {
 public:
  explicit NameImagesDlg(QWidget* parent);
  QString name;
  int scale = 0;
};

/// How much coarser images become, on which pages.
class DownsampleImgDlg : public PageRangeDialog {
 public:
  /// `selected`: only the images that are selected, so that no pages are asked for.
  DownsampleImgDlg(int pageCount, const PageSelection& selection, bool selected, QWidget* parent);
  DKResampleSettings GetSettings() const;

 protected:
  void OnInitDialog() override { enableWhatCounts(); }

 private:
  struct Class {
    bool wanted = true, limited = true;
    int limit = 150, format = 0, quality = 75;  // small print of scans can still be read then
    DKResampleClass Get() const;
  };
  void enableWhatCounts();

  Class colour_, grey_, mono_;
  bool toGrey_ = false, cut_ = false;
};

/// Which page of another file is placed on this one.
class PlacePageDialog : public CDialog {
 public:
  PlacePageDialog(const QString& file, DKDoc* source, QWidget* parent);
  int GetPage() const { return page_ - 1; }

 private:
  int page_ = 1;
};
