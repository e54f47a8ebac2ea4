// The pane "Differences": the pages that have changed, and below them each change with some words around it.
#pragma once

#include <functional>

#include "corvan2/doc/compare/vnkcompare.h"
#include "platform/frame.h"

class QTreeWidget;
class QTreeWidgetItem;

class CDifferenceView : public CDockablePane {
 public:
  /// Goes to a difference, or to a part of it (else -1); without one to a page of the open document.
  using Show = std::function<void(int difference, int part, int page)>;
  CDifferenceView(QWidget* parent, Show show);

  /// Lists what has changed since the other document, whose file has this name. What is selected stays so.
  void Fill(const VNKComparison& comparison, DKDoc* other, DKDoc* open, const QString& otherName);
  void Clear();
  /// Until the list is made anew its places may be wrong.
  void SetOutdated(bool on);
  /// Another document is shown, with which the open one is compared as soon as somebody looks here. `Clear` ends it.
  void Offer() { offered_ = true; }
  bool HasContent() const override { return filled_ || offered_; }

 private:
  void addRow(QTreeWidgetItem* parent, const VNKDifference& row, int index, int number);

  Show show_;
  QTreeWidget* list_;
  DKDoc *other_ = nullptr, *open_ = nullptr;  ///< while the list is filled
  QString otherName_;
  bool filled_ = false, filling_ = false, offered_ = false;
};
