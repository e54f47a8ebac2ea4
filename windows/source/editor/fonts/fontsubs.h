// Which font stands in for which: the table that the document remembers, and the questions about fonts that lack
// letters of a text which is about to come.
#pragma once

#include <vector>

#include "dkd/font/dkfontaudit.h"
#include "dkd/font/dkreplacedict.h"
#include "platform/dialog.h"

class CMainFrame;

class CFontSubs : public CDialog {
 public:
  explicit CFontSubs(CMainFrame& frame);

 protected:
  void OnOK() override;

 private:
  void list();
  void select();
  void add();
  void remove();
  void load();
  void save();
  void update();
  int row() const;  ///< -1 when none is selected

  CMainFrame& frame_;
  std::vector<DKFontReplacement> pairs_;
};

/// One font after the other: it gets a substitute, or its missing letters are left alone.
class FontReplaceDlg : public CDialog {
 public:
  FontReplaceDlg(CMainFrame& frame, QWidget* parent, std::vector<DKFontNeed>& needs);
  const std::vector<DKFontReplacement>& GetChoices() const { return choices_; }

 protected:
  void OnInitDialog() override { showNext(); }
  void OnOK() override { change(); }

 private:
  void showNext();
  void change();
  void resolve(std::string_view by);

  CMainFrame& frame_;
  std::vector<DKFontNeed>& needs_;
  std::size_t current_ = 0;
  std::vector<DKFontReplacement> choices_;
};

/// Asks about all needs with missing letters. False when people would rather stop.
bool AskForFonts(CMainFrame& frame, QWidget* parent, std::vector<DKFontNeed>& needs,
                 std::vector<DKFontReplacement>& chosen);
