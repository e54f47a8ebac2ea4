/*
 * Lets the user name two PDF files and what counts in their comparison, and remembers the choice
 * in the profile. The constructor fills both fields from its arguments or the stored paths and
 * then binds the options. OnInitDialog sets the first state of the controls, and later changes of
 * a name or of the kind renew it. OnOK ends the dialog once the files are found and their paths
 * stored.
 */
#include "editor/compare/comparedlg.h"

#include <QAbstractButton>
#include <QFileInfo>
#include <QPushButton>

#include "editor/compare/dropfileedit.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

namespace {

constexpr char kFirst[] = "Compare/File1", kSecond[] = "Compare/File2";

}  // namespace

CompareOptions CompareOptions::Load() {
  const auto read = [](const char* key, bool standard) {
    return profile().value(QStringLiteral("Compare/") + QLatin1String(key), standard).toBool();
  };
  return {read("CompareAppearance", false), read("IgnoreImages", false), read("IgnoreText", false),
          read("IgnoreStyle", false)};
}

CCompareDialog::CCompareDialog(const QString& first, const QString& second, const QString& untitled, QWidget* parent)
    : CDialog("Compare", parent), untitled_(untitled) {
  const auto begin = [this](const char* field, const QString& path, const char* key) {
    Item<CDropPDFEdit>(field)->SetPath(path.isEmpty() ? profile().value(key).toString() : path);
  };
  begin("first", untitled.isEmpty() ? first : untitled, kFirst);
  // The last one was compared with that document only.
  if (!second.isEmpty() || GetFirst() == profile().value(kFirst).toString()) begin("second", second, kSecond);
  Bind("kind.appearance", options_.appearance, "CompareAppearance");
  Bind("ignoreImages", options_.ignoreImages, "IgnoreImages");
  Bind("ignoreText", options_.ignoreText, "IgnoreText");
  Bind("ignoreStyle", options_.ignoreStyle, "IgnoreStyle");
  OnUser("kind", [this] { showOptions(); });
  OnUser("browseFirst", [this] { browse("first"); });
  OnUser("browseSecond", [this] { browse("second"); });
  Item<QPushButton>("ok")->setText(translated("Compare"));
  for (const char* field : {"first", "second"})
    connect(Item<QLineEdit>(field), &QLineEdit::textChanged, this, [this] { showNames(); });
}

void CCompareDialog::OnInitDialog() {
  showOptions();
  // The fields were filled before textChanged was connected, so the button has to get its first
  // state here.
  showNames();
  if (GetSecond().isEmpty()) Item<QLineEdit>("second")->setFocus();
}

void CCompareDialog::showNames() {
  Enable({"ok"}, !Item<QLineEdit>("first")->text().isEmpty() && !Item<QLineEdit>("second")->text().isEmpty());
}

// The other button of the set is checked when this one is not.
void CCompareDialog::showOptions() {
  const bool appearance = Item<QAbstractButton>("kind.appearance")->isChecked();
  if (!appearance) Item<QAbstractButton>("kind.text")->setChecked(true);
  Enable({"ignoreImages", "ignoreText"}, appearance);
  Enable({"ignoreStyle"}, !appearance);
}

void CCompareDialog::browse(const char* field) {
  const QString path = askOpenFile(this, translated("Select PDF file to Compare"), kPdfFilter);
  if (!path.isEmpty()) Item<CDropPDFEdit>(field)->SetPath(path);
}

QString CCompareDialog::GetFirst() const {
  const QString path = Item<CDropPDFEdit>("first")->GetPath();
  // The field holds the name of an untitled document as if it were a path. Turned into an empty
  // string here, it means the open document.
  return path == untitled_ ? QString() : path;
}

QString CCompareDialog::GetSecond() const {
  return Item<CDropPDFEdit>("second")->GetPath();
}

bool CCompareDialog::exists(const char* field) {
  const auto* edit = Item<CDropPDFEdit>(field);
  const QString path = edit->GetPath();
  if (QFileInfo(path).isFile()) return true;
  showMessage(translated("Cannot Compare Files") + QStringLiteral("\n\n") +
              translated("%s\nFile not found\nPlease verify the correct file name was given")
                  .replace(QStringLiteral("%s"), path));
  Item<CDropPDFEdit>(field)->setFocus();
  return false;
}

void CCompareDialog::OnOK() {
  const QString first = GetFirst();
  // An empty first name passes only when there is an untitled document. Without one, exists() runs
  // on the empty path, shows its message and the dialog stays open.
  if ((!first.isEmpty() || untitled_.isEmpty()) && !exists("first")) return;
  if (!exists("second")) return;
  // An untitled document has no path to remember, so the stored first file stays.
  if (!first.isEmpty()) profile().setValue(kFirst, first);
  profile().setValue(kSecond, GetSecond());
  End(Accepted);
}
