// The tools for links and for areas that are marked for exports.
//
// The link tool has the links and areas of a page, the others have areas only. An area can hold for several pages: it
// is seen, and taken hold of, on each of them. A new link is asked for in a dialog that stays open beside the work.
#pragma once

#include <memory>

#include "corvan2/page/basics/annots.h"
#include "sevo/view/boxtool.h"

class CLinkDialog;
class CMainFrame;

class LinkTool : public BoxTool {
 public:
  enum Tool { Table = 3, Area, Image, Link };
  explicit LinkTool(CMainFrame& frame);
  ~LinkTool() override;

  const char* GetHint(int tool) const override;
  const char* GetContextMenu(int tool, QPoint client) override;
  QRect GetSubject() const override;

 protected:
  std::vector<DKDict*> getBoxes(int page) const override;
  void add(int page, const Rect& rect) override;
  void remove() override;
  void showProperties() override;
  void open() override;
  const char* moveName() const override;
  int firstPage() const override;
  void paintBox(QPainter& painter, int page, const DKDict* box) override;

 private:
  /// What a dialog is about: a new rectangle, or something that lies on a page already.
  struct Subject {
    int page = -1;
    Rect rect = {};
    DKDict* annot = nullptr;
    int place = -1;  ///< among the annotations, while the document is loaded again
  };

  const std::vector<VNKAnnot>& areas() const;
  void ask(const VNKAnnotSetup& setup, const Subject& subject);
  bool take(const VNKAnnotSetup& setup);
  void keepSubject(bool going);
  bool create(int page, const Rect& rect, const VNKAnnotSetup& setup);
  void editAttributes();
  bool isExported() const;
  void OnExport();
  void OnUpdateExport(CCmdUI& ui);
  void setSubject(const Subject& subject);

  CMainFrame& frame_;
  QObject connections_;  ///< to the document
  std::unique_ptr<CLinkDialog> dialog_;
  Subject subject_;
  int asked_ = Link;  ///< the tool that its dialog was opened with
};
