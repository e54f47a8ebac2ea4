// Whether the fonts of the document will do for a text: letters of a language, of the document itself or of another
// one. The window goes from problem to problem, gives fonts others, and writes the report as a web page.
#pragma once

#include "corvan2/doc/replace/fontreport.h"
#include "platform/command.h"
#include "platform/dialog.h"

class CMainFrame;

class FontReportDialog : public CDialog, public CCmdTarget {
 public:
  explicit FontReportDialog(CMainFrame& frame);

 protected:
  void OnOK() override { check(); }
  void OnCancel() override;

 private:
  struct Place {
    int page;
    Rect box;  ///< in page space
  };

  void OnOpen();
  void browse();
  bool getLetters(istr& letters);
  void check();
  bool examine(const istr& letters);
  void list();
  void nextProblem();
  bool findPlaces(const std::string& font);
  void apply();
  void save();
  void update();
  int row() const;
  void say(const QString& text);

  CMainFrame& frame_;
  VNKFontReport report_;
  int font_ = -1;  ///< whose places are shown
  std::vector<Place> places_;
  std::size_t place_ = 0;  ///< the next one
};
