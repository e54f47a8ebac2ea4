/*
 * Lets the user turn marked text into highlights and other marks, pick stamps, and act on existing
 * highlights. Each mark command first asks getMarks what already lies on the marked text, so the
 * same command adds or removes. Stamp commands store a name in the annotation master and then
 * start the stamp tool. The update handlers work out their state afresh from the view, the
 * selection and the stamp folder. AddComments has to make the master first, because the pane, the
 * tool, the windows and these commands all take a reference to it.
 */
#include "editor/comments/commentcommands.h"

#include <QDir>
#include <QMenu>
#include <QTimer>

#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dksettings.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "editor/comments/annotmaster.h"
#include "editor/comments/commentspane.h"
#include "editor/comments/commenttool.h"
#include "editor/comments/notewnd.h"
#include "editor/comments/textboxeditor.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/prefssheet.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

// What marked text can become.
constexpr struct Mark {
  int command;
  const char *subtype, *step;
} kMarks[] = {{Cmd::HighlightText, "Highlight", "Add Highlight"},
              {Cmd::UnderlineAsComment, "Underline", "Add Underline"},
              {Cmd::StrikeOutAsComment, "StrikeOut", "Add Strikethrough"}};

// The result of the search is used without a test, so `command` must be one of kMarks. OnMark and
// OnUpdateMark keep to this, as the constructor registers them for just those commands.
const Mark& markOf(int command) {
  return *std::ranges::find(kMarks, command, &Mark::command);
}

// Reads the folder at each call, so files added meanwhile are found. Only the last suffix is cut
// off: "Paid.v2.pdf" becomes "Paid.v2".
QStringList userStamps() {
  QStringList names;
  const QDir folder(QString::fromStdString(dkSettings().userStampFolder));
  for (const QFileInfo& file : folder.entryInfoList({"*.pdf"}, QDir::Files, QDir::Name | QDir::IgnoreCase))
    names << file.completeBaseName();
  return names;
}

}  // namespace

CommentCommands::CommentCommands(CMainFrame& frame, CAnnotMaster& master) : frame_(frame), master_(master) {
  using Me = CommentCommands;
  // The command ids of the standard stamps run on from Cmd::Approved in the order of
  // dkStampGetAll. OnStamp and OnUpdateStamp subtract Cmd::Approved to get the index back, so both
  // orders must stay the same.
  CommandRange(Cmd::Approved, Cmd::Approved + static_cast<int>(dkStampGetAll().size()) - 1, &Me::OnStamp,
               &Me::OnUpdateStamp);
  Command(Cmd::SetSourceFolder, &Me::OnStampFolder, &Me::OnUpdateStampFolder);
  for (const Mark& mark : kMarks) CommandRange(mark.command, mark.command, &Me::OnMark, &Me::OnUpdateMark);
  Command(Cmd::RemoveHighlight, &Me::OnRemoveHighlights, &Me::OnUpdateHighlights);
  Command(Cmd::HighlightOptions, &Me::OnHighlightOptions, &Me::OnUpdateHighlights);
  Command(Cmd::HighlightNotes, &Me::OnHighlightNotes, &Me::OnUpdateHighlights);
  // The menus are made when all commands are known.
  QTimer::singleShot(0, &frame, [this] {
    if (QMenu* menu = frame_.PopupMenu("stamps"))
      QObject::connect(menu, &QMenu::aboutToShow, menu, [this, menu] { addUserStamps(*menu); });
  });
}

// ---- Marked text

// Lines can touch those beside them.
static bool covers(const Quad& a, const Quad& b) {
  Rect common;
  const Rect one = rectFromQuad(a), other = rectFromQuad(b);
  return rectIntersect(common, one, other) && common.height() > std::min(one.height(), other.height()) / 2;
}

std::vector<Comment> CommentCommands::getMarks(const char* subtype,
                                               const std::map<int, std::vector<Quad>>& places) const {
  const DKName kind = dkNameCreate(subtype);
  std::vector<Comment> found;
  for (const auto& [number, marked] : places) {
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), number);
    // A page that can't be had is null and is passed over here.
    for (int i = 0; page && i < dkPageGetAnnotCount(page); ++i) {
      DKDict* annot = dkPageGetAnnot(page, i);
      if (!annot || !dkDictGet(annot, DKN.Subtype).isName(kind)) continue;
      const std::vector<Quad> quads = dkAnnotGetMarkedQuads(annot);
      const bool hit = std::ranges::any_of(quads, [&](const Quad& quad) {
        return std::ranges::any_of(marked, [&](const Quad& line) { return covers(quad, line); });
      });
      if (hit) found.push_back({number, annot});
    }
  }
  return found;
}

std::vector<Comment> CommentCommands::getMarks(const char* subtype) const {
  return getMarks(subtype, frame_.GetSevoView().GetMarkedText().places);
}

// Those of marked text, or the one around the caret.
std::vector<Comment> CommentCommands::getHighlights() const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  // A copy, so that the caret's place can be added without changing what is marked.
  std::map<int, std::vector<Quad>> places = view.GetMarkedText().places;
  const QRect caret = view.GetSubject();
  if (Point at; places.empty() && !caret.isEmpty()) {
    const int page = view.PointToPageSpace(view.viewport()->mapFromGlobal(caret.center()), at);
    // The caret becomes a square of one point. Inside a highlight it passes the test in covers,
    // which measures by the lower box: an overlap of 1 is more than 1 / 2.
    if (page >= 0) places[page] = {quadFromRect({.top = at.y + 1, .left = at.x, .bottom = at.y, .right = at.x + 1})};
  }
  return getMarks("Highlight", places);
}

// One for each page, and one step for all of them. Text that has such a mark loses it.
void CommentCommands::OnMark(int id) {
  const Mark& mark = markOf(id);
  // One mark found is enough to make this a removal, even if other marked lines have none.
  const std::vector<Comment> known = getMarks(mark.subtype);
  if (!known.empty()) return void(master_.Delete(known));
  // Only a new mark carries the user's name, so the removal above is done without asking for this.
  if (!CAnnotMaster::KnowsUserName()) return;
  const char* step = mark.step;
  for (auto& [page, quads] : frame_.GetSevoView().GetMarkedText().places) {
    DKNewComment comment;
    comment.subtype = dkNameCreate(mark.subtype);
    comment.quads = std::move(quads);
    if (!master_.Add(step, page, std::move(comment))) return;
    // Only the first page names the step; the others pass null and join it. Three pages give "Add
    // Highlight", null, null. A failure ends the loop, so later pages get no mark.
    step = nullptr;
  }
}

void CommentCommands::OnRemoveHighlights() {
  master_.Delete(getHighlights());
}

void CommentCommands::OnHighlightOptions() {
  for (const Comment& each : getHighlights()) master_.ShowProperties(each);
}

void CommentCommands::OnHighlightNotes() {
  for (const Comment& each : getHighlights()) Q_EMIT master_.OpenNote(each);
}

void CommentCommands::OnUpdateMark(CCmdUI& ui) {
  const bool known = !getMarks(markOf(ui.m_nID).subtype).empty();
  if (ui.m_nID == Cmd::HighlightText) ui.SetText(translated(known ? "Remove &Highlight" : "&Highlight Text"));
  ui.SetCheck(known);
  ui.Enable(master_.MayChange() && !frame_.GetSevoView().GetMarkedText().places.empty());
}

void CommentCommands::OnUpdateHighlights(CCmdUI& ui) {
  // Opening notes changes nothing, so it stays possible where comments may not be changed.
  ui.Enable((ui.m_nID == Cmd::HighlightNotes || master_.MayChange()) && !getHighlights().empty());
}

// ---- Stamps

void CommentCommands::takeStamp(std::string_view name) {
  // Set before the tool starts, so that the tool finds the new name.
  master_.stamp = name;
  CommandRouter::get().Run(Cmd::StampTool);
}

std::string CommentCommands::currentStamp() const {
  const Comment& selected = master_.GetSelected();
  const bool stamp = selected && dkDictGet(selected.annot, DKN.Subtype).isName(DKN.Stamp);
  const DKName name = stamp ? dkDictGetName(selected.annot, DKN.Name) : nullptr;
  // A selected stamp without a name falls back to the master's stamp as well.
  return name ? std::string(name->view()) : master_.stamp;
}

void CommentCommands::OnStamp(int id) {
  takeStamp(dkStampGetAll()[static_cast<std::size_t>(id - Cmd::Approved)].name);
}

void CommentCommands::OnUpdateStamp(CCmdUI& ui) {
  ui.Enable(master_.MayChange());
  // Compares addresses within the table. A name that is not in it gives null, and no standard
  // stamp is checked.
  ui.SetCheck(dkStampFind(currentStamp()) == &dkStampGetAll()[static_cast<std::size_t>(ui.m_nID - Cmd::Approved)]);
}

// Whoever wanted a stamp goes on with the first of the folder.
void CommentCommands::OnStampFolder() {
  if (CommandRouter::get().IsEnabled(Cmd::Preferences)) ShowPreferences(*GetMainFrame(), "PrefsEditing");
  // Read after the preferences, so that a folder chosen there counts at once.
  if (const QStringList stamps = userStamps(); !stamps.isEmpty() && master_.MayChange())
    takeStamp(stamps.constFirst().toStdString());
}

void CommentCommands::OnUpdateStampFolder(CCmdUI& ui) {
  // The command only leads to choosing a folder. Once that holds stamps, the entries from
  // addUserStamps take its place.
  ui.SetVisible(userStamps().isEmpty());
}

// They stand where else the user is asked for their folder.
void CommentCommands::addUserStamps(QMenu& menu) {
  // The loop runs over a copy of the list, so deleting an action does not disturb it. The property
  // tells the entries made here from the fixed ones, which stay.
  for (QAction* each : menu.actions()) {
    if (each->property("userStamp").toBool()) delete each;
  }
  for (const QString& name : userStamps()) {
    // A single ampersand would mark a shortcut letter, so "R&D" is passed as "R&&D". The action's
    // handler keeps the plain name.
    QAction* action = menu.addAction(QString(name).replace(u'&', QStringLiteral("&&")));
    action->setProperty("userStamp", true);
    action->setCheckable(true);
    action->setChecked(currentStamp() == name.toStdString());
    action->setEnabled(master_.MayChange());
    QObject::connect(action, &QAction::triggered, &menu, [this, name] { takeStamp(name.toStdString()); });
  }
}

void AddComments(CMainFrame& frame) {
  auto* master = new CAnnotMaster(frame);
  frame.AddPane(new CommentsPane(frame, *master), Cmd::Comments);
  using Tool = CommentTool;
  // One tool object serves all these commands, and the frame takes ownership of it. The reference
  // is kept for the hand, which uses the same object as its selector.
  CommentTool& tool = frame.AddTool({{Cmd::StickyNoteTool, Tool::Note},
                                     {Cmd::NoteRectangleTool, Tool::Square},
                                     {Cmd::NoteEllipseTool, Tool::Ellipse},
                                     {Cmd::NotePolygonTool, Tool::Polygon},
                                     {Cmd::NoteScribbleTool, Tool::Scribble},
                                     {Cmd::NoteLineTool, Tool::Line},
                                     {Cmd::StampTool, Tool::Stamp},
                                     {Cmd::TextBoxTool, Tool::TextBox}},
                                    std::make_unique<CommentTool>(frame, *master));
  frame.GetSevoView().GetHand().SetSelector(&tool);
  new NoteWindows(frame, *master);
  new TextBoxEditor(frame, *master);
  frame.AddCommands(std::make_unique<CommentCommands>(frame, *master));
}
