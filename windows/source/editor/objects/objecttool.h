// The object tool selects objects of a page, moves, stretches and deletes them; the rotate tool turns them by their
// corners and slants them by their sides. A single line has grips at its ends instead. All texts of a text box are one
// object for the user: `selected` has each of them, and GetFrameOf gives the frame of their box.
#pragma once

#include <QElapsedTimer>
#include <QRectF>
#include <QTimer>
#include <functional>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "corvan2/flow/textboxes.h"
#include "dkd/visual/dkvissummary.h"
#include "global/quad.h"
#include "platform/command.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/viewswitches.h"
#include "sevo/view/viewtool.h"

class CMainFrame;
struct DKPage;
struct DKVisual;

class ObjectTool : public ViewTool, public CCmdTarget {
 public:
  explicit ObjectTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  /// What a picture is tagged with.
  QString GetTip(QPoint client) const override;
  void Paint(QPainter& painter, int page) override;
  void Leave() override;
  QRect GetSubject() const override;
  int GetKeptPage() const override { return page_; }
  CCmdTarget* GetCommands() override { return hasAbove() ? above_->GetCommands() : this; }
  const char* GetHint(int tool) const override;
  int GetPermission(int tool) const override;
  const char* GetContextMenu(int tool, QPoint client) override;
  const char* GetMenuOfSelected(int tool, QPoint middle) override {
    return hasAbove()          ? above_->GetMenuOfSelected(tool, middle)
           : selected_.empty() ? GetContextMenu(tool, middle)
                               : "object";
  }
  /// Another feature takes clicks for itself, and paints over the objects.
  std::function<bool(QPoint client)> takesClick;
  std::function<void(QPainter& painter, int page)> paintsMarks;

  /// A tool for what lies above the objects has the mouse and the keys first: what is seen is what is meant.
  void SetAbove(ViewTool* above) { above_ = above; }
  bool FillsFields() const override { return true; }
  bool ShowsClips() const override { return true; }
  bool KeepsSelection() const override { return true; }

  const std::vector<DKVisual*>& selected() const { return selected_; }
  /// The same, or none when the document may not be changed.
  const std::vector<DKVisual*>& GetChangeable() const;
  std::vector<DKVisual*> GetSelectedInOrder() const;  ///< the topmost one last
  /// Objects of the page that has the selection, or of another one.
  void SetSelected(std::vector<DKVisual*> objects, int page = -1);
  /// The page of the selected objects; nullptr when there are none.
  DKPage* page() const;
  /// How many objects the user sees selected, and the one that stands for all of the same text box.
  std::size_t GetCount() const;
  const DKVisual* GetWhole(const DKVisual* visual) const;
  /// Around an object, and around all selected ones, in points of the page as it is shown.
  QRectF GetBox(const DKVisual* visual) const;
  QRectF GetBounds() const;
  /// The same, but turned like the object, or like a single selected one.
  Quad GetFrameOf(const DKVisual* visual) const;
  Quad GetFrame() const;
  /// What the selected objects have in common, as the page is shown.
  const DKVisSummary& GetSummary() const;
  /// For the status bar: how large they are, or what is being done with them.
  QString GetStatus() const;

  /// Changes each selected object; one step for Undo, by this name, or one with the last edit for nullptr. Messages say
  /// why something cannot be; then it returns false.
  bool Edit(const char* name, const std::function<int(DKPage* page, DKVisual* visual)>& change);
  /// The same for a change of the page as a whole, with its `annots` or without.
  bool EditPage(int index, const char* name, const std::function<int(DKPage* page)>& change, bool annots = false);
  enum How { Transform = 0, KeepLines = 1, Copy = 2 };
  /// The same for movements, in points of the page as it is shown. Lines grow with their object, unless they are to
  /// keep their width. A copy is moved in place of the object, and selected, when that is wanted.
  void TransformEach(const char* name, const std::function<DKMatrix(const DKVisual* each)>& matrixFor,
                     int how = Transform);

  /// Some documents let no text be made larger or smaller.
  bool MayScale() const;
  bool HasText() const;  ///< among what is selected
  /// Takes the selected objects off their page. They stay selected when that is refused.
  void Remove(const char* name);

  /// Whether the last click was on an object, such as one of a selected group.
  bool IsClicked(const DKVisual* visual) const;
  /// The next frame that is drawn on the page with the selection is for somebody else, in page space. Escape ends that.
  std::function<void(const Rect& frame)> takesFrame;

  /// Selects the topmost object at a point of the window; with `add` it joins the others, or leaves them.
  void Select(QPoint client, bool add);
  /// Keys must not change what the user no longer sees.
  void ForgetUnseen();

 private:
  enum class Drag { None, Move, Handle, Mark, Guide };

  /// Where the selected objects are, in points of the page as it is shown, for as long as nothing changes.
  struct Places {
    std::pair<std::uint64_t, std::uint64_t> state;  ///< of the document
    QRectF bounds;
    std::vector<Quad> frames;            ///< one around all when they are very many
    std::vector<VNKTextBox> boxes = {};  ///< that are selected as a whole
    std::unordered_map<const DKVisual*, std::size_t> boxOf = {};
    std::optional<DKVisSummary> summary = {};
  };
  Places& places() const;
  void setPlaces(std::vector<VNKTextBox> boxes) const;
  const VNKTextBox* boxOf(const DKVisual* visual) const;
  /// The only thing selected is a text box.
  const VNKTextBox* singleBox() const;
  /// All that a click on this object takes.
  std::vector<DKVisual*> wholeOf(int page, DKVisual* hit) const;
  bool isSelected(const std::vector<DKVisual*>& objects) const;
  void clickBeneath();
  void resizeBox(const DKMatrix& drag);
  bool rotates() const;
  /// The object under a point of the window, and its page; nullptr when there is none.
  DKVisual* objectAt(QPoint client, int& page) const;
  CSevoSelectRect around() const;
  bool hasAbove() const { return selected_.empty() && above_ && above_->GetCommands(); }
  bool givesAbove(QMouseEvent& event);
  bool isOverSelected(QPoint client) const;
  DKMatrix dragMatrix(QPoint client) const;
  void paintMoving(QPainter& painter, const DKMatrix& drag) const;
  void nudge(double x, double y);
  void selectAgain(const struct DocSelection& selection);
  void selectOnPage(int index, const std::function<bool(const DKVisual* each)>& wanted);
  void takeMarked(bool add);
  void press(QMouseEvent& event);
  void release(QMouseEvent& event);
  bool hasMoved() const;
  void click(Qt::KeyboardModifiers keys);
  void endDrag(Qt::KeyboardModifiers keys);
  void moveLineEnd(const DKMatrix& drag);
  void moveSelected(const char* name, const DKMatrix& by, int how);
  void hover();
  void endHover();

  void OnDelete();
  void OnSelectAll();
  void OnSelectNone();
  void OnUpdateSelected(CCmdUI& ui);
  void OnUpdateTool(CCmdUI& ui);

  CMainFrame& frame_;
  ViewTool* above_ = nullptr;
  int page_ = -1;
  std::vector<DKVisual*> selected_;
  mutable std::optional<Places> places_;
  Drag drag_ = Drag::None;
  CSevoSelectRect dragged_;  ///< as it lay when the drag began
  CSevoSelectRect::Grip grip_;
  bool twice_ = false;      ///< the second of two quick presses
  bool toldParas_ = false;  ///< the status bar says that the text box has several paragraphs
  bool selects_ = false;    ///< the press has changed what is selected, and the click is done with it
  ViewSwitches::Guide guide_;
  QPoint pressed_;  ///< in the document, which may scroll meanwhile
  QPoint now_;
  QElapsedTimer nudged_;                                 ///< since the last step of an arrow key
  std::pair<std::uint64_t, std::uint64_t> nudgedState_;  ///< the document and its changes then
  QTimer hoverTimer_;
  int hoverPage_ = -1;
  Quad hoverFrame_;  ///< of the object that a click would select, in points of the page as it is shown
};

/// Whether an object is a line, which may have arrow heads.
bool IsLine(DKVisual* visual);
