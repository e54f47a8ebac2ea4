// Small services of the application that all windows use: folders, versions, what is open.
#pragma once

#include <QString>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "platform/style.h"

struct DKDoc;
class CMainFrame;
class CTalvekSevoDoc;

/// The folder of the program, where the library of an edition lies.
std::string GetProgramFolder();
/// The files that come with the program: beside it, or where packages put them ("../share/dovra").
std::string GetDataFolder();
/// The user's folder for settings and other files of this version; made when it is missing.
std::string GetUserDataFolder();

constexpr char kProductVersion[] = DOVRA_VERSION;
constexpr char kProductName[] = "Dovra";

/// The name of this edition, which settings and folders carry; that of the program unless it is made for another firm.
const QString& GetProductName();
void SetProductName(const QString& name);
/// What titles and messages call the program.
const QString& GetApplicationTitle();
void SetApplicationTitle(const QString& title);

/// The name that notes and saved changes carry; until the user chooses one, that of the account.
QString getUserName();
void setUserName(const QString& name);

/// The colours that the user chose. Setting them applies them.
Looks GetChosenLooks();
void SetChosenLooks(Looks looks);

/// The main window; nullptr before it is made and after it is gone.
CMainFrame* GetMainFrame();
/// Its document, which changes through `Edit` only.
CTalvekSevoDoc& GetActiveDocument();
/// What is open in it, or nullptr.
DKDoc* GetActiveDKDoc();

/// The folder of the file that was last opened, or chosen in a dialog. It is set to a folder, or to that of a file.
QString GetDialogStartFolder();
void SetDialogStartFolder(const QString& path);

/// Shows a text in the status bar; an empty one says that all is ready. At most four texts a second are shown: what
/// must be read belongs into a notice or a message. Returns whether it was shown.
bool SetStatusText(const QString& text);

/// Stands beside a notice and helps: a command by its number, with its caption, or whatever else.
struct NoticeButton {
  NoticeButton(int command);
  NoticeButton(QString caption, std::function<void()> action) : text(std::move(caption)), run(std::move(action)) {}
  QString text;
  std::function<void()> run;
};
/// Says something about the open document, above its pages, until the user has read it or another document comes. Gives
/// a number for `HideNotice`. One that is shown already is not repeated.
int ShowNotice(const QString& text, const std::vector<NoticeButton>& buttons = {});
/// Takes a notice back whose cause is gone. Nothing happens when it isn't there any more.
void HideNotice(int number);
