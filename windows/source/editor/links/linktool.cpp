/*
 * Draws, edits, exports and deletes links and marked areas, with one tool object serving four tool
 * modes. A new link goes from add to ask, which opens a dialog and returns at once; take finishes
 * the work when the user presses OK. Meanwhile subject_ holds what the dialog is about, either an
 * annotation or a rectangle without one. Since the document can change in between, its signals
 * renew or clear subject_, and clearing it hides the dialog. Image, table and info areas are
 * created directly in add, without that dialog.
 */
#include "editor/links/linktool.h"

#include <QPainter>
#include <algorithm>

#include "commandnames.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/security/dksecurity.h"
#include "editor/links/articletool.h"
#include "editor/links/linkdialog.h"
#include "editor/links/markpainting.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/attributesdlg.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"

namespace {

constexpr char kAttributes[] = "AreaAttributes";

QColor colourOf(VNKAnnotKind kind) {
  switch (kind) {
    case VNKAnnotKind::Table:
      return {0, 0, 255};
    case VNKAnnotKind::Area:
      return {255, 255, 0};
    case VNKAnnotKind::Image:
      return {255, 5, 0};
    case VNKAnnotKind::Crop:
      return {0, 0, 0};
    default:
      return {192, 192, 192};
  }
}

// What the user has called it, or what it is.
QString labelOf(const VNKAnnotSetup& setup) {
  // The first match wins: the user's label, the name of the kind, then where the link leads. A
  // destination with page index 4 reads "Page 5".
  if (!setup.label.empty()) return QString::fromStdString(setup.label);
  if (const char* area = vnkAnnotKindName(setup.kind)) return ShowAreaName(translated(area));
  if (setup.link.kind == DKLink::None) return translated("Link");
  if (setup.link.kind == DKLink::Place) return translated("Page %1").arg(setup.link.dest.page + 1);
  return translated(setup.link.kind == DKLink::URI ? "Web" : "File");
}

}  // namespace

LinkTool::LinkTool(CMainFrame& frame) : BoxTool(frame.GetSevoView(), frame.GetActiveDocument()), frame_(frame) {
  // The two signals work as a pair: before the content goes, the position of the annotation is
  // noted, and after it was loaded again, the annotation is fetched from there. After any other
  // kind of load the subject is dropped.
  QObject::connect(&document_, &CTalvekSevoDoc::ContentGoing, &connections_, [this] { keepSubject(true); });
  QObject::connect(&document_, &CTalvekSevoDoc::ContentLoaded, &connections_, [this](CTalvekSevoDoc::Load how) {
    how == CTalvekSevoDoc::Load::Again ? keepSubject(false) : setSubject({});
  });
  // Somebody may delete what the open dialog is about, or its page.
  QObject::connect(&document_, &CTalvekSevoDoc::Edited, &connections_, [this](const DocChange& what) {
    const DKPage* page = subject_.annot ? view_.GetDKPage(subject_.page) : nullptr;
    // A change to the page list drops a rectangle too, because its page index may now mean another
    // page. Otherwise only an annotation that its page no longer has ends the dialog.
    if (what.Has(DocChange::PageList) || (subject_.annot && (!page || dkPageFindAnnot(page, subject_.annot) < 0)))
      setSubject({});
  });
  QObject::connect(&document_, &CTalvekSevoDoc::ContentClosed, &connections_, [this] { setSubject({}); });
  QObject::connect(&GetWishes(), &Wishes::ShowLink, &connections_, [this](int page, DKDict* annot) {
    if (page != view_.GetCurrentPage()) frame_.GoToPage(page);
    // The mode must change before the selection, as getBoxes offers links only in the mode Link.
    view_.SetToolMode(Link);
    if (isChosen()) select(page, annot);
    if (Rect rect; dkAnnotGetRect(annot, rect))
      view_.EnsureRectVisible(page, GetShownRect(dkDocGetPage(document_.GetDKDoc(), page), annot));
  });
  Command(Cmd::ExportArea, &LinkTool::OnExport, &LinkTool::OnUpdateExport);
  // What is being asked about is seen whatever tool leads to the target.
  view_.AddLayer([this](QPainter& painter, int page) {
    // Only a rectangle that has no annotation yet needs this outline.
    if (page != subject_.page || subject_.annot) return;
    painter.setPen(QPen(view_.palette().highlight().color(), 2));
    painter.drawRect(GetSubject());
  });
}

LinkTool::~LinkTool() = default;

// ---- What there is

const std::vector<VNKAnnot>& LinkTool::areas() const {
  return listOnce(document_.GetDKDoc(), vnkDocReadAnnots);
}

std::vector<DKDict*> LinkTool::getBoxes(int page) const {
  std::vector<DKDict*> boxes;
  for (const VNKAnnot& area : areas()) {
    // An area can hold for several pages and shows up on each from first to last, both included.
    if (area.first <= page && area.last >= page) boxes.push_back(area.annot);
  }
  // In the other modes links stays null and the loop doesn't run, so links can't be hit with the
  // tools for areas.
  const DKPage* links = view_.GetToolMode() == Link ? view_.GetDKPage(page) : nullptr;
  for (int i = 0; links && i < dkPageGetAnnotCount(links); ++i) {
    DKDict* annot = dkPageGetAnnot(links, i);
    if (annot && vnkAnnotGetKind(annot) == VNKAnnotKind::Link) boxes.push_back(annot);
  }
  return boxes;
}

int LinkTool::firstPage() const {
  // An area may be selected on a later page of its range, while its annotation is looked up on the
  // first. What isn't in the list, such as a link, is on the page where it was selected.
  const auto area = std::ranges::find(areas(), selected(), &VNKAnnot::annot);
  return area == areas().end() ? page() : area->first;
}

const char* LinkTool::GetHint(int tool) const {
  switch (tool) {
    case Table:
      return "Drag around a table that exports are to keep; double-click a table box to export it";
    case Area:
      return "Drag around an area that exports are to know";
    case Image:
      return "Drag around what becomes a picture; double-click an image box to export it";
    default:
      return "Drag to draw a link; click one to select it, double-click to say where it leads";
  }
}

const char* LinkTool::GetContextMenu(int, QPoint client) {
  // selectAt comes first because isExported asks about the selection.
  return !selectAt(client) ? nullptr : isExported() ? "marked" : "box";
}

const char* LinkTool::moveName() const {
  return vnkAnnotGetKind(selected()) == VNKAnnotKind::Link ? "Move Link" : "Move Marked Area";
}

void LinkTool::paintBox(QPainter& painter, int page, const DKDict* box) {
  // Ordinary links keep the plain box; a selected link and all areas get a colour and a label.
  if (vnkAnnotGetKind(box) == VNKAnnotKind::Link && box != selected()) return BoxTool::paintBox(painter, page, box);
  const VNKAnnotSetup setup = vnkAnnotGetSetup(box);
  PaintMarked(painter, placeOf(page, box), colourOf(setup.kind), labelOf(setup), Qt::AlignBottom);
}

QRect LinkTool::GetSubject() const {
  if (subject_.page < 0 || subject_.annot) return BoxTool::GetSubject();
  // The rectangle is in page coordinates: the page's matrix brings it into the shown orientation,
  // and then the view turns it into window pixels.
  const DKMatrix shown = dkPageGetMatrix(view_.GetDKPage(subject_.page));
  return view_.PageRectToClient(subject_.page, toQRectF(dkRectTransform(subject_.rect, shown)));
}

// ---- Edits

void LinkTool::add(int page, const Rect& rect) {
  VNKAnnotSetup setup;
  const int tool = view_.GetToolMode();
  if (tool == Link) {
    setup.link.kind = DKLink::Place;
    // Nothing is in the document yet. The annotation is created by take once the user has
    // accepted.
    return ask(setup, {page, rect});
  }
  setup.kind = tool == Table ? VNKAnnotKind::Table : tool == Image ? VNKAnnotKind::Image : VNKAnnotKind::Area;
  setup.visible = tool != Area;
  // Asked before the range dialog, so that nobody fills it in for an edit that isn't allowed. For
  // links ask does the same.
  if (!document_.MayEdit(DK_PERM_MODIFY)) return;
  if (tool != Area) {
    // While the dialog is open the rectangle stays outlined as the subject. It is cleared before
    // creation, whatever the answer was.
    setSubject({page, rect});
    CLinkPageRangeDialog dialog(setup, page, view_.column().count(), &frame_);
    const bool wanted = dialog.DoModal() == QDialog::Accepted;
    setSubject({});
    if (!wanted) return;
  }
  // editAttributes works on the selection, which create has just set to the new area.
  if (create(page, rect, setup) && tool == Area && DictAttributesDlg::HasAttributes(kAttributes)) editAttributes();
}

bool LinkTool::create(int page, const Rect& rect, const VNKAnnotSetup& setup) {
  DKDict* annot = nullptr;
  const char* name = setup.kind == VNKAnnotKind::Link ? "Add Link" : "Mark Area";
  const bool done = edit(name, page, rect, [&] {
    annot = vnkAnnotCreate(view_.GetDKPage(page), rect, setup);
    // A null annotation has to become an error code, or the edit would count as done.
    return annot ? 0 : vnkErrorOr(VNK_INVALID_ARGUMENT);
  });
  // Selects only while this tool is the chosen one.
  if (done && isChosen()) select(page, annot);
  return done;
}

void LinkTool::remove() {
  const bool link = vnkAnnotGetKind(selected()) == VNKAnnotKind::Link;
  editSelected(link ? "Delete Link" : "Delete Marked Area", [this] {
    // The annotation is removed through the first page of its area, which needn't be the page
    // where it was clicked.
    DKPage* page = view_.GetDKPage(firstPage());
    return dkPageDeleteAnnot(page, dkPageFindAnnot(page, selected()));
  });
}

// With the tools for image and table boxes these are exported; all else has its properties.
void LinkTool::open() {
  // In the mode Link, a double-click leads to the properties even if the selection is an image or
  // table box.
  if (view_.GetToolMode() == Link || !isExported()) return BoxTool::open();
  OnExport();
}

bool LinkTool::isExported() const {
  const auto kind = vnkAnnotGetKind(selected());
  return kind == VNKAnnotKind::Image || kind == VNKAnnotKind::Table;
}

void LinkTool::OnExport() {
  if (vnkAnnotGetKind(selected()) == VNKAnnotKind::Table)
    Q_EMIT GetWishes().ExportTable(selected());
  else
    Q_EMIT GetWishes().ExportPicture(page(), GetShownRect(view_.GetDKPage(page()), selected()), selected());
}

void LinkTool::OnUpdateExport(CCmdUI& ui) {
  ui.Enable(selected() && isExported());
}

void LinkTool::editAttributes() {
  DictAttributesDlg dialog("Area Attributes", kAttributes, selected(), &frame_);
  // The changes are made only after the dialog was confirmed, as one edit of the selected area.
  if (dialog.Ask()) editSelected("Area Attributes", [&] { return dialog.Apply(selected()); });
}

void LinkTool::showProperties() {
  // Info areas have attributes instead of a link setup, so they never reach the link dialog.
  if (vnkAnnotGetKind(selected()) == VNKAnnotKind::Area) return editAttributes();
  if (!vnkAnnotIsActive(selected())) {
    showMessage(translated("Dovra does not support editing this type of link"));
    return;
  }
  // The rectangle stays empty, since an annotation is given; that is also how ask knows that the
  // link isn't new.
  ask(vnkAnnotGetSetup(selected()), {firstPage(), {}, selected()});
}

// ---- The dialog

void LinkTool::ask(const VNKAnnotSetup& setup, const Subject& subject) {
  if (!document_.MayEdit(DK_PERM_MODIFY)) return;
  // The dialog is made once and reused, which lets a new link begin with the choices of the last
  // one. However it finishes, the subject is cleared.
  if (!dialog_) {
    dialog_ = std::make_unique<CLinkDialog>(view_, &frame_);
    QObject::connect(dialog_.get(), &QDialog::finished, &connections_, [this] { setSubject({}); });
  }
  setSubject(subject);
  // Remembered because people may switch to another tool while they look for the target; take
  // returns to this one.
  asked_ = view_.GetToolMode();
  dialog_->Open(setup, !subject.annot, subject.page, [this](const VNKAnnotSetup& chosen) { return take(chosen); });
}

// The user may have taken another tool to find the target, or saved the document. The next link stands beside this one,
// not beside the target.
bool LinkTool::take(const VNKAnnotSetup& setup) {
  // A copy, because signals during the edit can change or clear subject_.
  const Subject subject = subject_;
  // Has to come before select and create: the mode decides which boxes exist, and create selects
  // only when the tool is chosen.
  view_.SetToolMode(asked_);
  bool done = false;
  if (subject.annot) {
    select(subject.page, subject.annot);
    done = editSelected(setup.kind == VNKAnnotKind::Link ? "Change Link" : "Change Marked Area",
                        [&] { return vnkAnnotAlter(subject.annot, setup); });
  } else {
    done = create(subject.page, subject.rect, setup);
  }
  // If the user went to page 12 for the target of a link on page 3, the view returns to page 3.
  // After a failure it stays, as the dialog does.
  if (done && view_.GetCurrentPage() != subject.page) frame_.GoToPage(subject.page);
  return done;
}

// After a save or Undo the same place has the same annotation.
void LinkTool::keepSubject(bool going) {
  // Runs twice: with going set it stores the index, otherwise it fetches the annotation by it. The
  // third annotation has place 2; if only two are left afterwards, the result is null and the
  // subject is cleared. A rectangle without an annotation gets place -1 and is kept.
  const DKPage* page = view_.GetDKPage(subject_.page);
  if (going)
    subject_.place = page && subject_.annot ? dkPageFindAnnot(page, subject_.annot) : -1;
  else if (subject_.annot)
    subject_.annot = page && subject_.place >= 0 && subject_.place < dkPageGetAnnotCount(page)
                         ? dkPageGetAnnot(page, subject_.place)
                         : nullptr;
  if (!going && subject_.place >= 0 && !subject_.annot) setSubject({});
}

void LinkTool::setSubject(const Subject& subject) {
  subject_ = subject;
  // A page below 0 stands for no subject, and the dialog has nothing to ask about then. The
  // repaint removes or draws the outline.
  if (subject.page < 0 && dialog_) dialog_->hide();
  view_.viewport()->update();
}

void AddLinks(CMainFrame& frame) {
  // Four commands share one LinkTool, so they also share its selection and dialog; the number
  // beside each command is the mode that GetToolMode reports. Articles have a tool object of their
  // own.
  frame.AddTool({{Cmd::TableBoxTool, LinkTool::Table},
                 {Cmd::InfoAreaTool, LinkTool::Area},
                 {Cmd::ImageBoxTool, LinkTool::Image},
                 {Cmd::HyperlinkTool, LinkTool::Link}},
                std::make_unique<LinkTool>(frame));
  frame.AddTool({{Cmd::ArticleTool, ArticleTool::Number}}, std::make_unique<ArticleTool>(frame));
}
