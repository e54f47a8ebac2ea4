/*
 * Shows the layers of the active document as a tree of boxes, and carries out ticks, new names and
 * selection. Loading or closing a document makes refresh build the tree anew, each row keeping a
 * pointer to its layer and the name last accepted. Edits by the user arrive in itemChanged, which
 * compares a row with that name and with the document to find out what was changed. While the pane
 * writes to rows itself, filling_ must be set, or those writes would be taken for edits. Before
 * content is loaded again the ticks are remembered, and refresh puts them back.
 */
#include "editor/objects/layerspane.h"

#include <QMenu>
#include <QTextDocument>
#include <QTreeWidget>
#include <QTreeWidgetItemIterator>

#include "commandnames.h"
#include "dkd/form/dklayer.h"
#include "dkd/security/dksecurity.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

constexpr int kLayer = Qt::UserRole;
// The name as the document has it. The text of a row can differ from it only after the user has
// edited the row.
constexpr int kName = Qt::UserRole + 1;

// nullptr for a heading.
DKDict* layerOf(const QTreeWidgetItem* row) {
  return static_cast<DKDict*>(row->data(0, kLayer).value<void*>());
}

// In the order of display, each row before those below it. Remembering states and showing them
// both build on this order.
std::vector<QTreeWidgetItem*> rowsOf(QTreeWidget* tree) {
  std::vector<QTreeWidgetItem*> rows;
  for (QTreeWidgetItemIterator each(tree); *each; ++each) rows.push_back(*each);
  return rows;
}

// A layer goes with those below it.
void switchAll(QTreeWidgetItem* row, bool on) {
  // Only groups have a state to set. Other rows are passed over, but the walk still goes on to
  // their children.
  if (const DKDict* layer = layerOf(row); layer && dkLayerIsGroup(layer)) dkLayerSetState(GetActiveDKDoc(), layer, on);
  for (int i = 0; i < row->childCount(); ++i) switchAll(row->child(i), on);
}

// Whether any layer at or below a row is seen, and any hidden.
struct Seen {
  bool on = false, off = false;
};
// Asks the document, not the boxes. The condition picks which of the two flags is set, and a
// heading adds nothing but what its children add.
void look(const QTreeWidgetItem* row, Seen& seen) {
  if (const DKDict* layer = layerOf(row)) (dkLayerIsVisible(GetActiveDKDoc(), layer) ? seen.on : seen.off) = true;
  for (int i = 0; i < row->childCount(); ++i) look(row->child(i), seen);
}

// A heading shows what is below it, everything else its own state.
Qt::CheckState stateOf(const QTreeWidgetItem* row) {
  if (const DKDict* layer = layerOf(row))
    return dkLayerIsVisible(GetActiveDKDoc(), layer) ? Qt::Checked : Qt::Unchecked;
  // With two layers shown and one hidden, both flags are set and the heading is partly ticked. A
  // heading with no layers below sets neither and counts as ticked.
  Seen seen;
  look(row, seen);
  return seen.on && seen.off ? Qt::PartiallyChecked : seen.off ? Qt::Unchecked : Qt::Checked;
}

}  // namespace

LayersPane::LayersPane(CMainFrame& frame)
    : CDockablePane("Layers", translated("Layers"), &frame), frame_(frame), tree_(new QTreeWidget) {
  tree_->setHeaderHidden(true);
  tree_->setUniformRowHeights(true);
  tree_->setFrameShape(QFrame::NoFrame);
  tree_->setEditTriggers(QAbstractItemView::DoubleClicked | QAbstractItemView::EditKeyPressed);
  tree_->setMinimumWidth(200);
  tree_->setContextMenuPolicy(Qt::CustomContextMenu);
  setWidget(tree_);
  SayWhenEmpty(translated("No layers in this document."));
  Command(Cmd::Rename, &LayersPane::OnRename, &LayersPane::OnUpdateRename);
  connect(tree_, &QWidget::customContextMenuRequested, this, [this](QPoint place) {
    if (const QTreeWidgetItem* row = tree_->itemAt(place); row && layerOf(row))
      frame_.PopupMenu("layers")->popup(tree_->viewport()->mapToGlobal(place));
  });
  connect(tree_, &QTreeWidget::itemChanged, this, &LayersPane::itemChanged);
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  // The ticks have to be read while the old rows still stand. They are put back only when the same
  // document is loaded again, not for another one or after closing.
  connect(&document, &CTalvekSevoDoc::ContentGoing, this, &LayersPane::rememberStates);
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this,
          [this](CTalvekSevoDoc::Load how) { refresh(how == CTalvekSevoDoc::Load::Again); });
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, [this] { refresh(false); });
}

bool LayersPane::HasContent() const {
  return tree_->topLevelItemCount() > 0;
}

// One entry for each row, headings included, so that positions match the list of layers in
// refresh. A partly ticked heading is stored as false, which does no harm as headings are skipped
// there.
void LayersPane::rememberStates() {
  states_.clear();
  for (const QTreeWidgetItem* row : rowsOf(tree_)) states_.push_back(row->checkState(0) == Qt::Checked);
}

void LayersPane::refresh(bool again) {
  // Filling in texts, data and ticks sends itemChanged for the rows.
  filling_ = true;
  // The link belongs to the content from before. Forgetting it lets SelectLayer search the new
  // rows.
  selected_ = nullptr;
  tree_->clear();
  DKDoc* doc = GetActiveDKDoc();
  const std::vector<DKLayer> layers = doc ? dkDocGetLayers(doc) : std::vector<DKLayer>();
  QVector<QTreeWidgetItem*> above;  // the last row of each level
  for (const DKLayer& each : layers) {
    // Cuts the chain back to the rows above this one. For levels 0, 1, 1, 2 the third row drops
    // the second and hangs below the first, and the fourth hangs below the third. A level may be
    // only one deeper than the row before, or the chain would be padded with null parents.
    above.resize(each.level);
    auto* row = above.isEmpty() ? new QTreeWidgetItem(tree_) : new QTreeWidgetItem(above.last());
    const QString name = QString::fromStdU16String(each.name).simplified();
    row->setText(0, name);
    row->setToolTip(0, Qt::convertFromPlainText(name));
    row->setData(0, kName, name);
    row->setData(0, kLayer, QVariant::fromValue(static_cast<void*>(each.group)));
    // Headings can be ticked but not renamed, groups can be both, and other layers can be renamed
    // but not ticked.
    Qt::ItemFlags flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable;
    if (each.group) flags |= Qt::ItemIsEditable;
    if (!each.group || dkLayerIsGroup(each.group)) flags |= Qt::ItemIsUserCheckable;
    row->setFlags(flags);
    if (!each.group) {
      QFont font = tree_->font();
      font.setBold(true);
      font.setItalic(true);
      row->setFont(0, font);
    }
    above << row;
  }
  // States are matched by position alone, so they are dropped if the number of rows has changed.
  // This comes before showStates, which then reads the restored states from the document.
  for (std::size_t i = 0; again && states_.size() == layers.size() && i < layers.size(); ++i) {
    if (layers[i].group && dkLayerIsGroup(layers[i].group)) dkLayerSetState(doc, layers[i].group, states_[i]);
  }
  tree_->expandAll();
  showStates();
  filling_ = false;
}

// From the bottom to the top: headings depend on what is below them.
void LayersPane::showStates() {
  const std::vector<QTreeWidgetItem*> rows = rowsOf(tree_);
  // Setting a tick sends itemChanged, so callers set filling_ first.
  for (std::size_t i = rows.size(); i-- > 0;) rows[i]->setCheckState(0, stateOf(rows[i]));
}

// One signal serves for texts, ticks and all other data of a row. The name is compared first. For
// a tick, the document still has the old state here, so a difference from stateOf means that the
// user clicked.
void LayersPane::itemChanged(QTreeWidgetItem* row) {
  if (filling_) return;
  filling_ = true;
  if (row->text(0) != row->data(0, kName).toString()) {
    rename(row);
  } else if (row->checkState(0) != stateOf(row)) {
    switchAll(row, row->checkState(0) == Qt::Checked);
    // Every row is renewed, since one switch can alter the headings above it as well as the rows
    // below.
    showStates();
    frame_.GetSevoView().Redraw();
    Q_EMIT frame_.GetActiveDocument().Edited({DocChange::Layers});
  }
  filling_ = false;
}

void LayersPane::OnUpdateRename(CCmdUI& ui) {
  const QTreeWidgetItem* row = tree_->currentItem();
  ui.Enable(row && layerOf(row) && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

// Only opens the editor in the row. The new text comes back through itemChanged, as it does after
// a double click.
void LayersPane::OnRename() {
  tree_->editItem(tree_->currentItem());
}

// Called with filling_ set, as it writes to the row. Runs of spaces are reduced first, so "Plan
// A" is stored as "Plan A".
void LayersPane::rename(QTreeWidgetItem* row) {
  const QString name = row->text(0).simplified();
  const bool allowed = frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY);
  const auto change = [&] {
    dkLayerSetName(GetActiveDKDoc(), layerOf(row), name.toStdU16String());
    return 0;
  };
  if (allowed && !name.isEmpty() &&
      frame_.GetActiveDocument().Edit("Rename Layer", DK_PERM_MODIFY, {DocChange::Layers}, change)) {
    row->setData(0, kName, name);
    row->setToolTip(0, Qt::convertFromPlainText(name));
  }
  // Done in every case: after a success this shows the cleaned name, and after an empty name, a
  // refusal or a failed edit it brings the old one back.
  row->setText(0, row->data(0, kName).toString());
  if (!allowed) showMessage(translated("The layers of this document cannot be renamed."));
}

// Null if no row is current, or if it is a heading or a layer that is not a group.
DKDict* LayersPane::GetSelectedLayer() const {
  const QTreeWidgetItem* row = tree_->currentItem();
  DKDict* layer = row ? layerOf(row) : nullptr;
  return layer && dkLayerIsGroup(layer) ? layer : nullptr;
}

void LayersPane::SelectLayer(const DKLayerLink* layer) {
  // Saves the walk through the tree when the same link comes again.
  if (layer == selected_) return;
  selected_ = layer;
  QTreeWidgetItem* found = nullptr;
  for (QTreeWidgetItem* row : rowsOf(tree_)) {
    // The search goes on after a match, so the last matching row in the tree wins. Without one, no
    // row stays current.
    if (layerOf(row) && dkLayerIsMember(layerOf(row), layer)) found = row;
  }
  tree_->setCurrentItem(found);
}
