/*
 * Tells and changes how a document is to be protected when it is saved. Settings chosen since
 * opening win over those the file was loaded with, and without either the document counts as
 * unencrypted. Reading works on a temporary copy and changes nothing. The first setter turns that
 * copy into the document's own choice, so whatever isn't set explicitly carries over from the
 * loaded file. Passwords stay optional throughout, as one may be unknown even though the file is
 * open.
 */
#include "dkd/security/dkprotection.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/security/dksecurity.h"

namespace {

constexpr std::size_t kLongestPassword = 127;
constexpr std::int32_t kChangeBits = DK_PERM_MODIFY | DK_PERM_ANNOTATE | DK_PERM_FILL_FORMS | DK_PERM_ASSEMBLE;

DKSecuritySettings settingsOf(const DKDoc* doc) {
  if (doc->saveSecurity) return *doc->saveSecurity;
  DKSecuritySettings settings;
  // Version 0 means no encryption and stays if nothing was loaded. Passwords aren't copied, so
  // that an unset one still reads as not chosen.
  settings.version = 0;
  if (const DKSecurity* loaded = doc->security.get()) {
    settings.version = loaded->version;
    settings.aes128 = loaded->strings == DKCryptMethod::AESV2;
    settings.permissions = loaded->permissions;
    settings.encryptMetadata = loaded->encryptMetadata;
  }
  return settings;
}

// Every setter comes through here, and the document counts as modified even if the new value
// equals the old one.
DKSecuritySettings& change(DKDoc* doc) {
  if (!doc->saveSecurity) doc->saveSecurity = std::make_unique<DKSecuritySettings>(settingsOf(doc));
  dkDocSetModified(doc);
  return *doc->saveSecurity;
}

// Clears `bits`, then sets `allowed`, which should be a part of them; permissions outside stay
// untouched.
void setPermissions(DKDoc* doc, std::int32_t bits, std::int32_t allowed) {
  DKSecuritySettings& settings = change(doc);
  settings.permissions = (settings.permissions & ~bits) | allowed;
}

int revisionOf(const DKDoc* doc) {
  int revision;
  dkDocGetEncryptionVersion(doc, &revision);
  return revision;
}

// The member pointers let one function serve both passwords. A chosen password wins even if it is
// empty; an unknown one also comes back as empty, so the result can't tell the two apart.
istr knownPassword(const DKDoc* doc, std::optional<istr> DKSecuritySettings::*chosen,
                   std::optional<istr> DKSecurity::*loaded) {
  if (doc->saveSecurity && doc->saveSecurity.get()->*chosen) return *(doc->saveSecurity.get()->*chosen);
  return doc->security ? (doc->security.get()->*loaded).value_or(istr()) : istr();
}

}  // namespace

int dkDocGetEncryptionVersion(const DKDoc* doc, int* revision) {
  // Indexed by version: 2 and 3 both give revision 3, and 5 gives 6.
  constexpr int revisions[] = {0, 2, 3, 3, 4, 6};
  const int version = settingsOf(doc).version;
  // A loaded file keeps its own revision until the first setter is called; from then on the table
  // decides.
  if (revision) *revision = doc->saveSecurity || !doc->security ? revisions[version] : doc->security->revision;
  return version;
}

void dkDocSetEncryptionVersion(DKDoc* doc, int version) {
  // Keeps the version inside the table of revisions: 7 becomes 5, and -1 becomes 0.
  change(doc).version = std::clamp(version, 0, 5);
}

bool dkDocIsAES128(const DKDoc* doc) {
  const DKSecuritySettings settings = settingsOf(doc);
  // The flag may stay set under other versions, but it counts only for version 4.
  return settings.version == 4 && settings.aes128;
}
void dkDocSetAES128(DKDoc* doc, bool aes) {
  change(doc).aes128 = aes;
}

bool dkDocGetEncryptMetadata(const DKDoc* doc) {
  const DKSecuritySettings settings = settingsOf(doc);
  return settings.version != 0 && settings.encryptMetadata;
}
void dkDocSetEncryptMetadata(DKDoc* doc, bool encrypt) {
  change(doc).encryptMetadata = encrypt;
}

istr dkDocGetSaveUserPassword(const DKDoc* doc) {
  return knownPassword(doc, &DKSecuritySettings::userPassword, &DKSecurity::userPassword);
}
istr dkDocGetSaveOwnerPassword(const DKDoc* doc) {
  return knownPassword(doc, &DKSecuritySettings::ownerPassword, &DKSecurity::ownerPassword);
}
void dkDocSetSaveUserPassword(DKDoc* doc, istrview password) {
  change(doc).userPassword = istr(password.substr(0, kLongestPassword));
}
void dkDocSetSaveOwnerPassword(DKDoc* doc, istrview password) {
  change(doc).ownerPassword = istr(password.substr(0, kLongestPassword));
}

void dkDocKeepPasswords(const DKDoc* doc, DKDoc* saved) {
  // Fills a gap only: an unencrypted copy, or one whose user password is known, stays as it is.
  // The chosen password goes before the loaded one.
  if (!saved->security || saved->security->userPassword) return;
  if (doc->saveSecurity && doc->saveSecurity->userPassword)
    saved->security->userPassword = doc->saveSecurity->userPassword;
  else if (doc->security)
    saved->security->userPassword = doc->security->userPassword;
}

bool dkDocHasOwnerAccess(const DKDoc* doc) {
  return !doc->security || doc->security->ownerAccess;
}

bool dkDocCheckOwnerPassword(DKDoc* doc, istrview password) {
  // A newly chosen owner password replaces the check against the file. Otherwise any password
  // passes where there is no encryption to guard, or where it is to be removed.
  if (doc->saveSecurity && doc->saveSecurity->ownerPassword) return *doc->saveSecurity->ownerPassword == password;
  return !doc->security || settingsOf(doc).version == 0 || dkSecurityUnlock(*doc->security, doc->id[0], password);
}

bool dkDocHasEmptyUserPassword(const DKDoc* doc) {
  if (doc->saveSecurity && doc->saveSecurity->userPassword) return doc->saveSecurity->userPassword->empty();
  // An unknown password is an unset optional, which never equals an empty string, so it counts as
  // not empty.
  return !doc->security || doc->security->userPassword == istr();
}

std::int32_t dkDocGetPermissions(const DKDoc* doc) {
  return settingsOf(doc).permissions;
}

bool dkDocGetPrintPermission(const DKDoc* doc, bool* highQuality) {
  const std::int32_t bits = dkDocGetPermissions(doc);
  // Below revision 3 the quality isn't restricted separately and is reported as high, even where
  // printing itself is denied.
  if (highQuality) *highQuality = revisionOf(doc) < 3 || (bits & DK_PERM_PRINT_WELL);
  return bits & DK_PERM_PRINT;
}

void dkDocSetPrintPermission(DKDoc* doc, bool allow, bool highQuality) {
  if (allow)
    setPermissions(doc, DK_PERM_PRINT | DK_PERM_PRINT_WELL, DK_PERM_PRINT | (highQuality ? DK_PERM_PRINT_WELL : 0));
  else
    setPermissions(doc, DK_PERM_PRINT, 0);
}

bool dkDocGetCopyPermission(const DKDoc* doc) {
  return dkDocGetPermissions(doc) & DK_PERM_COPY;
}
void dkDocSetCopyPermission(DKDoc* doc, bool allow) {
  setPermissions(doc, DK_PERM_COPY, allow ? DK_PERM_COPY : 0);
}

static std::int32_t accessibilityBit(const DKDoc* doc) {
  // Below revision 3 this is the bit for copying, so setting one of the two permissions there sets
  // the other as well.
  return revisionOf(doc) < 3 ? DK_PERM_COPY : DK_PERM_EXTRACT;
}
bool dkDocGetAccessibilityPermission(const DKDoc* doc) {
  return dkDocGetPermissions(doc) & accessibilityBit(doc);
}
void dkDocSetAccessibilityPermission(DKDoc* doc, bool allow) {
  const std::int32_t bit = accessibilityBit(doc);
  setPermissions(doc, bit, allow ? bit : 0);
}

DKChangesAllowed dkDocGetChangesAllowed(const DKDoc* doc) {
  const std::int32_t bits = dkDocGetPermissions(doc) & kChangeBits;
  // These two levels exist only from revision 3 on. Filling in forms counts as `Forms` with or
  // without assembly, while assembly has to stand alone. Once modifying or annotating is allowed
  // too, the choice below decides.
  if (revisionOf(doc) > 2) {
    if (bits == DK_PERM_ASSEMBLE) return DKChangesAllowed::Assembly;
    if ((bits & ~DK_PERM_ASSEMBLE) == DK_PERM_FILL_FORMS) return DKChangesAllowed::Forms;
  }
  const bool modify = bits & DK_PERM_MODIFY, annotate = bits & DK_PERM_ANNOTATE;
  return modify && annotate ? DKChangesAllowed::Any
         : annotate         ? DKChangesAllowed::Comments
         : modify           ? DKChangesAllowed::Contents
                            : DKChangesAllowed::None;
}

void dkDocSetChangesAllowed(DKDoc* doc, DKChangesAllowed changes) {
  // The value of `DKChangesAllowed` is the index, so the order here has to follow the enumeration.
  constexpr std::int32_t bits[] = {0,
                                   DK_PERM_MODIFY,
                                   DK_PERM_ASSEMBLE,
                                   DK_PERM_FILL_FORMS,
                                   DK_PERM_ANNOTATE,
                                   DK_PERM_MODIFY | DK_PERM_ANNOTATE | DK_PERM_FILL_FORMS | DK_PERM_ASSEMBLE};
  // Revision 2 can't express assembly or forms alone, so asking for them there allows no changes
  // at all.
  const bool known =
      revisionOf(doc) > 2 || (changes != DKChangesAllowed::Assembly && changes != DKChangesAllowed::Forms);
  setPermissions(doc, kChangeBits, known ? bits[static_cast<int>(changes)] : 0);
}
