// The article tool: each rectangle that is drawn adds a part to the article, until the user clicks beside it. The "+"
// of a part that is selected goes on with its article behind it.
#pragma once

#include "dkd/form/dkthread.h"
#include "sevo/view/boxtool.h"

class CMainFrame;

class ArticleTool : public BoxTool {
 public:
  static constexpr int Number = 2;
  explicit ArticleTool(CMainFrame& frame);

  const char* GetHint(int tool) const override;
  const char* GetContextMenu(int tool, QPoint client) override;

 protected:
  std::vector<DKDict*> getBoxes(int page) const override;
  void add(int page, const Rect& rect) override;
  void remove() override;
  void showProperties() override;
  const char* moveName() const override { return "Move Article Part"; }
  void paintBox(QPainter& painter, int page, const DKDict* box) override;
  bool pressed(QPoint client) override;

 private:
  const std::vector<DKBeadPlace>& beads() const;
  /// nullptr when it is none.
  const DKBeadPlace* find(const DKDict* bead) const;
  QRect plusOf(const QRect& place) const;

  void OnDeleteParts();
  void OnUpdateArticle(CCmdUI& ui);

  CMainFrame& frame_;
  bool goesOn_ = false;  ///< the next rectangle belongs to the article of the selected part
};
