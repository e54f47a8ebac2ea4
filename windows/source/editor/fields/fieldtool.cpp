/*
 * Makes and edits form fields on the page by mouse and by the clipboard commands. One object
 * serves all the field tools: the view's tool mode tells which kind is drawn next. Drawing,
 * pasting and deleting go through edit or editSelected, under a name for the step. The widget last
 * copied and the set of fields not yet opened in their properties are kept between calls, and both
 * are dropped when other content is loaded.
 */
#include "editor/fields/fieldtool.h"

#include "commandnames.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/fields/fieldproperties.h"
#include "global/vnkerror.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

// Text has no case of its own: it and any number outside the enum end in the default.
DKFieldKind kindOf(int tool) {
  switch (tool) {
    case FieldTool::Button:
      return DKFieldKind::Button;
    case FieldTool::CheckBox:
      return DKFieldKind::CheckBox;
    case FieldTool::Combo:
      return DKFieldKind::Combo;
    case FieldTool::Radio:
      return DKFieldKind::Radio;
    case FieldTool::List:
      return DKFieldKind::List;
    default:
      return DKFieldKind::Text;
  }
}

}  // namespace

FieldTool::FieldTool(CMainFrame& frame) : BoxTool(frame.GetSevoView(), frame.GetActiveDocument()), frame_(frame) {
  using Me = FieldTool;
  Command(Cmd::Copy, &Me::OnCopy, &Me::OnUpdateCopy);
  Command(Cmd::Cut, &Me::OnCut, &Me::OnUpdateCut);
  Command(Cmd::Paste, &Me::OnPaste, &Me::OnUpdatePaste);
  // Loading the same content again keeps the copy and the set. For any other load they must go,
  // since a reference in unnamed_ could mean a different object in the new document.
  QObject::connect(&document_, &CTalvekSevoDoc::ContentLoaded, &connections_, [this](CTalvekSevoDoc::Load how) {
    if (how == CTalvekSevoDoc::Load::Again) return;
    copied_ = {};
    unnamed_.clear();
  });
}

// Those that are hidden too. Signatures are made and changed otherwise.
std::vector<DKDict*> FieldTool::getBoxes(int page) const {
  std::vector<DKDict*> widgets = dkPageGetWidgets(view_.GetDKPage(page));
  std::erase_if(widgets, [](const DKDict* each) { return dkAcroFormGetKind(each) == DKFieldKind::Signature; });
  return widgets;
}

bool FieldTool::OnMouse(QMouseEvent& event) {
  // Set anew at each event, before the base class sees it, because the tool mode can change while
  // this object stays the same.
  square_ = dkFieldIsBox(kindOf(view_.GetToolMode()));
  return BoxTool::OnMouse(event);
}

const char* FieldTool::GetHint(int tool) const {
  return dkFieldIsBox(kindOf(tool)) ? "Drag to draw a box; click one to select it, double-click for its properties"
                                    : "Drag to draw a field; click one to select it, double-click for its properties";
}

const char* FieldTool::GetContextMenu(int, QPoint client) {
  // The field under the pointer is selected first, since the commands of the menu work on the
  // selection.
  selectAt(client);
  return "field";
}

// ---- Edits

void FieldTool::add(int page, const Rect& rect) {
  const DKFieldKind kind = kindOf(view_.GetToolMode());
  DKDict* widget = nullptr;
  // The step must return an error when no widget came of it. The pointer is set inside the step
  // and stays null if that fails or never runs, so it is tested afterwards.
  edit("Add Form Field", page, rect, [&] {
    widget = dkPageAddWidget(view_.GetDKPage(page), loadNewFieldDefaults(kind), kind, rect, before_);
    return widget ? 0 : vnkErrorOr(VNK_INVALID_ARGUMENT);
  });
  if (!widget) return;
  unnamed_.insert(widget->ref);
  select(page, widget);
}

// Fields whose size changes are drawn anew, so that their letters keep theirs.
int FieldTool::place(const Rect& rect) {
  Rect before;
  // The old rectangle has to be read before the new one is set. A field of 100 by 20 that is only
  // moved keeps its appearance; pulled to 120 by 20 it is built anew, unless its kind is a box.
  dkAnnotGetRect(selected(), before);
  dkAnnotSetRect(selected(), rect);
  const bool same = std::abs(before.width() - rect.width()) < 0.01 && std::abs(before.height() - rect.height()) < 0.01;
  return same || dkFieldIsBox(dkAcroFormGetKind(selected()))
             ? 0
             : dkAcroFormUpdateAppearanceStream(selected()->doc, selected());
}

// ---- Commands

void FieldTool::OnUpdateCopy(CCmdUI& ui) {
  ui.Enable(selected());
}

void FieldTool::OnUpdateCut(CCmdUI& ui) {
  ui.Enable(canChange());
}

void FieldTool::OnUpdatePaste(CCmdUI& ui) {
  ui.Enable(copied_.widget && document_.CheckPermission(DK_PERM_MODIFY));
}

void FieldTool::OnCopy() {
  copied_ = dkAcroFormCopyWidgetDict(GetActiveDKDoc(), selected());
}

void FieldTool::OnCut() {
  // The copy comes first: after the removal there is no selected widget left to copy.
  OnCopy();
  remove();
}

void FieldTool::remove() {
  editSelected("Delete Form Field", [this] { return dkPageRemoveAcroForm(view_.GetDKPage(page()), selected()); });
}

// In the middle of what is seen of the page, and beside a copy that lies there already.
void FieldTool::OnPaste() {
  constexpr double kBeside = 12;
  const int index = view_.GetCurrentPage();
  DKPage* page = view_.GetDKPage(index);
  DKMatrix toPage;
  // The centre is found as the page is shown, but the widget is placed in the page's own
  // coordinates, hence the inverse. A matrix that has none ends the paste before anything changes.
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  QPointF centre = view_.GetSeenPart(index).center();
  const std::vector<DKDict*> widgets = dkPageGetWidgets(page);
  // Centres less than 1 apart count as the same place. With widgets centred at (300, 400) and
  // (312, 388), a paste meant for the first goes to (324, 376).
  const auto taken = [&](QPointF point) {
    return std::any_of(widgets.begin(), widgets.end(), [&](const DKDict* each) {
      return (GetShownRect(page, each).center() - point).manhattanLength() < 1;
    });
  };
  while (taken(centre)) centre += QPointF(kBeside, -kBeside);
  DKDict* widget = nullptr;
  const Point place = dkPointTransform({centre.x(), centre.y()}, toPage);
  edit("Paste Form Field", index, {place.y, place.x, place.y, place.x}, [&] {
    widget = dkDocPasteWidget(page, copied_, place);
    return widget ? 0 : vnkErrorOr(VNK_INVALID_ARGUMENT);
  });
  if (widget) select(index, widget);
}

void FieldTool::showProperties() {
  // erase gives 1 the first time and 0 later, so a drawn field counts as new for one opening only.
  // Pasted fields never enter the set and open as existing ones.
  EditFieldProperties(frame_, page(), selected(), unnamed_.erase(selected()->ref) > 0);
  view_.viewport()->update();
}
