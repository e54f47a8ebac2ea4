// Two versions of a document side by side: the commands, and what belongs to the comparison that is open.
//
// The other document is never the active one, and never changed. What both say is kept, so that after an edit only its
// page is read again and the list follows.
#pragma once

#include <QObject>
#include <memory>

#include "corvan2/doc/compare/comparedpages.h"
#include "corvan2/doc/compare/vnkcomparelooks.h"
#include "editor/compare/comparedlg.h"
#include "editor/compare/differencemarks.h"
#include "platform/command.h"

class CComparisonView;
class CDifferenceView;
class CFileNameWindow;
class CMainFrame;
class QTimer;
struct DocChange;

class CompareCommands : public QObject, public CCmdTarget {
 public:
  explicit CompareCommands(CMainFrame& frame);
  ~CompareCommands() override;

 private:
  void OnCompare();
  void OnRefresh();
  void OnMarks();
  void OnAnotherFile();
  void OnArrangement(int id);
  void OnUpdateRefresh(CCmdUI& ui);
  void OnUpdateMarks(CCmdUI& ui);
  void OnUpdateArrangement(CCmdUI& ui);

  bool openBeside(const QString& path, Qt::Orientation direction);
  void showBeside(std::shared_ptr<DKDoc> other, const QString& path);
  void end();
  bool compare(const QString& path, const CompareOptions& options, std::shared_ptr<DKDoc> other = nullptr);
  bool offerAppearance(const VNKComparedPages (&pages)[2], DKDoc* other, bool same);
  void showResult();
  void showDifference(int difference, int part, int page);

  void afterReload();  ///< of the same document
  void showNames();
  void noteEdit(const DocChange& what);
  void readNext();  ///< of what isn't known, while nothing else happens

  CMainFrame& frame_;
  CDifferenceView* pane_;
  std::unique_ptr<QTimer> reading_;

  QString path_;  ///< of the other document
  std::shared_ptr<DKDoc> other_;
  std::unique_ptr<CComparisonView> view_;
  std::unique_ptr<CFileNameWindow> names_[2];
  Qt::Orientation direction_ = Qt::Horizontal;
  VNKComparedPages pages_[2];
  VNKDocLooks looks_;
  VNKComparison result_;
  CompareOptions options_;
  DifferenceMarks marks_;
  bool compared_ = false;  ///< else both documents are only shown
  bool marked_ = true;
};
