#include "editor/comments/commentcommands.h"

#include <QDir>
#include <QMenu>
#include <QTimer>

#include "dkd/document/dksettings.h"
#include "dkd/form/dkstamp.h"
#include "editor/comments/annotmaster.h"
#include "editor/comments/commentspane.h"
#include "editor/comments/commenttool.h"
#include "editor/comments/notewnd.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"

namespace {

constexpr int kStamps = 4600, kUserStamps = 20000, kStampTool = 3432, kPreferences = 3185;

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
  CommandRange(kStamps, kStamps + static_cast<int>(dkStampGetAll().size()) - 1, nullptr, &Me::OnStamp,
               &Me::OnUpdateStamp);
  Command(kUserStamps, nullptr, &Me::OnStampFolder, &Me::OnUpdateStampFolder);
  // The menus are made when all commands are known.
  QTimer::singleShot(0, &frame, [this] {
    if (QMenu* menu = frame_.PopupMenu("stamps"))
      QObject::connect(menu, &QMenu::aboutToShow, menu, [this, menu] { addUserStamps(*menu); });
  });
}

void CommentCommands::takeStamp(std::string_view name) {
  master_.stamp = name;
  CommandRouter::get().Run(kStampTool);
}

void CommentCommands::OnStamp(int id) {
  takeStamp(dkStampGetAll()[static_cast<std::size_t>(id - kStamps)].name);
}

void CommentCommands::OnUpdateStamp(CCmdUI& ui) {
  ui.Enable(master_.MayChange());
  ui.SetCheck(master_.stamp == dkStampGetAll()[static_cast<std::size_t>(ui.m_nID - kStamps)].name);
}

void CommentCommands::OnStampFolder() {
  CommandRouter::get().Run(kPreferences);
}

void CommentCommands::OnUpdateStampFolder(CCmdUI& ui) {
  ui.SetVisible(userStamps().isEmpty());
}

// They stand where else the user is asked for their folder.
void CommentCommands::addUserStamps(QMenu& menu) {
  for (QAction* each : menu.actions()) {
    if (each->property("userStamp").toBool()) delete each;
  }
  for (const QString& name : userStamps()) {
    QAction* action = menu.addAction(QString(name).replace(u'&', QStringLiteral("&&")));
    action->setProperty("userStamp", true);
    action->setCheckable(true);
    action->setChecked(master_.stamp == name.toStdString());
    action->setEnabled(master_.MayChange());
    QObject::connect(action, &QAction::triggered, &menu, [this, name] { takeStamp(name.toStdString()); });
  }
}

void AddComments(CMainFrame& frame) {
  auto* master = new CAnnotMaster(frame);
  frame.AddPane(new CommentsPane(frame, *master), 4479);
  using Tool = CommentTool;
  CommentTool& tool =
      frame.AddTool({Tool::Note, Tool::Square, Tool::Ellipse, Tool::Polygon, Tool::Scribble, Tool::Line, Tool::Stamp},
                    std::make_unique<CommentTool>(frame, *master));
  frame.GetSevoView().GetHand().SetSelector(&tool);
  new NoteWindows(frame, *master);
  frame.AddCommands(std::make_unique<CommentCommands>(frame, *master));
}
