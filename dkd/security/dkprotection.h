// The protection that a document gets with its next save, as the user sees and changes it.
//
// Until something is changed here, it is that of the file. The permissions bind those who opened the document without
// the owner's password; whoever offers an action asks for them, the engine itself carries out everything.
#pragma once

#include <cstdint>

#include "global/ichar.h"

struct DKDoc;

/// What the changing permissions allow together.
enum class DKChangesAllowed {
  None,
  Contents,
  Assembly,  ///< of pages; from revision 3 on
  Forms,     ///< filling them in; from revision 3 on
  Comments,  ///< and filling in forms
  Any,
};

/// 0 for an open document, 1 for RC4 with 40 bits, 2 with 128 bits, 4 for RC4 or AES with 128 bits, 5 for AES with 256
/// bits. The revision decides which permissions there are.
int dkDocGetEncryptionVersion(const DKDoc* doc, int* revision = nullptr);
void dkDocSetEncryptionVersion(DKDoc* doc, int version);
bool dkDocIsAES128(const DKDoc* doc);
void dkDocSetAES128(DKDoc* doc, bool aes);  ///< for version 4
bool dkDocGetEncryptMetadata(const DKDoc* doc);
void dkDocSetEncryptMetadata(DKDoc* doc, bool encrypt);

/// The passwords, as far as they are known; empty where none is needed.
istr dkDocGetSaveUserPassword(const DKDoc* doc);
istr dkDocGetSaveOwnerPassword(const DKDoc* doc);
void dkDocSetSaveUserPassword(DKDoc* doc, istrview password);  ///< at most 127 code units count
void dkDocSetSaveOwnerPassword(DKDoc* doc, istrview password);
/// `saved` is what was written of the document, read back. One password opened it; the other goes on being known.
void dkDocKeepPasswords(const DKDoc* doc, DKDoc* saved);

/// Whether nothing is forbidden: the document is open, or was opened or unlocked with the owner's password.
bool dkDocHasOwnerAccess(const DKDoc* doc);
/// Whether this is the owner's password; the right one gives the owner's access.
bool dkDocCheckOwnerPassword(DKDoc* doc, istrview password);
bool dkDocHasEmptyUserPassword(const DKDoc* doc);  ///< the document opens without a password

std::int32_t dkDocGetPermissions(const DKDoc* doc);  ///< bits of DKPermission
bool dkDocGetPrintPermission(const DKDoc* doc, bool* highQuality = nullptr);
void dkDocSetPrintPermission(DKDoc* doc, bool allow, bool highQuality);
bool dkDocGetCopyPermission(const DKDoc* doc);
void dkDocSetCopyPermission(DKDoc* doc, bool allow);
bool dkDocGetAccessibilityPermission(const DKDoc* doc);  ///< that of copying before revision 3
void dkDocSetAccessibilityPermission(DKDoc* doc, bool allow);
DKChangesAllowed dkDocGetChangesAllowed(const DKDoc* doc);
void dkDocSetChangesAllowed(DKDoc* doc, DKChangesAllowed changes);
