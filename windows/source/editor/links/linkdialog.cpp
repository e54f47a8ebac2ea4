/*
 * Edits a link or marked area while the window remains usable, so that turning pages and zooming
 * chooses the target. Open loads a setup into members and shows the dialog without waiting; the
 * result comes later through the callback take_, which OnOK calls with a changed copy. Changing
 * the type swaps the text of the single input field and shows other controls. Read must bring the
 * controls into the members before these are used in between, and Show takes them back.
 */
#include "editor/links/linkdialog.h"

#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QPushButton>

#include "editor/links/markpainting.h"
#include "platform/resource.h"
#include "sevo/view/view.h"
#include "sevo/view/viewdest.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/pagenumber.h"

namespace {

// Indexed by the chosen type, so the order must match the enum Type and the entries of the "type"
// list. An empty label means that the type has no text field.
constexpr struct {
  VNKAnnotKind kind;
  DKLink::Kind link;
  const char *hint, *label;
} kTypes[] = {
    {VNKAnnotKind::Link, DKLink::Place,
     "Use the navigation buttons whilst this dialogue box is open to goto the destination page for this link.", ""},
    {VNKAnnotKind::Crop, DKLink::None, "Text and images outside of the crop box will not be exported.", ""},
    {VNKAnnotKind::Image, DKLink::None, "Use an image box to render a portion of the page", "&Label:"},
    {VNKAnnotKind::Table, DKLink::None, "Use table boxes to help preserve tabular layout during export", "&Label:"},
    {VNKAnnotKind::Link, DKLink::File,
     "Click the Select File button to choose any file to open, including other applications.", "&File:"},
    {VNKAnnotKind::Link, DKLink::URI, "Link to a document on the World Wide Web.", "&URL:"}};

// Indexed by zoom_; zoomOf has to return the same positions.
constexpr struct {
  DKDest::Fit fit;
  const char* hint;
} kZooms[] = {{DKDest::Page, "Fit the current page in the destination window."},
              {DKDest::Position, "Use the current page's zoom and position in the destination window."},
              {DKDest::Rectangle, "Fit the visible portion of the current page in the destination window."}};

// The annotation kind decides for areas, but four... links also need the same link kind: a File
// link gives 4, a URI link 5. What has no row, such as a link of kind None, falls back to 0.
int typeOf(const VNKAnnotSetup& setup) {
  for (int i = 0; i < static_cast<int>(std::size(kTypes)); ++i) {
    if (kTypes[i].kind == setup.kind && (setup.kind != VNKAnnotKind::Link || kTypes[i].link == setup.link.kind))
      return i;
  }
  return 0;
}

int zoomOf(const DKDest& dest) {
  return dest.fit == DKDest::Position ? 1 : dest.fit == DKDest::Rectangle ? 2 : 0;
}

}  // namespace

CLinkDialog::CLinkDialog(const CTalvekSevoView& view, QWidget* parent)
    : CDialog("LinkProperties", parent), view_(view), pages_(*this) {
  auto* types = Item<QComboBox>("type");
  for (int i = 0; i < types->count(); ++i) types->setItemText(i, ShowAreaName(types->itemText(i)));
  Bind("type", type_);
  Bind("visible", visible_);
  Bind("zoom", zoom_);
  Bind("target", target_);
  Bind("ignoreBorders", ignoresBorders_);
  Bind("openIn", openIn_);
  types->installEventFilter(this);
  OnUser("type", [this] { changeType(); });
  OnUser("zoom", [this] {
    // zoom_ still has the old choice until the controls are read, and showZoom depends on it.
    Read();
    showZoom();
  });
  connect(Item<QPushButton>("browse"), &QPushButton::clicked, this, [this] { browse(); });
  // The text of a link to a place says which one, as long as the window doesn't show another.
  connect(&view, &CTalvekSevoView::PositionChanged, this, [this] {
    if (isVisible()) showZoom();
  });
}

void CLinkDialog::Open(const VNKAnnotSetup& setup, bool isNew, int page, Take take) {
  setup_ = setup;
  take_ = std::move(take);
  // Remembers the view at this moment, so that hasMoved can tell later whether people went
  // somewhere else.
  shown_ = GetDestOfView(view_, DKDest::Position);
  keepsTarget_ = !isNew && setup.kind == VNKAnnotKind::Link && setup.link.kind == DKLink::Place;
  // For a new link type_, zoom_ and visible_ keep what they held when the dialog was last used.
  if (!isNew) {  // a new link begins like the last one
    type_ = typeOf(setup);
    zoom_ = zoomOf(setup.link.dest);
    visible_ = setup.visible;
  }
  shownType_ = type_;
  zoomBefore_ = zoom_;
  ignoresBorders_ = setup.ignoresBorders;
  // Three states in one list: 0 for no preference, 1 for a new window, 2 for the same one. OnOK
  // turns them back.
  openIn_ = !setup.newWindow ? 0 : *setup.newWindow ? 1 : 2;
  file_ = address_ = QString();
  label_ = QString::fromStdString(setup.label);
  // The stored target goes to the text of its own type, and only then does target_ pick up the
  // text of the type that is shown.
  if (setup.kind == VNKAnnotKind::Link && !setup.link.target.empty())
    text(type_) = QString::fromStdString(setup.link.target);
  target_ = text(type_);
  pages_.SetUp(page, view_.column().count(), setup.pages);
  Show();
  showType();
  QDialog::show();
  activateWindow();
  // Comes after show(), because isVisible() is false for every control as long as the dialog
  // itself is hidden.
  item(item("target")->isVisible() ? "target" : "type")->setFocus();
}

// Each type keeps the text that was written for it.
void CLinkDialog::changeType() {
  // After Read, type_ is the new type while target_ still holds the text of shownType_. It must be
  // put away before the new text is fetched: going from a file to a web link stores the path in
  // file_ and shows address_. The area types share label_, so a label survives a change from image
  // to table.
  Read();
  text(shownType_) = target_;
  shownType_ = type_;
  target_ = text(type_);
  Show();
  showType();
  if (!byArrow_ && type_ != CropBox) item(type_ == GoToView ? "zoom" : "target")->setFocus();
}

// Whoever goes through the list with the arrow keys stays there. Whoever chooses from it goes on to what has appeared.
bool CLinkDialog::eventFilter(QObject* watched, QEvent* event) {
  if (watched == item("type") && event->type() == QEvent::KeyPress) {
    const int key = static_cast<QKeyEvent*>(event)->key();
    // Space, F4 and keys with a modifier count as opening the list, so the focus may move on after
    // the choice. Any other key counts as stepping through it.
    byArrow_ = key != Qt::Key_Space && key != Qt::Key_F4 && !static_cast<QKeyEvent*>(event)->modifiers();
  } else if (watched == item("type") && event->type() == QEvent::MouseButtonPress) {
    byArrow_ = false;
  }
  return CDialog::eventFilter(watched, event);
}

void CLinkDialog::showType() {
  const auto& type = kTypes[type_];
  const auto show = [this](std::initializer_list<const char*> controls, bool on) {
    for (const char* control : controls) item(control)->setVisible(on);
  };
  Item<QLabel>("hint")->setText(translated(type.hint));
  Item<QLabel>("targetLabel")->setText(*type.label ? translated(type.label) : QString());
  show({"zoomLabel", "zoom", "zoomHint"}, type_ == GoToView);
  // A link has no page range; these controls belong to the marked areas.
  show({"pages.current", "pages.end", "pages.to", "lastPage", "count"}, type.kind != VNKAnnotKind::Link);
  show({"targetLabel", "target"}, *type.label != 0);
  show({"ignoreBorders"}, type_ == TableBox);
  show({"browse", "openLabel", "openIn"}, type_ == OpenFile);
  showZoom();
  // The layout has to take in the hidden and shown controls first, or adjustSize would work with
  // the old size.
  layout()->activate();
  adjustSize();
}

void CLinkDialog::showZoom() {
  const DKDest dest = target();
  Item<QLabel>("zoomHint")
      ->setText(translated(kZooms[zoom_].hint) + u'\n' +
                translated("The link leads to page %1.").arg(GetPageName(GetActiveDKDoc(), dest.page)));
}

bool CLinkDialog::hasMoved() const {
  const DKDest now = GetDestOfView(view_, DKDest::Position);
  // Exact comparison works here because both sides come from the same function with the same fit.
  // Returning to precisely the old place counts as not having moved.
  return now.page != shown_.page || now.left != shown_.left || now.top != shown_.top || now.zoom != shown_.zoom;
}

// A link that is opened for something else keeps its target.
DKDest CLinkDialog::target() const {
  // All three must hold: it was a link to a place, the zoom choice is as it was, and the window
  // shows what it did on opening. Otherwise someone who only changes the visibility would redirect
  // the link to the page in view.
  return keepsTarget_ && zoom_ == zoomBefore_ && !hasMoved() ? setup_.link.dest
                                                             : GetDestOfView(view_, kZooms[zoom_].fit);
}

void CLinkDialog::browse() {
  const QString path = askOpenFile(this, translated("Select file to open"), "All Files (*);;PDF Document (*.pdf)");
  if (!path.isEmpty()) Item<QLineEdit>("target")->setText(path);
}

void CLinkDialog::OnOK() {
  text(type_) = target_.trimmed();
  // Begins with a copy of the setup that was opened, so that values without a control here are
  // carried over.
  VNKAnnotSetup setup = setup_;
  setup.kind = kTypes[type_].kind;
  setup.visible = visible_;
  if (setup.kind == VNKAnnotKind::Link) {
    setup.link.kind = kTypes[type_].link;
    setup.link.target = text(type_).toStdString();
    if (setup.link.kind == DKLink::Place) setup.link.dest = target();
    if (setup.link.kind == DKLink::File) setup.newWindow = openIn_ ? std::optional(openIn_ == 1) : std::nullopt;
    // A file or web link without text isn't accepted; the dialog stays open with the field ready
    // for typing.
    if (setup.link.kind != DKLink::Place && setup.link.target.empty()) return item("target")->setFocus();
  } else {
    setup.pages = pages_.GetPages();
    setup.label = label_.toStdString();
    setup.ignoresBorders = type_ == TableBox && ignoresBorders_;
  }
  // When the callback fails, the dialog stays open and keeps the input.
  if (take_(setup)) End(Accepted);
}
