// Asks as what, and how finely, pages are exported.
#pragma once

#include <vector>

#include "editor/export/pageexport.h"
#include "talvek3/writers/exportkinds.h"
#include "talvek3/writers/exportpicture.h"
#include "utils/pagecontrols.h"

/// Those that this edition of the program offers, in the order of lists.
std::vector<const ExportKind*> GetExportKinds();

class ExportDialog : public PageRangeDialog {
 public:
  ExportDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  /// The document that pages become; nullptr for pictures of them.
  const ExportKind* GetKind() const;
  PageFileSettings GetSettings() const;  ///< of those
  bool filePerPage() const;

 protected:
  void OnInitDialog() override { allowWhatFits(); }
  void OnOK() override;

 private:
  void allowWhatFits();

  ExportFormat pageFormat() const;

  const std::vector<const ExportKind*> kinds_ = GetExportKinds();
  int format_, resolution_, depth_;
  bool filePerPage_;
};

/// Asks which articles are exported, and as what.
class CExportArticlesDialog : public CDialog {
 public:
  /// `onPage`: whether some begin on the page that is shown.
  CExportArticlesDialog(bool onPage, QWidget* parent);
  const ExportKind& GetKind() const;
  bool all() const { return choice_ == 0; }
  bool filePerArticle() const { return filePerArticle_ && GetKind().inPieces; }

 protected:
  void OnInitDialog() override { allowWhatFits(); }
  void OnOK() override;

 private:
  void allowWhatFits();

  int choice_ = 0, format_;
  bool filePerArticle_;
};
