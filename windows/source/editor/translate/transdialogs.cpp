/*
 * Asks what part of a document to export for translation and in which format, and which translated
 * file to import and how to fit it in. Bind ties fields to controls, handlers look at the controls
 * or call Read when they need what was just entered, and OnOK checks the values before End accepts
 * them. The caller then takes the answers from the public fields. Both dialogs also show the
 * spelling language and let the user change it.
 */
#include "editor/translate/transdialogs.h"

#include <QAbstractButton>
#include <QCheckBox>
#include <QDesktopServices>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QUrl>

#include "commandnames.h"
#include "dkd/font/dkreplacedict.h"
#include "platform/command.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/prefssheet.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagecontrols.h"
#include "utils/spelllanguage.h"

// Words are parted in this language.
static void showLanguage(CDialog& dialog, CMainFrame& frame) {
  const auto show = [&dialog] {
    dialog.Item<QLabel>("language")->setText(translated(kSpellLanguages[GetSpellLanguageIndex()].name));
  };
  show();
  dialog.OnUser("chooseLanguage", [&frame, show] {
    ShowPreferences(frame, "PrefsSpelling");
    // The language may have been changed in the preferences, so the label is set again.
    show();
  });
}

TransExportDlg::TransExportDlg(CMainFrame& frame, bool story)
    : CDialog("TransExport", &frame),
      current_(frame.GetSevoView().GetCurrentPage()),
      pageCount_(dkDocGetPageCount(GetActiveDKDoc())),
      include_(story ? Story : All),
      from_(current_ + 1),
      to_(pageCount_) {
  Bind("include", include_);
  Bind("from", from_);
  Bind("to", to_);
  Bind("format", format_);
  Bind("marked", markedOnly);
  limitPageNumber(*this, "from", nullptr, pageCount_);
  limitPageNumber(*this, "to", "count", pageCount_);
  Enable({"include.story"}, story);
  for (const char* number : {"from", "to"}) {
    OnUser(number, [this] {
      // Read has to come first, or Show would write the old number over the one just typed.
      // include_ is set after it, because Read would bring back the choice that the buttons still
      // show.
      Read();
      include_ = Pages;
      Show();
    });
  }
  OnUser("filters", [] {
    QDesktopServices::openUrl(QUrl::fromLocalFile(QString::fromStdString(GetDataFolder() + "/translation")));
  });
  showLanguage(*this, frame);
}

void TransExportDlg::OnOK() {
  if (include_ == Pages && from_ > to_) return void(showMessage(translated("Please enter a valid page range")));
  wholeStory = include_ == Story;
  isXML = format_ == 1;
  // The fields count pages from 1 and the results from 0: pages 3 to 5 give 2 and 4. Current gives
  // its own index twice. Story spans the whole document just as All does, and only wholeStory
  // tells them apart.
  first = include_ == Current ? current_ : include_ == Pages ? from_ - 1 : 0;
  last = include_ == Current ? current_ : include_ == Pages ? to_ - 1 : pageCount_ - 1;
  End(Accepted);
}

CTransImport::CTransImport(CMainFrame& frame, const QString& title,
                           std::function<QString(const QString& file)> describe)
    : CDialog("TransImport", &frame), describe_(std::move(describe)) {
  setWindowTitle(title);
  Bind("file", file);
  Bind("fit", fit);
  Bind("spacing", resetSpacing);
  const auto enable = [this] { Enable({"fitting"}, Item<QCheckBox>("fit")->isChecked()); };
  OnUser("fit", enable);
  OnUser("fitting", [this] { Q_EMIT GetWishes().AskFitting(fitting, this); });
  OnUser("browse", [this] { browse(); });
  // Inside the constructor the parameter describe hides the method, hence this->. The parameter
  // itself has been moved into describe_ and is no longer usable.
  OnUser("file", [this] { this->describe(); });
  showLanguage(*this, frame);
  const auto count = [this] {
    Item<QLabel>("substitutions")->setText(QString::number(dkReplaceDictGet(GetActiveDKDoc()).size()));
  };
  count();
  OnUser("fonts", [count] {
    CommandRouter::get().Run(Cmd::FontSubstitutions);
    count();
  });
}

void CTransImport::OnInitDialog() {
  Enable({"fitting"}, fit);
  Item<QLabel>("changed")->setWordWrap(true);
  describe();
}

void CTransImport::describe() {
  const QString path = Item<QLineEdit>("file")->text();
  // describe_ is asked only about a file that exists. A path typed halfway gives an empty text,
  // which hides the label.
  const QString text = QFileInfo(path).isFile() ? describe_(path) : QString();
  Item<QLabel>("changed")->setText(text);
  Item<QLabel>("changed")->setVisible(!text.isEmpty());
}

void CTransImport::browse() {
  const QString chosen = askOpenFile(this, translated("Select XML or text translation to import"),
                                     "Translations (*.txt *.xml);;Text (*.txt);;XML (*.xml);;All Files (*)");
  if (chosen.isEmpty()) return;
  Item<QLineEdit>("file")->setText(chosen);
  describe();
}

void CTransImport::OnOK() {
  if (file.isEmpty()) return void(showMessage(translated("Please choose a translated file to import")));
  if (!QFileInfo(file).isFile())
    return void(showMessage(translated("%1\nFile not found\nPlease verify the correct file name was given").arg(file)));
  End(Accepted);
}
