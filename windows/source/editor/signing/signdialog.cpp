/*
 * Lets the user pick who signs and how the signature looks, and remembers both. One list,
 * certificates_, holds the remembered files first and then the identities found in the folder and
 * on cards; the combo box has its rows in the same order, so an index counts for both. Remembered
 * entries are just text until OnOK() loads the chosen one, with its password or PIN if needed.
 * GetLook() is for after that, as it needs a valid selection and the picture that OnOK() takes
 * over.
 */
#include "editor/signing/signdialog.h"

#include <QComboBox>
#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>
#include <QPushButton>
#include <algorithm>

#include "dkd/security/dksign.h"
#include "editor/signing/signaturepictures.h"
#include "editor/signing/signingcommands.h"
#include "editor/signing/trustman.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/docsignatures.h"
#include "sevo/document/passworddlg.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

namespace {

constexpr std::ptrdiff_t kMostFiles = 20;
constexpr char kPicture[] = "DigitalSig/SignatureImage";
constexpr char kFilter[] = "Certificates (*.pfx *.p12)";
// Parallel lists of the profile.
constexpr const char* kKeys[] = {"DigitalSig/CertificateFileName", "DigitalSig/Certificate", "DigitalSig/Organisations",
                                 "DigitalSig/StartTimes", "DigitalSig/EndTimes"};

bool isValidNow(const DKIdentity& identity) {
  const DKCertificate certificate = identity.Describe();
  const std::int64_t now = QDateTime::currentSecsSinceEpoch();
  return certificate.from <= now && now <= certificate.to;
}

// Users can add their own.
std::vector<std::string> templates() {
  // The chosen template is kept by its position, and the constructor and GetLook() list the folder
  // separately, so both rely on the same order.
  return vnkListFiles(vnkPathJoin(GetDataFolder(), "sigtemp"), "*.pdf", false);
}

}  // namespace

CreateCertificateDlg::CreateCertificateDlg(QWidget* parent)
    : CDialog("CreateCertificate", parent), name_(getUserName()) {
  Bind("name", name_);
  Bind("password", password);
  Bind("again", again_);
  QPushButton* ok = Item<QPushButton>("ok");
  ok->setText(translated("Create"));
  const auto check = [this, ok] {
    const auto textOf = [this](const char* name) { return Item<QLineEdit>(name)->text(); };
    ok->setEnabled(!textOf("name").trimmed().isEmpty() && !textOf("password").isEmpty() &&
                   textOf("password") == textOf("again"));
  };
  for (const char* each : {"name", "password", "again"})
    connect(Item<QLineEdit>(each), &QLineEdit::textChanged, this, check);
  check();
}

// Each has a file of its own beside the settings, which nobody else may read.
void CreateCertificateDlg::OnOK() {
  const QString folder = QString::fromStdString(GetCertificateFolder());
  QDir().mkpath(folder);
  // Takes the first free number: with own-1.p12 and own-2.p12 there, it is own-3.p12.
  int number = 1;
  do path = folder + QStringLiteral("/own-%1.p12").arg(number++);
  while (QFile::exists(path));
  if (DKIdentity::Create(path.toStdString(), name_.trimmed().toStdString(), password.toStdString()) ||
      !QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner))
    return showErrorMessage(translated("The certificate could not be created."));
  End(Accepted);
}

SignDialog::SignDialog(QWidget* parent) : CDialog("SignDocument", parent) {
  Bind("certificate", current_, "DigitalSig/initCertificateSel");
  // Files must come before personal entries, as add() relies on that when it drops one.
  readRemembered();
  findPersonal();
  fillList();
  for (const std::string& path : templates())
    Item<QComboBox>("appearance")->addItem(translated(QFileInfo(QString::fromStdString(path)).completeBaseName()));
  Bind("appearance", appearance_, "DigitalSig/signatureFileIndex");
  picture_ = profile().value(kPicture).toString();
  fillPictures();
  Item<QPushButton>("ok")->setText(translated("Sign"));
  OnUser("certificate", [this] { showSelected(); });
  OnUser("browse", [this] { browse(); });
  OnUser("create", [this] { create(); });
  OnUser("define", [this] {
    CommandRouter::get().Run(SignaturePictures::kDefine);
    fillPictures();
  });
  item("certificate")->setFocus();
}

SignDialog::~SignDialog() = default;

// The one that was chosen last can be gone.
void SignDialog::OnInitDialog() {
  auto* list = Item<QComboBox>("certificate");
  if (list->currentIndex() < 0) list->setCurrentIndex(0);
  showSelected();
  auto* looks = Item<QComboBox>("appearance");
  if (looks->currentIndex() < 0) looks->setCurrentIndex(0);
}

// What the user has just made is chosen.
void SignDialog::fillPictures() {
  auto* list = Item<QComboBox>("picture");
  const QStringList names = GetSignaturePictures();
  // A name that the box doesn't have yet is new: with A and C in it, and A, B and C now, B is
  // chosen. At the first call the box is empty, so nothing counts as new and the remembered
  // picture stays.
  for (const QString& each : names) {
    if (list->count() > 0 && list->findText(each) < 0) picture_ = each;
  }
  list->clear();
  list->addItems(names);
  list->setCurrentText(picture_);
  Enable({"picture"}, !names.isEmpty());
}

DKSignLook SignDialog::GetLook() const {
  const Certificate& signer = certificates_[static_cast<std::size_t>(current_)];
  // Read once, so that date and time belong to the same moment even around midnight.
  const QDateTime now = QDateTime::currentDateTime();
  const QString date = QLocale().toString(now.date(), QLocale::ShortFormat);
  const QString time = QLocale().toString(now.time(), QLocale::ShortFormat);
  QStringList details{translated("Digitally signed by %1").arg(signer.name)};
  if (!signer.organisation.isEmpty()) details << signer.organisation;
  details << date + u' ' + time;
  DKSignLook look;
  const std::vector<std::string> paths = templates();
  if (appearance_ >= 0 && appearance_ < static_cast<int>(paths.size()))
    look.path = paths[static_cast<std::size_t>(appearance_)];
  if (!picture_.isEmpty()) look.picture = GetSignaturePicturePath(picture_);
  look.details = details.join(u'\n').toStdU16String();
  look.date = date.toStdU16String();
  look.time = time.toStdU16String();
  return look;
}

SignDialog::Certificate SignDialog::describe(const QString& path, std::unique_ptr<DKIdentity> identity) {
  // Taken before the identity is moved into the result. The dates become text, which is how the
  // profile holds them, so validity is checked with the identity itself.
  const DKCertificate certificate = identity->Describe();
  return {path,
          QString::fromStdU16String(certificate.name),
          QString::fromStdU16String(certificate.organisation),
          dateText(certificate.from),
          dateText(certificate.to),
          std::move(identity)};
}

void SignDialog::readRemembered() {
  QStringList lists[std::size(kKeys)];
  for (std::size_t i = 0; i < std::size(kKeys); ++i) lists[i] = profile().value(kKeys[i]).toStringList();
  // The paths set the number of entries; where another list is shorter, the field is empty. The
  // identity stays null until the entry is chosen in OnOK().
  for (qsizetype i = 0; i < lists[0].size(); ++i)
    certificates_.push_back({lists[0][i], lists[1].value(i), lists[2].value(i), lists[3].value(i), lists[4].value(i)});
}

// Passwords are never among it.
void SignDialog::remember() const {
  QStringList lists[std::size(kKeys)];
  for (const Certificate& each : certificates_) {
    // Each new dialog searches for these again, and they have no path to remember.
    if (each.personal) continue;
    // In the order of kKeys. Every entry adds one string to each list, even an empty one, which
    // keeps the lists parallel.
    const QString* fields[] = {&each.path, &each.name, &each.organisation, &each.from, &each.to};
    for (std::size_t i = 0; i < std::size(kKeys); ++i) lists[i] << *fields[i];
  }
  for (std::size_t i = 0; i < std::size(kKeys); ++i) profile().setValue(kKeys[i], lists[i]);
}

void SignDialog::findPersonal() {
  for (const bool onCards : {false, true}) {
    for (auto& identity : onCards ? DKIdentity::FindOnCards() : DKIdentity::FindInFolder(GetCertificateFolder())) {
      // Those that aren't valid now are not offered, while for a remembered file OnOK() asks
      // whether to go on.
      if (!isValidNow(*identity)) continue;
      certificates_.push_back(describe({}, std::move(identity)));
      certificates_.back().personal = true;
    }
  }
}

void SignDialog::fillList() {
  auto* list = Item<QComboBox>("certificate");
  list->clear();
  for (const Certificate& each : certificates_) list->addItem(each.name);
}

void SignDialog::showSelected() {
  const int index = Item<QComboBox>("certificate")->currentIndex();
  // A blank entry stands in when no row is chosen. This is a reference because an entry owns its
  // identity and can't be copied.
  const Certificate none, &shown = index < 0 ? none : certificates_[static_cast<std::size_t>(index)];
  Item<QLabel>("organisation")->setText(shown.organisation);
  Item<QLabel>("from")->setText(shown.from);
  Item<QLabel>("to")->setText(shown.to);
  Enable({"ok", "certificate"}, index >= 0);
  item("why")->setVisible(certificates_.empty());
}

// Tries with a password until it is the right one. False when the user gave up, or has seen what is wrong.
bool SignDialog::open(const char* prompt, const std::function<int(const std::string& password)>& attempt) {
  // Without a password first, so that nobody is asked for one that isn't needed.
  int error = attempt({});
  // VNK_PERMISSION alone leads to another try; other errors end the loop and are reported. The
  // dialog is given how often it was shown before: 0, then 1 after a wrong password.
  for (int i = 0; error == VNK_PERMISSION; ++i) {
    PasswordDlg dialog(i, this);
    dialog.SetTexts({}, translated(prompt));
    if (dialog.DoModal() != Accepted) return false;
    error = attempt(dialog.password.toStdString());
  }
  if (error) showErrorMessage(translated("Signature Loading Error"));
  return !error;
}

bool SignDialog::load(const QString& path, std::unique_ptr<DKIdentity>& identity) {
  // A remembered file can be gone. The message then names its path, and no password is asked for.
  if (!vnkFileExists(path.toStdString())) {
    showMessage(translated("Cannot open certificate file.\nPlease check the file name and try again.") +
                QStringLiteral("\n\n") + path);
    return false;
  }
  return open("A password is required to open this certificate",
              [&](const std::string& password) { return DKIdentity::Load(path.toStdString(), password, identity); });
}

// An empty PIN would count as a wrong one, and cards allow only a few.
bool SignDialog::unlock(DKIdentity& identity) {
  return open("Please enter the PIN of this card", [&](const std::string& pin) {
    // open() starts with an empty PIN. For an identity without keys of its own that is answered as
    // wrong without calling Unlock(), so the question appears and no try is used up. Confirming
    // the question with nothing typed does the same.
    return pin.empty() && !identity.HasOwnKeys() ? VNK_PERMISSION : identity.Unlock(pin);
  });
}

void SignDialog::browse() {
  const QString path = askOpenFileFrom(
      kCertificateFolder, this, translated("Select a certificate file to sign the document with"), translated(kFilter));
  std::unique_ptr<DKIdentity> identity;
  if (!path.isEmpty() && load(path, identity)) add(path, std::move(identity));
}

void SignDialog::create() {
  CreateCertificateDlg dialog(this);
  std::unique_ptr<DKIdentity> identity;
  if (dialog.DoModal() != Accepted) return;
  if (DKIdentity::Load(dialog.path.toStdString(), dialog.password.toStdString(), identity))
    return showErrorMessage(translated("Signature Loading Error"));
  add(dialog.path, std::move(identity));
}

void SignDialog::add(const QString& path, std::unique_ptr<DKIdentity> identity) {
  // A file that is added again moves to the front and isn't listed twice. Personal entries have an
  // empty path and stay.
  std::erase_if(certificates_, [&](const Certificate& each) { return each.path == path; });
  certificates_.insert(certificates_.begin(), describe(path, std::move(identity)));
  const auto personal = std::ranges::find_if(certificates_, &Certificate::personal);
  // The position of the first personal entry is the number of files. When a file joins 20 others
  // it is 21, so the entry at position 20, the file added longest ago, is dropped. Without
  // personal entries find_if gives the end, and the last entry goes.
  if (personal - certificates_.begin() > kMostFiles) certificates_.erase(personal - 1);
  fillList();
  Item<QComboBox>("certificate")->setCurrentIndex(0);
  showSelected();
}

void SignDialog::OnOK() {
  if (current_ < 0) return;
  // A reference, so that a loaded identity stays in the list and a second OK doesn't ask for its
  // password again.
  Certificate& chosen = certificates_[static_cast<std::size_t>(current_)];
  if (!chosen.identity && !load(chosen.path, chosen.identity)) return;
  // Asked before the PIN, so that nobody enters one for a certificate he then decides against.
  if (!isValidNow(*chosen.identity) &&
      !askToGoOn(translated("This certificate is only valid from %1 to %2. Programs will call the signature invalid.")
                     .arg(chosen.from, chosen.to),
                 translated("&Choose Another"), translated("&Sign Anyway")))
    return;
  if (chosen.identity->IsLocked() && !unlock(*chosen.identity)) return;
  // Done here and not in add(), so files added before a cancel are not remembered.
  remember();
  picture_ = Item<QComboBox>("picture")->currentText();
  profile().setValue(kPicture, picture_);
  End(Accepted);
}
