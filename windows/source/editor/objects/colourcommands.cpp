/*
 * Applies colours and line widths to the selected objects, or to the style of what is drawn next,
 * and exchanges colours across pages. The present colours come from the tool's summary, or from
 * next_ when nothing is selected; they fill the dialogs and the icon on the bar. Throughout, None
 * means that there is no paint, while NoValue means mixed colours or, coming back from a dialog,
 * that nothing was chosen. Changes to the selection run through the tool's Edit, changes to many
 * pages through the document's EditEachPage.
 */
#include "editor/objects/colourcommands.h"

#include <algorithm>

#include "commandnames.h"
#include "corvan2/flow/frames/letterlines.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkcolourarray.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"
#include "editor/objects/acrosspages.h"
#include "editor/objects/colourdialogs.h"
#include "editor/objects/drawtool.h"
#include "editor/objects/objecttool.h"
#include "platform/resource.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/oemdll.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

// Objects that disagree give NoValue and not None, so that a mixed selection is not taken for one
// without paint.
ColourValue valueOf(const DKCommon<DKColour>& colour) {
  using Common = DKCommon<DKColour>;
  return colour.state == Common::Same    ? makeColourValue(colour.value)
         : colour.state == Common::Mixed ? ColourValue(ColourValue::State::NoValue)
                                         : ColourValue(ColourValue::State::None);
}

// Without any paint an object would be invisible, and gone after the next save. Patterns are paint, too.
bool isOnlyPaint(const DKVisual* object, bool fill) {
  // The style answers for plain colours; patterns are looked up in the path itself, and count only
  // if the path is really filled or stroked.
  const DrawingStyle own = GetStyleOf(object);
  const auto* path = object->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(object) : nullptr;
  const bool filled = own.fill.HasColour() || (path && path->fill && path->gstate->fill.isPattern());
  const bool lined = own.line.HasColour() || (path && path->stroke && path->gstate->stroke.isPattern());
  // A shape with a fill and no line gives true for the fill and false for the line. With both
  // paints, or with neither, the answer is false either way.
  return fill ? filled && !lined : lined && !filled;
}

void removePaint(DKPage* page, DKVisual* object, bool fill) {
  if (isOnlyPaint(object, fill)) return;
  fill ? dkVisRemoveFill(page, object) : dkVisRemoveStroke(page, object);
}

// Of all selected objects that keep the other paint; a message when there is none.
void removePaint(ObjectTool& tool, const char* name, bool fill) {
  const std::vector<DKVisual*>& objects = tool.GetChangeable();
  // Tested before the edit, so that no step is recorded that would change nothing. If one of three
  // objects has both paints, the edit runs and the other two stay as they are.
  if (std::all_of(objects.begin(), objects.end(), [=](const DKVisual* each) { return isOnlyPaint(each, fill); }))
    return void(showMessage(translated("You must have a stroke colour or a fill colour")));
  tool.Edit(name, [=](DKPage* page, DKVisual* each) {
    removePaint(page, each, fill);
    return 0;
  });
}

// Gradients and patterns are no colour that could be exchanged.
bool hasGradients(DKPage* page) {
  // Goes through the whole tree, groups included, and stops at the first find.
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const bool filled = each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->fill;
    if (each->kind == DKVisualKind::Shading || (filled && each->gstate->fill.isPattern())) return true;
  }
  return false;
}

}  // namespace

ColourCommands::ColourCommands(CMainFrame& frame, ObjectTool& tool, DrawingStyle& next)
    : frame_(frame), tool_(tool), next_(next) {
  using Me = ColourCommands;
  Command(Cmd::ColourOfObjects, &Me::OnColour, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::ObjectColours, &Me::OnColour, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::NoFill, &Me::OnNoFill, &Me::OnUpdateNoFill);
  Command(Cmd::NoLine, &Me::OnNoLine, &Me::OnUpdateNoLine);
  Command(Cmd::FindColours, &Me::OnReplace, &Me::OnUpdateReplace);
}

// Pictures have neither, and other objects may have none.
void ColourCommands::OnUpdateNoFill(CCmdUI& ui) {
  // A mixed selection gives NoValue and leaves the command enabled, since some of its objects do
  // have a fill.
  ui.Enable(!tool_.GetChangeable().empty() && getColours().fill.state() != ColourValue::State::None);
}

void ColourCommands::OnUpdateNoLine(CCmdUI& ui) {
  ui.Enable(!tool_.GetChangeable().empty() && getColours().line.state() != ColourValue::State::None);
}

void ColourCommands::OnUpdateReplace(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) && !GetDocUserRestriction("RestrictColours"));
}

ColourPair ColourCommands::getColours() const {
  if (tool_.selected().empty()) return {next_.fill, next_.line};
  const DKVisSummary& summary = tool_.GetSummary();
  return {valueOf(summary.fill), valueOf(summary.line)};
}

void ColourCommands::Refresh() {
  ColourPair now = getColours();
  Q_EMIT GetWishes().AskTextColours(now);
  // Nothing has been shown at first, so the first call always goes on. Later ones end here while
  // the colours are the same, which spares a new icon and a needless notification.
  if (shown_ == now) return;
  shown_ = now;
  CommandRouter::get().Action(Cmd::ObjectColours)->setIcon(colourPairIcon(now));
  // An invalid QColor stands for no colour as well as for mixed ones.
  const auto colour = [](const ColourValue& value) { return value.HasColour() ? toQColor(value) : QColor(); };
  GetOEMDLL().GetMainFrameOD().OnColoursChanged(frame_, colour(now.fill), colour(now.line));
}

// New objects get what was chosen last; what was not chosen stays.
void ColourCommands::setNext(const ObjectColourDialog& dialog) {
  const ChosenColour &fill = dialog.GetFill(), &line = dialog.GetLine();
  // None is a choice, too, and is stored: the next objects are then drawn without a fill. Only
  // NoValue leaves the old one.
  if (fill.value.state() != ColourValue::State::NoValue) {
    next_.fillInk = fill.GetInk();
    next_.fill = dialog.GetColours().fill;
  }
  if (line.value.state() != ColourValue::State::NoValue) {
    next_.lineInk = line.GetInk();
    next_.line = dialog.GetColours().line;
  }
  next_.width = dialog.GetWidth().value_or(next_.width);
}

void ColourCommands::OnColour() {
  const bool any = !tool_.selected().empty();
  // Without a selection the next width is passed off as a common one, so the dialog gets a number.
  // Widths that differ become nullopt and are left alone unless one is entered.
  const DKCommon<double> width = any ? tool_.GetSummary().width : DKCommon<double>{DKCommon<double>::Same, next_.width};
  ObjectColourDialog dialog(getColours(),
                            width.state == DKCommon<double>::Same ? std::optional(width.value) : std::nullopt,
                            GetDocUserRestriction("RestrictColours"), &frame_);
  if (any) {
    const DKVisSummary& now = tool_.GetSummary();
    const auto spaceOf = [](const DKCommon<DKColour>& colour) {
      return colour.state == DKCommon<DKColour>::Same ? colour.value.space : nullptr;
    };
    dialog.ShowSpaces(spaceOf(now.fill), spaceOf(now.line));
  }
  // Changing everything has to obey the same permission and restriction as the command for it.
  if (!CommandRouter::get().IsEnabled(Cmd::FindColours)) dialog.Item<QWidget>("changeAll")->hide();
  // Kept from before the dialog, because an exchange in the whole document has to look for the old
  // colour.
  const ColourPair before = getColours();
  if (dialog.DoModal() != QDialog::Accepted) return;
  const bool line = dialog.GetPart() == ColourPairCtrl::Line;
  // Goes on to the dialog for replacing and returns, so neither the selection nor next_ is changed
  // here.
  if (dialog.changesAll)
    return replace(line ? before.line : before.fill, line ? dialog.GetColours().line : dialog.GetColours().fill);
  using State = ColourValue::State;
  const ChosenColour &fill = dialog.GetFill(), &stroke = dialog.GetLine();
  if (!any || AreShapes(tool_.selected())) setNext(dialog);
  if (!any) return;
  // An edit without any choice would be an empty step.
  if (fill.value.state() == State::NoValue && stroke.value.state() == State::NoValue && !dialog.GetWidth()) return;
  // Collects the objects as they are after the edit, because replacing gradients can put another
  // object in the place of a selected one.
  std::vector<DKVisual*> coloured;
  const std::vector<const DKVisual*> letterLines = vnkPageFindLetterLines(tool_.page(), tool_.selected());
  const bool done = tool_.Edit("Colour", [&](DKPage* page, DKVisual* each) {
    // Lines that belong to letters follow the fill chosen for the text: it goes to their fill if
    // they are filled, otherwise to their stroke. The chosen stroke and width are not applied to
    // them.
    if (fill.value.HasColour() && std::ranges::find(letterLines, each) != letterLines.end()) {
      const bool filled = static_cast<const DKPathObject*>(each)->fill;
      (filled ? dkVisSetFillColour : dkVisSetStrokeColour)(page, each, fill.Get(page), fill.converts());
      coloured.push_back(each);
      return 0;
    }
    if (fill.value.HasColour()) {
      // From here on the returned object has to be used, not the one that was passed in.
      each = dkVisReplaceGradients(page, each);
      dkVisSetFillColour(page, each, fill.Get(page), fill.converts());
    }
    coloured.push_back(each);
    // Colours are set before paints are removed. If a shape has only a fill, and no fill and a red
    // line are chosen, it gets the line first and can then lose the fill; the other way round the
    // fill would stay as its only paint. With None for both, a shape that has both loses its fill
    // and keeps its line.
    if (stroke.value.HasColour()) dkVisSetStrokeColour(page, each, stroke.Get(page), stroke.converts());
    if (fill.value.state() == State::None) removePaint(page, each, true);
    if (stroke.value.state() == State::None) removePaint(page, each, false);
    if (dialog.GetWidth()) dkVisSetLineWidth(page, each, *dialog.GetWidth());
    return 0;
  });
  if (done) tool_.SetSelected(std::move(coloured));
}

void ColourCommands::OnNoFill() {
  removePaint(tool_, "No Fill", true);
}

void ColourCommands::OnNoLine() {
  removePaint(tool_, "No Line", false);
}

void ColourCommands::OnReplace() {
  const ColourPair now = getColours();
  // The fill goes before the line. Without a selection no colour is suggested.
  const ColourValue& known = tool_.selected().empty() ? ColourValue(ColourValue::State::NoValue)
                             : now.fill.HasColour()   ? now.fill
                                                      : now.line;
  replace(known, known);
}

void ColourCommands::replace(const ColourValue& find, const ColourValue& replacement) {
  FindRepColourDlg dialog(find, replacement, dkDocGetPageCount(GetActiveDKDoc()), frame_.GetPageSelection(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  std::size_t count = 0;
  QString leftOut;
  bool gradients = false;
  const auto change = [&](DKPage* page) {
    // Looked at on every page that is changed; once found, the flag stays set for the closing
    // message.
    gradients |= hasGradients(page);
    // The request is made anew for each page, since its colours are obtained for that page.
    return dkPageReplaceColours(page, dialog.GetRequest(page), count);
  };
  const bool done = frame_.GetActiveDocument().EditEachPage("Find/Replace Colour", dialog.pages, change, leftOut);
  // If changes were counted they are reported even when the edit as a whole did not succeed.
  if (!done && !count) return;
  QString result = translated("Changes made: %1").arg(count);
  if (gradients) result += u'\n' + translated("Gradients and patterns keep their colours.");
  if (leftOut.isEmpty()) return showDone(result);
  showMessage(result + u'\n' + leftOut);
}
