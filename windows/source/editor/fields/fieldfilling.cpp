/*
 * Keeps at most one field open for filling in and carries its changes into the document. A click,
 * Tab or the command for the next text field ends in Open, which closes the field before it, asks
 * for permission and creates the editor; the editor then calls Change, Scroll, GoOn, Revert or
 * Close. joins_ makes the changes of one visit a single undo step. When the content is about to
 * go, keepPlace notes page, index and marks and closes the editor, and returnToPlace opens the
 * field again once the view is back.
 */
#include "editor/fields/fieldfilling.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QScrollBar>
#include <algorithm>
#include <optional>

#include "commandnames.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/fields/fieldeditor.h"
#include "editor/fields/fieldtool.h"
#include "editor/fields/formactions.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/docidle.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/prefs.h"

namespace {

bool isSeen(const DKDict* widget) {
  return widget && !(dkDictGetInt(widget, DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW));
}

// Whether people can do something with it. Fields of a form that is built from XML data are only what others show.
bool takesInput(const DKDict* widget) {
  // The widget must not be null here, although isSeen could take that.
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  return !dkDocHasXFA(widget->doc) && kind != DKFieldKind::None && kind != DKFieldKind::Signature && isSeen(widget) &&
         !(dkFieldGetFlags(widget) & DK_FIELD_READ_ONLY);
}

bool isWidget(const DKDict* annot) {
  return annot && dkDictGet(annot, DKN.Subtype).isName(DKN.Widget);
}

// Some widgets don't say on which page they are.
int findPage(DKDoc* doc, const DKDict* widget) {
  const DKObj* named = dkDictFind(widget, DKN.P);
  // The page it names is tried first, as the search goes through the annotations of page after
  // page. -1 means that no page has it.
  const int page = named && named->type == DKType::Ref ? dkDocFindPage(doc, named->ref) : -1;
  if (page >= 0) return page;
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    if (dkPageFindAnnot(dkDocGetPage(doc, i), widget) >= 0) return i;
  }
  return -1;
}

}  // namespace

FieldFilling::FieldFilling(CMainFrame& frame) : frame_(frame) {
  CTalvekSevoView& view = frame.GetSevoView();
  const auto place = [this] {
    if (editor_) editor_->Place();
  };
  for (QScrollBar* bar : {view.verticalScrollBar(), view.horizontalScrollBar()})
    connect(bar, &QScrollBar::valueChanged, this, place);
  connect(&view, &CTalvekSevoView::PositionChanged, this, place);
  view.installEventFilter(this);
  connect(&view, &CTalvekSevoView::ToolChanged, this, [this] {
    const ViewTool* tool = this->view().GetTool(this->view().GetToolMode());
    // A tool that doesn't fill fields ends the visit.
    if (!tool || !tool->FillsFields()) Close();
  });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  connect(&document, &CTalvekSevoDoc::PagesGoing, this, &FieldFilling::Close);
  connect(&document, &CTalvekSevoDoc::ContentGoing, this, &FieldFilling::keepPlace);
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    // Loading the same again keeps last_ and returns_, which returnToPlace needs; any other load
    // forgets them, as the place belonged to other content.
    if (how == CTalvekSevoDoc::Load::Again) return;
    last_ = {};
    returns_ = false;
    // Notices of the last document go first.
    if (how == CTalvekSevoDoc::Load::Opened)
      QMetaObject::invokeMethod(this, &FieldFilling::tellOfFields, Qt::QueuedConnection);
  });
  // This comes when the view is there again, too.
  document.setSelection = [this, others = document.setSelection](const DocSelection& selection) {
    // The handler that was there before is kept and called first, since this one takes its place.
    if (others) others(selection);
    // Typing into the page and filling a field exclude each other.
    selection.typing ? Close() : returnToPlace();
  };
  connect(&document, &CTalvekSevoDoc::Edited, this, [this] {
    // Changes made through Change are the editor's own, and it has its text already.
    if (changing_ || !editor_) return;
    // Another edit lies between now, so what is typed next needs an undo step of its own.
    joins_ = false;
    // The page is searched for the widget before anything is read from it, because the edit may
    // have removed it.
    const bool there = dkPageFindAnnot(this->view().GetDKPage(editor_->page()), editor_->widget()) >= 0;
    if (!there || !takesInput(editor_->widget())) return Close();
    editor_->Place();
    editor_->Refresh();
  });
}

// Empty fields are white on white, and a click beside one changes what is printed there. So the first form that
// somebody opens has them shaded, and he hears how to do without.
void FieldFilling::tellOfFields() {
  constexpr char kTold[] = "Fields/ShadingOffered";
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  if (!document.GetDKDoc() || GetTalvekPreferences().showFields || profile().value(kTold).toBool() ||
      !dkDocHasFormFields(document.GetDKDoc()) || !document.CheckPermission(DK_PERM_FILL_FORMS))
    return;
  DKPage* page = dkDocGetPage(document.GetDKDoc(), 0);
  // Only the first page is looked at: a form whose fields begin later brings no notice.
  if (!page || std::ranges::none_of(dkPageGetWidgets(page), takesInput)) return;
  profile().setValue(kTold, true);
  CommandRouter::get().Run(Cmd::FieldShading);
  saveTalvekPreferences();  // he isn't told again, whatever ends the program
  ShowNotice(translated("This is a form: click into its shaded fields to fill them in."), {Cmd::FieldShading});
}

FieldFilling::~FieldFilling() {
  // Deleted at once and not later as in Close, because the editor holds a reference to this
  // object.
  delete editor_;
}

CTalvekSevoView& FieldFilling::view() const {
  return frame_.GetSevoView();
}

// ---- What answers the mouse

bool FieldFilling::Hit(const PageItem& item) const {
  // Locked fields are hit as well, so that they can show a tip; IsFilledIn leaves them out.
  Rect rect;
  return isWidget(item.annot) && dkAnnotGetRect(item.annot, rect) && rectHasPoint(rect, item.point) &&
         isSeen(item.annot);
}

bool FieldFilling::IsFilledIn(const PageItem& item) const {
  return Hit(item) && takesInput(item.annot);
}

QString FieldFilling::GetObjection(const PageItem& item) const {
  const bool locked = dkFieldGetFlags(item.annot) & DK_FIELD_READ_ONLY;
  return locked ? translated("This field is locked: its form doesn't let it be filled in.") : QString();
}

std::optional<Qt::CursorShape> FieldFilling::GetCursor(const PageItem& item) const {
  if (!IsFilledIn(item)) return {};
  return dkAcroFormGetKind(item.annot) == DKFieldKind::Text ? Qt::IBeamCursor : Qt::PointingHandCursor;
}

// What is written for that, else the name: of radio buttons, which have it in common, that of the state.
QString FieldFilling::GetTip(const PageItem& item) const {
  istr text = dkAcroFormGetTooltip(item.annot);
  if (text.empty() && dkAcroFormGetKind(item.annot) == DKFieldKind::Radio)
    text = utf8toistr(dkAcroFormGetOnState(item.page->doc, item.annot)->view());
  return MakeTip(QString::fromStdU16String(text.empty() ? dkFieldGetName(item.annot) : text));
}

// Texts are marked by dragging, as everywhere.
bool FieldFilling::Press(const PageItem& item) {
  // Text fields open at the press already, so that the drag which follows has an editor to go to.
  // Other kinds return false here.
  return dkAcroFormGetKind(item.annot) == DKFieldKind::Text && Click(item);
}

void FieldFilling::Drag(QPoint client) {
  // The point comes in the viewport's coordinates, and DragTo expects those of the editor.
  if (editor_) editor_->DragTo(client - editor_->pos());
}

bool FieldFilling::Click(const PageItem& item) {
  if (!takesInput(item.annot)) return false;
  // Open may refuse, for want of permission; the click still counts as answered.
  if (WidgetField* field = Open(item.index, item.annot)) field->Click(item.point, QApplication::keyboardModifiers());
  return true;
}

// ---- The field that has the keyboard

WidgetField* FieldFilling::Open(int page, DKDict* widget) {
  // The same field keeps its editor, and with it the caret and the undo step.
  if (editor_ && editor_->widget() == widget) return editor_;
  Close();
  if (!frame_.GetActiveDocument().CheckPermission(DK_PERM_FILL_FORMS)) {
    const bool mode = GetRestrictions().GetWorkMode() == WorkMode::Viewing;
    SetStatusText(translated(mode ? "Forms can't be filled in while the Work Mode is Viewing."
                                  : "This document does not let its form be filled in."));
    return nullptr;
  }
  // Whatever is being edited in the view has to end first, and may refuse to.
  if (!view().LeaveEditingState()) return nullptr;
  // These hold for the whole visit: extent_ goes with each change, before_ tells when the value is
  // the old one again, and last_ stays after closing for the next text field.
  extent_ = extentOf(widget);
  before_ = dkAcroFormGetValue(widget);
  last_ = placeOf(page, widget);
  editor_ = WidgetField::Create(*this, page, widget);
  editor_->show();
  editor_->setFocus();
  return editor_;
}

// The view has the keyboard again, unless it went elsewhere.
void FieldFilling::Close() {
  if (!editor_) return;
  // Has to come while editor_ is still set, or Scroll would return at once and the page would keep
  // the field scrolled.
  Scroll(nullptr);
  WidgetField* closed = editor_;
  // Cleared before focus and visibility change: both can send a focusOutEvent, which calls Close
  // again, and that then finds nothing to do.
  editor_ = nullptr;
  joins_ = false;
  const QWidget* focus = frame_.focusWidget();
  // In text fields the input inside has the focus, so children count too.
  if (focus && (focus == closed || closed->isAncestorOf(focus))) view().setFocus();
  closed->hide();
  // Close is often called from an event of this very widget, so it must outlive the call.
  closed->deleteLater();
}

void FieldFilling::Scroll(const Point* by) {
  const std::optional<Point> wanted = by ? std::optional(*by) : std::nullopt;
  const bool same =
      wanted.has_value() == scroll_.has_value() && (!wanted || (wanted->x == scroll_->x && wanted->y == scroll_->y));
  // A text editor already calls this from its constructor, before editor_ is set, and nothing is
  // passed on then.
  if (same || !editor_) return;
  scroll_ = wanted;
  view().GetItems().Scroll(by ? editor_->widget() : nullptr, by ? *by : Point());
  // Within Change the redraw is left to the edit, whose extent includes this field.
  if (!changing_)
    view().RedrawPart(editor_->page(), GetShownRect(view().GetDKPage(editor_->page()), editor_->widget()));
}

bool FieldFilling::Change(const std::function<int()>& change) {
  const VNKErrorGuard guard;
  changing_ = true;
  // The first change of a visit names the undo step; those after it pass null instead and join it.
  // Typing "abc" thus makes one step.
  const bool done = frame_.GetActiveDocument().Edit(joins_ ? nullptr : "Fill In Form", DK_PERM_FILL_FORMS, extent_,
                                                    change, "This field could not be filled in.");
  changing_ = false;
  // A change that failed doesn't count, so the next one still brings the name.
  joins_ = joins_ || done;
  // With "" before, typing a letter and deleting it leads here.
  if (joins_ && editor_ && dkAcroFormGetValue(editor_->widget()) == before_) forgetIdleVisit();
  return done;
}

// A text that was typed and deleted again has changed nothing. The document goes back to what it was as soon as the key
// is done with, unless something else has happened by then.
void FieldFilling::forgetIdleVisit() {
  RunUnlessChanged(this, [this] { frame_.GetActiveDocument().ForgetUndoStep(); });
}

void FieldFilling::Revert() {
  // Without a change in this visit the last undo step belongs to something else and must stay.
  // joins_ is read before Close clears it.
  if (joins_) frame_.GetActiveDocument().ForgetUndoStep();
  Close();
}

// All places that show the field: its value is the same everywhere, and of radio buttons the others go off.
DocChange FieldFilling::extentOf(DKDict* widget) const {
  DKDoc* doc = GetActiveDKDoc();
  // The two -1 stand for no page yet; the loop widens them to the first and last page that show
  // the field.
  DocChange extent{DocChange::Values, -1, -1, {}, true};
  extent.field = dkFieldGetName(widget);
  for (const DKDict* each : dkFieldGetWidgets(doc, widget)) {
    const int page = findPage(doc, each);
    if (page < 0) continue;
    extent.first = extent.first < 0 ? page : std::min(extent.first, page);
    extent.last = std::max(extent.last, page);
    extent.area |= GetShownRect(dkDocGetPage(doc, page), each);
  }
  extent.atOnce = extent.first == extent.last;
  // Rectangles of different pages can't be joined into one. Widgets on pages 2 and 5 give first 2,
  // last 5 and an empty area.
  if (!extent.atOnce) extent.area = {};
  return extent;
}

// ---- The document as a whole changes

FieldFilling::Place FieldFilling::placeOf(int page, const DKDict* widget) const {
  // An index and not a pointer, because the widget may be another object after loading again.
  return {page, dkPageFindAnnot(view().GetDKPage(page), widget)};
}

void FieldFilling::keepPlace() {
  returns_ = editor_ != nullptr;
  // Asked for while the editor is there, as Close takes it away.
  if (editor_) marked_ = editor_->GetMarked();
  // With no scrolling noted, the call in Close finds nothing to undo and doesn't redraw content
  // that is going.
  scroll_.reset();
  Close();
}

void FieldFilling::returnToPlace() {
  // Runs once for each keepPlace, however often the selection changes afterwards.
  if (!std::exchange(returns_, false)) return;
  const DKPage* page = view().GetDKPage(last_.page);
  // The page may have fewer annotations now, and at the index may be something else, so everything
  // is asked anew.
  DKDict* widget = page && last_.index < dkPageGetAnnotCount(page) ? dkPageGetAnnot(page, last_.index) : nullptr;
  if (!isWidget(widget) || !takesInput(widget)) return;
  if (WidgetField* field = Open(last_.page, widget)) field->SetMarked(marked_);
}

// ---- From field to field

void FieldFilling::enter(int page, DKDict* widget) {
  WidgetField* field = Open(page, widget);
  if (!field) return;
  // Nothing scrolls when the field could not be opened.
  view().EnsureRectVisible(page, GetShownRect(view().GetDKPage(page), widget));
  field->Enter();
}

// In a form that was just opened Tab goes to the first field in sight, unless somebody types into the page.
bool FieldFilling::eventFilter(QObject*, QEvent* event) {
  if (event->type() != QEvent::KeyPress || editor_ || !GetActiveDKDoc()) return false;
  const auto& key = *static_cast<QKeyEvent*>(event);
  const bool back = key.key() == Qt::Key_Backtab;
  // Tab with Ctrl or Alt is left to others; Shift is allowed, since it means backwards.
  if ((!back && key.key() != Qt::Key_Tab) || key.modifiers() & ~Qt::ShiftModifier) return false;
  const ViewTool* tool = view().GetTool(view().GetToolMode());
  QInputMethodQueryEvent typing(Qt::ImCursorPosition);
  QCoreApplication::sendEvent(&view(), &typing);
  // The view gives a cursor position while somebody types into the page, and Tab then belongs to
  // the text. The key is used up only if a field was entered.
  return tool && tool->FillsFields() && !typing.value(Qt::ImCursorPosition).isValid() && enterSeen(back);
}

bool FieldFilling::enterSeen(bool back) {
  const auto [first, last] = view().GetVisiblePages();
  for (int i = 0; i <= last - first; ++i) {
    // With pages 3 to 5 in sight, backwards means 5, 4, 3, and the fields of each are reversed
    // too.
    const int number = back ? last - i : first + i;
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), number);
    std::vector<DKDict*> fields = page ? dkPageGetWidgets(page) : std::vector<DKDict*>();
    if (back) std::ranges::reverse(fields);
    for (DKDict* field : fields) {
      const QRect place = view().PageRectToClient(number, GetShownRect(page, field));
      if (!takesInput(field) || !view().viewport()->rect().intersects(place)) continue;
      enter(number, field);
      // Open may have refused; Tab then goes on to the view.
      return editor_ != nullptr;
    }
  }
  return false;
}

void FieldFilling::GoOn(bool back) {
  if (!editor_) return;
  const int page = editor_->page();
  std::vector<DKDict*> fields = dkPageGetWidgets(view().GetDKPage(page));
  if (back) std::ranges::reverse(fields);
  const auto here = std::ranges::find(fields, editor_->widget());
  if (here == fields.end()) return;
  // Puts the current field last: from B in A B C D the order becomes C D A B. So Tab goes round
  // within the page, and comes back to the same field if no other takes input.
  std::ranges::rotate(fields, here + 1);
  const auto next = std::ranges::find_if(fields, takesInput);
  if (next != fields.end()) enter(page, *next);
}

// From the last one, as long as its page is the current one.
void FieldFilling::GoToNextText() {
  DKDoc* doc = GetActiveDKDoc();
  const int count = dkDocGetPageCount(doc), current = view().GetCurrentPage();
  // Continues behind the last field if that was on the current page, even when it is closed by
  // now.
  int index = last_.page == current ? last_.index + 1 : 0;
  // One round more than there are pages: with 3 pages, from page 1, the order is 1, 2, 0, 1. The
  // last round starts at index 0 and finds the fields before the starting point.
  for (int i = 0; i <= count; ++i, index = 0) {
    const int number = (current + i) % count;
    const DKPage* page = dkDocGetPage(doc, number);
    for (; page && index < dkPageGetAnnotCount(page); ++index) {
      DKDict* annot = dkPageGetAnnot(page, index);
      if (!isWidget(annot) || dkAcroFormGetKind(annot) != DKFieldKind::Text || !takesInput(annot)) continue;
      if (number != current) frame_.GoToPage(number);
      return enter(number, annot);
    }
  }
}

// ---- Commands

FormCommands::FormCommands(CMainFrame& frame, FieldFilling& filling) : frame_(frame), filling_(filling) {
  Command(Cmd::GoToNextField, &FormCommands::OnNextField, &FormCommands::OnUpdateNextField);
}

void FormCommands::OnUpdateNextField(CCmdUI& ui) {
  // Without a form the command is off, so GoToNextText can count on a document with pages.
  ui.Enable(frame_.IsDocumentOpen() && dkDocHasFormFields(GetActiveDKDoc()));
}

void FormCommands::OnNextField() {
  filling_.GoToNextText();
}

void AddFields(CMainFrame& frame) {
  auto filling = std::make_unique<FieldFilling>(frame);
  // The commands take their reference before the filling is moved into the items of the view. The
  // object itself stays where it is, so the reference holds.
  frame.AddCommands(std::make_unique<FormCommands>(frame, *filling));
  frame.AddCommands(std::make_unique<FormDataCommands>(frame));
  frame.GetSevoView().GetItems().Add(std::move(filling));
  // One tool serves the six commands, which differ in the kind of field, and the view gets the
  // same object.
  FieldTool& tool = frame.AddTool({{Cmd::TextFieldTool, FieldTool::Text},
                                   {Cmd::ButtonTool, FieldTool::Button},
                                   {Cmd::CheckBoxTool, FieldTool::CheckBox},
                                   {Cmd::ComboBoxTool, FieldTool::Combo},
                                   {Cmd::RadioButtonTool, FieldTool::Radio},
                                   {Cmd::ListBoxTool, FieldTool::List}},
                                  std::make_unique<FieldTool>(frame));
  frame.GetSevoView().SetFieldTool(&tool);
}
