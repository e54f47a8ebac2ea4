/*
 * Shows how a document is encrypted and writes the user's choices back as one edit. OnInitDialog
 * reads cipher and passwords into the bound members, and showPermissions adds the permissions and
 * keeps a snapshot in shown_. The handlers of the controls go through enableControls, which reads
 * the controls, refits the list of changes and greys what the level or missing owner access rules
 * out. OnOK compares choices() with the snapshot, checks the passwords and only then sets the
 * engine's values inside document_.Edit. Members follow the controls only after Read(), and
 * controls follow the members only after Show().
 */
#include "sevo/document/securitydlg.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkdoc.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "sevo/document/passworddlg.h"
#include "utils/msgbox.h"

namespace {

// The order counts: comparisons such as level_ >= RC4Filter pick groups of levels, and each value
// is an index into kVersions.
enum Level { None, RC4Short, RC4Long, RC4Filter, AES128, AES256 };
// Encryption version of each Level. RC4Filter and AES128 share 4, so dkDocIsAES128 tells them
// apart on reading and dkDocSetAES128 on writing.
constexpr int kVersions[] = {0, 1, 2, 4, 4, 5};

// The text is English and translated when the list is filled. The value becomes the item's data,
// so entries are found by value and not by row.
struct Choice {
  const char* text;
  DKChangesAllowed changes;
};
// What may be changed: revision 2 knows three kinds, later ones four.
constexpr Choice kThreeChoices[] = {{"Content Only", DKChangesAllowed::Contents},
                                    {"Comments & Form-Filling", DKChangesAllowed::Comments},
                                    {"Everything", DKChangesAllowed::Any}};
// Both tables end with Everything, because fillChanges and showPermissions fall back on the last
// row.
constexpr Choice kFourChoices[] = {{"Only Document Assembly", DKChangesAllowed::Assembly},
                                   {"Only Form-Filling & Signing", DKChangesAllowed::Forms},
                                   {"Commenting, Form-Filling & Signing", DKChangesAllowed::Comments},
                                   {"Everything", DKChangesAllowed::Any}};

bool isRevision2(int level) {
  return level == RC4Short;
}

}  // namespace

SecurityDlg::SecurityDlg(CTalvekSevoDoc& document, QWidget* parent)
    : CDialog("Security", parent), document_(document), doc_(document.GetDKDoc()) {
  Bind("level", level_);
  Bind("quality", quality_);
  Bind("open", open_);
  Bind("change", change_);
  Bind("editing", editing_);
  Bind("printing", printing_);
  Bind("copying", copying_);
  Bind("accessibility", accessibility_);
  Bind("metadata", metadata_);
  Bind("unlocking", unlocking_);
  Bind("user", user_);
  Bind("master", master_);
  for (const char* control : {"open", "change"}) {
    OnUser(control, [this] {
      // Read() comes first: it brings the new tick into open_ or change_, which the test needs and
      // which Show() in protect() would otherwise overwrite. A level is needed because OnOK drops
      // both passwords when there is none.
      Read();
      if (level_ == None && (open_ || change_)) protect();
    });
  }
  for (const char* control : {"level", "open", "change", "editing", "printing"})
    OnUser(control, [this] { enableControls(); });
  // Registered after the handlers that enable the fields, since a disabled field takes no focus.
  OnUser("open", [this] { choosePassword("user", open_); });
  OnUser("change", [this] { choosePassword("master", change_); });
  for (const char* field : {"user", "master"}) OnUser(field, [this] { checkPasswords(); });
  connect(Item<QPushButton>("unlock"), &QPushButton::clicked, this, [this] { unlock(); });
}

void SecurityDlg::OnInitDialog() {
  // Taken from the document and not from user_, which can be empty although a password is needed:
  // then its text is simply not known.
  open_ = !dkDocHasEmptyUserPassword(doc_);
  oldUser_ = user_ = QString::fromStdU16String(dkDocGetSaveUserPassword(doc_));
  oldMaster_ = master_ = QString::fromStdU16String(dkDocGetSaveOwnerPassword(doc_));
  // A single password is shown as the user's only, and the master field starts empty, because OnOK
  // refuses two equal passwords. This has to happen before change_ is worked out from master_.
  one_ = !user_.isEmpty() && master_ == user_;
  if (one_) oldMaster_ = master_ = QString();
  change_ = !dkDocHasOwnerAccess(doc_) || !master_.isEmpty();
  const int version = dkDocGetEncryptionVersion(doc_);
  // Version 4 is singled out because a search would stop at the first 4 and take AES128 for
  // RC4Filter. The others follow from their place: version 2 is at index 2, RC4Long, and version 5
  // at index 5, AES256.
  level_ = version == 0 ? None
           : version == 4
               ? (dkDocIsAES128(doc_) ? AES128 : RC4Filter)
               : static_cast<int>(std::find(std::begin(kVersions), std::end(kVersions), version) - kVersions);
  // A version that the table lacks makes the search end at index 6, which is cut to 5 here.
  level_ = std::min<int>(level_, AES256);
  showPermissions();
}

void SecurityDlg::showPermissions() {
  // The list must have its entries before one is chosen below. Without encryption the members keep
  // the defaults from the header.
  fillChanges();
  if (level_ != None) {
    bool highQuality = true;
    // The box means the reverse of the engine's flag: ticked leaves the metadata unencrypted.
    // applyPermissions turns it round again.
    metadata_ = !dkDocGetEncryptMetadata(doc_);
    accessibility_ = dkDocGetAccessibilityPermission(doc_);
    copying_ = dkDocGetCopyPermission(doc_);
    printing_ = dkDocGetPrintPermission(doc_, &highQuality);
    quality_ = highQuality ? 0 : 1;
    unlocking_ = dkDocLockingAllowed(doc_);
    const DKChangesAllowed changes = dkDocGetChangesAllowed(doc_);
    editing_ = changes != DKChangesAllowed::None;
    auto* list = Item<QComboBox>("changes");
    // Other programs offer it for all kinds of files.
    if (changes == DKChangesAllowed::Contents && !isRevision2(level_))
      list->insertItem(0, translated(kThreeChoices[0].text), static_cast<int>(changes));
    // DKChangesAllowed::None is in neither table, so findData gives -1 and the last row is taken;
    // the list is grey then, as editing_ is false.
    const int entry = list->findData(static_cast<int>(changes));
    list->setCurrentIndex(entry >= 0 ? entry : list->count() - 1);
  }
  Show();
  enableControls();
  // Taken last, when the controls and the list have settled, so that only what the user does
  // afterwards counts as a change.
  shown_ = choices();
}

// OnOK closes without writing when this equals shown_, so a setting missing here could be changed
// without effect. The keys are also the ones that applyPermissions asks for.
QVariantMap SecurityDlg::choices() const {
  return {{"level", level_},
          {"quality", quality_},
          {"open", open_},
          {"change", change_},
          {"editing", editing_},
          {"printing", printing_},
          {"changes", Item<QComboBox>("changes")->currentData()},
          {"copying", copying_},
          {"accessibility", accessibility_},
          {"metadata", metadata_},
          {"unlocking", unlocking_},
          {"user", user_},
          {"master", master_}};
}

void SecurityDlg::fillChanges() {
  auto* list = Item<QComboBox>("changes");
  const int revision = isRevision2(level_) ? 2 : 3;
  // Refills only when the revision changes, so going from AES128 to AES256 keeps the chosen row,
  // while going to RC4Short starts again at Everything. offered_ starts at 0, so the first call
  // fills the list.
  if (std::exchange(offered_, revision) == revision) return;
  list->clear();
  const std::span<const Choice> choices = isRevision2(level_) ? std::span<const Choice>(kThreeChoices) : kFourChoices;
  for (const Choice& choice : choices) list->addItem(translated(choice.text), static_cast<int>(choice.changes));
  list->setCurrentIndex(list->count() - 1);
}

// Whoever wants a password wants the best protection; older readers need one of the others.
void SecurityDlg::protect() {
  level_ = AES256;
  Show();
}

void SecurityDlg::enableControls() {
  Read();
  const bool owner = dkDocHasOwnerAccess(doc_) && document_.CheckPermission(DK_PERM_MODIFY);
  const bool on = owner && level_ != None;
  // Needs the level that Read() has just fetched, as the kinds of changes depend on it.
  fillChanges();
  Enable({"unlock"}, !dkDocHasOwnerAccess(doc_));
  Enable({"level"}, owner);
  Enable({"open", "change"}, owner);
  Enable({"editing", "printing", "copying", "unlocking"}, on);
  Enable({"user", "userLabel"}, on && open_);
  Enable({"master", "masterLabel"}, on && change_);
  Enable({"changes"}, on && editing_);
  Enable({"quality"}, on && printing_ && level_ != RC4Short);
  Enable({"accessibility"}, on && level_ != RC4Short);
  Enable({"metadata"}, on && level_ >= RC4Filter);
  checkPasswords();
}

// Who ticks the box types the password next.
void SecurityDlg::choosePassword(const char* field, bool needed) {
  if (!needed) return;
  Item<QLineEdit>(field)->selectAll();
  Item<QLineEdit>(field)->setFocus();
}

// A box that is ticked promises a password. One that the document has and nobody here knows can stay as it is, but for
// levels that make their keys of it: only 256 bits don't.
void SecurityDlg::checkPasswords() {
  Read();
  const bool on = level_ != None && dkDocHasOwnerAccess(doc_);
  // Does two things: it sets the hint in the empty field and tells whether a needed password is
  // missing.
  const auto lacks = [&](const char* field, bool needed, const QString& password, bool unknown) {
    Item<QLineEdit>(field)->setPlaceholderText(unknown ? translated("(unchanged)") : QString());
    return on && needed && password.isEmpty() && !unknown;
  };
  // With an unknown user password and an empty field, AES256 shows "(unchanged)" and lets OK
  // through, while AES128 asks for the password.
  const bool keeps = level_ == AES256 && oldUser_.isEmpty() && !dkDocHasEmptyUserPassword(doc_);
  const bool user = lacks("user", open_, user_, keeps);
  // Without owner access `on` is false, so an unknown master password only gets the hint and
  // doesn't block OK.
  const bool master = lacks("master", change_, master_, oldMaster_.isEmpty() && !dkDocHasOwnerAccess(doc_));
  const char* problem = user     ? "Type the password that opens the document."
                        : master ? "Type the password that is needed to change the security."
                                 : nullptr;
  Item<QLabel>("problem")->setText(problem ? translated(problem) : QString());
  Enable({"ok"}, !problem);
}

void SecurityDlg::unlock() {
  // Asks until the password fits or the user cancels. The right one goes into oldMaster_ too, so
  // OnOK neither has it verified nor writes it again, and the new snapshot keeps unlocking from
  // counting as a change.
  for (int attempt = 0; !dkDocHasOwnerAccess(doc_); ++attempt) {
    PasswordDlg dialog(attempt, this);
    dialog.SetTexts(translated("Master Password"), translated("Enter the password required to change security."));
    if (dialog.DoModal() != Accepted) return;
    if (dkDocCheckOwnerPassword(doc_, dialog.password.toStdU16String())) oldMaster_ = master_ = dialog.password;
  }
  Show();
  enableControls();
  shown_ = choices();
}

// A new password is typed a second time; false when the user gave up.
bool SecurityDlg::verify(const QString& password, const QString& before, const QString& prompt) {
  // Taking a password away or keeping the old one needs no second typing.
  if (password.isEmpty() || password == before) return true;
  for (int attempt = 0;; ++attempt) {
    PasswordDlg dialog(attempt, this);
    dialog.SetTexts(translated("Verify New Password"), prompt);
    if (dialog.DoModal() != Accepted) return false;
    if (dialog.password == password) return true;
  }
}

// Everything is checked before anything is written.
void SecurityDlg::OnOK() {
  if (!dkDocHasOwnerAccess(doc_) || choices() == shown_) return End(Accepted);
  // An unticked box or no encryption means no password, whatever text is left in the field.
  const QString master = level_ != None && change_ ? master_ : QString();
  const QString user = level_ != None && open_ ? user_ : QString();
  if (!user.isEmpty() && user == master) {
    showMessage(translated("Please ensure the two passwords are different to each other."));
    return;
  }
  // From RC4Long on, "abc" with its 3 characters is refused; RC4Short lets it pass. An empty one
  // means no password and isn't measured.
  if (level_ >= RC4Long && !user.isEmpty() && user.size() < 4) {
    showMessage(
        translated("Please choose a User Password longer than 3 characters\n"
                   "or choose a different Security Level."));
    return;
  }
  if (!verify(master, oldMaster_, translated("Enter the password required to change security.")) ||
      !verify(user, oldUser_, translated("Enter the password required to open the document.")))
    return;
  const auto change = [&] {
    dkDocSetEncryptionVersion(doc_, kVersions[level_]);
    if (level_ != None) {
      if (kVersions[level_] == 4) dkDocSetAES128(doc_, level_ == AES128);
      // With a single password oldMaster_ was emptied at the start, so the comparison alone would
      // miss that the owner's has to be written anew; one_ forces it.
      if (master != oldMaster_ || one_) dkDocSetSaveOwnerPassword(doc_, master.toStdU16String());
      // A password that is not known, for the owner's was given, can still be taken away.
      if (user != oldUser_ || (!open_ && !dkDocHasEmptyUserPassword(doc_)))
        dkDocSetSaveUserPassword(doc_, user.toStdU16String());
      applyPermissions();
    }
    dkDocSetModified(doc_);
    return 0;
  };
  if (document_.Edit("Security", DK_PERM_MODIFY, {DocChange::Facts}, change)) End(Accepted);
}

// A file can allow what the window has no words for. That stays as it is, unless the user has chosen something else, or
// the new level has other bits.
void SecurityDlg::applyPermissions() {
  const QVariantMap now = choices();
  const int before = shown_["level"].toInt();
  // From RC4Short to AES256 everything is written, as the permission bits differ. From AES128 to
  // AES256 only the settings that differ from the snapshot are.
  const bool all = before == None || isRevision2(before) != isRevision2(level_);
  const auto chosen = [&](std::initializer_list<const char*> keys) {
    return all || std::ranges::any_of(keys, [&](const char* key) { return now[key] != shown_[key]; });
  };
  if (chosen({"accessibility"})) dkDocSetAccessibilityPermission(doc_, accessibility_);
  if (chosen({"unlocking"})) dkDocSetLockingAllowed(doc_, unlocking_);
  if (chosen({"copying"})) dkDocSetCopyPermission(doc_, copying_);
  if (chosen({"printing", "quality"})) dkDocSetPrintPermission(doc_, printing_, quality_ == 0);
  const int changes = now["changes"].toInt();
  if (chosen({"editing", "changes"}))
    dkDocSetChangesAllowed(doc_, editing_ ? static_cast<DKChangesAllowed>(changes) : DKChangesAllowed::None);
  if (level_ >= RC4Filter) dkDocSetEncryptMetadata(doc_, !metadata_);
}
