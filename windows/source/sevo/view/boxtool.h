// A tool for rectangles that pages have besides their objects: fields, links, marked areas, parts of articles.
//
// Dragging beside them draws a new one. A click selects one, to be moved, resized or deleted; a double click or Return
// shows its properties. What the rectangles are, and what becomes of them, is up to the tools that derive from this
// one.
#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPoint>
#include <functional>
#include <optional>
#include <vector>

#include "commandnames.h"
#include "dkd/document/dkdoc.h"
#include "platform/command.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/trackers.h"
#include "sevo/view/viewtool.h"

class CTalvekSevoDoc;

class BoxTool : public ViewTool, public CCmdTarget {
 public:
  BoxTool(CTalvekSevoView& view, CTalvekSevoDoc& document);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  CCmdTarget* GetCommands() override { return this; }
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  int GetPermission(int tool) const override;
  void Paint(QPainter& painter, int page) override;
  QRect GetSubject() const override;
  void Leave() override;

 protected:
  static constexpr int kDelete = Cmd::DeleteSelection, kProperties = Cmd::Properties;  // commands

  /// Those that can be selected on a page, from the bottom to the top.
  virtual std::vector<DKDict*> getBoxes(int page) const = 0;
  /// A new one was drawn, in the page's own space.
  virtual void add(int page, const Rect& rect) = 0;
  /// These are about the selected one, and only called when the document may be changed.
  virtual void remove() = 0;
  virtual void showProperties() = 0;
  /// It is double-clicked.
  virtual void open() { CommandRouter::get().Run(kProperties); }
  /// The selected one moves, or gets another size. Returns 0 or an error code.
  virtual int place(const Rect& rect);
  /// How Undo calls that.
  virtual const char* moveName() const = 0;
  /// Where the selected one begins: it can hold for several pages.
  virtual int firstPage() const { return page_; }
  virtual void paintBox(QPainter& painter, int page, const DKDict* box);
  /// The mouse went down at a point of the window: true when that means something else than selecting or drawing.
  virtual bool pressed(QPoint) { return false; }

  /// What a document has of a kind on all its pages, looked for once after each change.
  template <class T>
  static const std::vector<T>& listOnce(DKDoc* doc, std::vector<T> (*read)(DKDoc*)) {
    struct Known {
      std::optional<std::uint64_t> changes;
      std::vector<T> list;
    };
    Known& known = dkDocCache<Known>(doc);
    if (known.changes != doc->changes) known = {doc->changes, read(doc)};
    return known.list;
  }

  void select(int page, DKDict* box);
  /// The one at a point of the window, or none. Returns it.
  DKDict* selectAt(QPoint client);
  DKDict* selected() const { return selected_; }
  int page() const { return page_; }
  DKDict* boxAt(QPoint client, int& page) const;
  /// A step for Undo, about a part of a page.
  bool edit(const char* name, int page, const Rect& part, const std::function<int()>& change);
  /// The same for the selected one, which may lie elsewhere afterwards.
  bool editSelected(const char* name, const std::function<int()>& change, const Rect& after = {});
  /// The place of a box in the window.
  QRect placeOf(int page, const DKDict* box) const;
  bool isChosen() const;
  /// For what changes the selected one.
  bool canChange() const;

  CTalvekSevoView& view_;
  CTalvekSevoDoc& document_;
  bool square_ = false;       ///< what is drawn
  DKDict* before_ = nullptr;  ///< was selected before a new one is drawn

 private:
  void OnDelete() { remove(); }
  void OnProperties();
  void OnUpdateSelected(CCmdUI& ui);

  CSevoSelectRect around() const;
  CSevoSelectRect::Grip gripAt(QPoint client) const;
  bool takeHold();
  void putDown();
  void draw();
  void move(const DKMatrix& drag, const char* name);
  void nudge(double x, double y);

  QObject connections_;  ///< to the document
  RectTracker tracker_;
  int page_ = -1;
  DKDict* selected_ = nullptr;
  CSevoSelectRect dragged_;
  bool dragging_ = false;
  QPoint pressed_, now_;  ///< in the document, and in the window
  Qt::KeyboardModifiers keys_;
  QElapsedTimer nudged_;
  std::pair<std::uint64_t, std::uint64_t> nudgedState_;  ///< of the document, after that
};
