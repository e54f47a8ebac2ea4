// What a user chooses for a document is written, and what is not known of its old protection stays.
#include <gtest/gtest.h>

#include <cstdlib>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dkcrypto.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// The page content of the plain file that the fixture builds. ExpectContent compares a decoded
// stream with it byte for byte, so a wrong key, a lost filter or a stream left encrypted shows up
// as other bytes even where decoding itself reports no error.
constexpr char kContent[] = "0 0 10 10 re f";

// Gives each test a folder of its own with an unprotected one-page file. Encrypted has qpdf
// protect such a file, the test opens and saves it as out_, and then Describe asks qpdf about out_
// while ExpectContent reads it with this library. Both readings are needed, since a mistake made
// alike in writing and reading would show only in the other program.
class Protection : public testing::Test {
 protected:
  // What qpdf says of a file that it opened with a password, or what it complains about.
  std::string Describe(const std::string& password) const {
    // The password and the paths stand between single quotes of a shell command, so none of them
    // may contain one. Output and errors go to the same file, which the next command overwrites.
    const std::string start = "qpdf --password='" + password + "' ",
                      end = " '" + out_ + "' > '" + folder_.file("said") + "' 2>&1";
    // The check runs first, so that its complaints can still be read for the failure message. The
    // second command then replaces them, and what is returned is the description of the encryption
    // alone.
    EXPECT_EQ(std::system((start + "--check" + end).c_str()), 0)
        << password << ": " << readWholeFile(folder_.file("said"));
    EXPECT_EQ(std::system((start + "--show-encryption" + end).c_str()), 0);
    return readWholeFile(folder_.file("said"));
  }

  // A failure is reported without ending the test, because gtest's ASSERT macros can't be used in
  // a function that returns a value. The pointer may then be null, which ExpectContent looks for
  // before it goes on.
  std::unique_ptr<DKDoc> Open(const std::string& path, istrview password) const {
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpen(path, password, doc), 0) << istrtoUTF8(password) << ": " << vnkErrorMessage();
    return doc;
  }

  // Opens the saved file anew instead of looking at the document in memory, so the password really
  // has to lead to the key, and the key to the content.
  void ExpectContent(istrview password) const {
    const std::unique_ptr<DKDoc> doc = Open(out_, password);
    if (!doc) return;
    DKStreamData data;
    EXPECT_EQ(dkStreamDecode(dkDictGet(dkDocGetPage(doc.get(), 0)->dict, DKN.Contents).asStream(), data), 0);
    EXPECT_EQ(data.bytes, kContent);
  }

  std::string Encrypted(const std::string& kind) const { return Encrypted(plain_, kind); }
  // The passwords are "user" and "owner" in that order, and kind follows as qpdf's key length with
  // its options, such as "128 --use-aes=y". The result has one name, so a second call replaces the
  // file of the first. qpdf writes RC4 only if weak cryptography is allowed explicitly.
  std::string Encrypted(const std::string& plain, const std::string& kind) const {
    const std::string path = folder_.file("encrypted.pdf");
    const std::string command =
        "qpdf --allow-weak-crypto --encrypt user owner " + kind + " -- '" + plain + "' '" + path + "' 2>/dev/null";
    EXPECT_EQ(std::system(command.c_str()), 0);
    return path;
  }

  // The only stream of the file has to be an attached one.
  std::string AttachmentsOnly(const std::string& plain, const std::string& kind) const {
    std::string file = readWholeFile(Encrypted(plain, kind));
    // Offsets in the cross-reference table hold only if both replacements together keep the
    // length. The first takes away 20 characters, and the second puts 45 in place of 25, two of
    // them blanks. An ASSERT in here leaves this lambda only, so the caller goes on.
    const auto replace = [&file](std::string_view old, std::string_view text) {
      const std::size_t at = file.find(old);
      ASSERT_NE(at, std::string::npos) << old;
      file.replace(at, old.size(), text);
    };
    replace("/AuthEvent /DocOpen ", "");  // the length stays
    replace("/StmF /StdCF /StrF /StdCF", "/StmF /Identity /StrF /Identity /EFF /StdCF  ");
    return folder_.write("attachments.pdf", file);
  }

  // The order of declaration matters: plain_ and out_ are initialised from folder_, which
  // therefore has to stand before them.
  const TempFolder folder_;
  const std::string plain_ = folder_.write("plain.pdf", PdfBuilder::Page(kContent).File()),
                    out_ = folder_.file("out.pdf");
};

// These are qpdf's ways to write revisions 2, 3, 4, 5 and 6 of the standard handler. Loops over
// them cover RC4 with short and long keys, AES with 128 bits, and both kinds of AES with 256 bits.
constexpr const char* kKinds[] = {"40", "128 --use-aes=n", "128 --use-aes=y", "256 --force-R5", "256"};

}  // namespace

TEST_F(Protection, NewSettingsAreWritten) {
  // The version that is set isn't the revision that qpdf names: 1 becomes R = 2, and 5 becomes R =
  // 6. An empty method is found in whatever qpdf says, so versions 1 and 2 are judged by their
  // revision. Version 4 appears twice because only there the AES flag chooses between two ciphers.
  const struct {
    int version;
    bool aes;
    const char *revision, *method;
  } cases[] = {{1, false, "R = 2", ""},
               {2, false, "R = 3", ""},
               {4, false, "R = 4", "stream encryption method: RC4"},
               {4, true, "R = 4", "stream encryption method: AESv2"},
               {5, true, "R = 6", "stream encryption method: AESv3"}};
  for (const auto& c : cases) {
    const std::unique_ptr<DKDoc> doc = Open(plain_, {});
    EXPECT_TRUE(dkDocHasOwnerAccess(doc.get()) && dkDocHasEmptyUserPassword(doc.get()));
    dkDocSetEncryptionVersion(doc.get(), c.version);
    dkDocSetAES128(doc.get(), c.aes);
    dkDocSetSaveUserPassword(doc.get(), u"user");
    dkDocSetSaveOwnerPassword(doc.get(), u"gr\u00fcn");
    dkDocSetPrintPermission(doc.get(), false, false);
    dkDocSetChangesAllowed(doc.get(), DKChangesAllowed::Comments);
    ASSERT_EQ(dkDocSave(doc.get(), out_), 0);
    const std::string said = Describe("user");
    for (const char* line :
         {c.revision, c.method, "User password = user", "print low resolution: not allowed",
          "modify annotations: allowed", "modify other: not allowed", "extract for any purpose: allowed"})
      EXPECT_NE(said.find(line), std::string::npos) << c.revision << ": no '" << line << "' in\n" << said;
    ExpectContent(u"user");
    ExpectContent(u"gr\u00fcn");
    // This copy is opened with the user's password, so it has no owner access at first. The wrong
    // owner password is tried before the right one, and the last line shows that a successful
    // check raises the access of a document that is already open.
    const std::unique_ptr<DKDoc> saved = Open(out_, u"user");
    EXPECT_FALSE(dkDocHasOwnerAccess(saved.get()));
    EXPECT_FALSE(dkDocGetPrintPermission(saved.get()));
    EXPECT_EQ(dkDocGetChangesAllowed(saved.get()), DKChangesAllowed::Comments);
    EXPECT_EQ(dkDocGetEncryptionVersion(saved.get()), c.version);
    EXPECT_FALSE(dkDocCheckOwnerPassword(saved.get(), u"green"));
    EXPECT_TRUE(dkDocCheckOwnerPassword(saved.get(), u"gr\u00fcn"));
    EXPECT_TRUE(dkDocHasOwnerAccess(saved.get()));
  }
}

// The caller names only the password that it opened with, and yet both have to open the result. So
// a save after a mere change of permissions has to carry over what it can't work out itself. The
// owner's password is used for qpdf's description, whichever one opened the document.
TEST_F(Protection, NewPermissionsKeepBothPasswords) {
  for (const char* kind : kKinds) {
    for (const istrview password : {u"user", u"owner"}) {
      const std::unique_ptr<DKDoc> doc = Open(Encrypted(kind), password);
      dkDocSetCopyPermission(doc.get(), false);
      ASSERT_EQ(dkDocSave(doc.get(), out_), 0) << kind << ": " << vnkErrorMessage();
      EXPECT_NE(Describe("owner").find("extract for any purpose: not allowed"), std::string::npos) << kind;
      ExpectContent(u"user");
      ExpectContent(u"owner");
    }
  }
}

TEST_F(Protection, ANewOwnerPasswordDoesNotLockTheUsersOut) {
  for (const char* kind : kKinds) {
    const std::unique_ptr<DKDoc> doc = Open(Encrypted(kind), u"owner");
    dkDocSetSaveOwnerPassword(doc.get(), u"boss");
    // This has to work for the 256-bit kinds too, although the owner's password doesn't reveal the
    // users' one there. The cipher stays as it was, so nobody has to be asked. The old owner
    // password must then fail with VNK_MISMATCH, or the new one would only have been added.
    ASSERT_EQ(dkDocSave(doc.get(), out_), 0) << kind << ": " << vnkErrorMessage();
    Describe("boss");
    ExpectContent(u"user");
    std::unique_ptr<DKDoc> saved;
    EXPECT_EQ(dkDocOpen(out_, u"owner", saved), VNK_MISMATCH) << kind;
  }
}

TEST_F(Protection, AnotherCipherKeepsWhatIsKnownAndAsksForTheRest) {
  for (const char* kind : kKinds) {
    for (const int version : {1, 2, 4, 5}) {
      // With the older kinds the owner's password leads to the users' one, so another cipher can
      // be set up without a question. With 256 bits it doesn't, and the save is refused until the
      // users' password is given. Version 5 is left out for these, as it would be no change of
      // cipher.
      const bool aes256 = std::string_view(kind).starts_with("256");
      if (aes256 && version == 5) continue;
      const std::unique_ptr<DKDoc> doc = Open(Encrypted(kind), u"owner");
      dkDocSetEncryptionVersion(doc.get(), version);
      if (aes256) {
        EXPECT_EQ(dkDocSave(doc.get(), out_), VNK_PERMISSION) << "nothing tells the users' password";
        dkDocSetSaveUserPassword(doc.get(), u"user");
      }
      ASSERT_EQ(dkDocSave(doc.get(), out_), 0) << kind << ": " << vnkErrorMessage();
      Describe("owner");
      ExpectContent(u"user");
      ExpectContent(u"owner");
    }
    // Opened as a user, the owner's password is unknown with each kind, so new protection can't be
    // written. The same document is then saved with version 0, which takes the protection off and
    // needs no password. That second save also shows that a refused one leaves the document
    // usable.
    const std::unique_ptr<DKDoc> doc = Open(Encrypted(kind), u"user");
    dkDocSetSaveUserPassword(doc.get(), u"mine");
    EXPECT_EQ(dkDocSave(doc.get(), out_), VNK_PERMISSION) << "the owner's password is not known";
    dkDocSetEncryptionVersion(doc.get(), 0);
    ASSERT_EQ(dkDocSave(doc.get(), out_), 0);
    EXPECT_NE(Describe("").find("File is not encrypted"), std::string::npos);
    ExpectContent({});
  }
}

TEST_F(Protection, PermissionsThatWereChangedInTheFileDoNotCount) {
  const std::string path = Encrypted("256 --print=none");
  std::string bytes = readWholeFile(path);
  const std::size_t at = bytes.find("/P -");
  ASSERT_NE(at, std::string::npos);
  // The search starts behind "/P -", which is four characters, and so finds the blank after the
  // digits. The new text is five characters and gets as many blanks as are missing, which keeps
  // the offsets of the file. As a set of bits, -4 has all but the lowest two and would allow
  // printing; files with 256-bit keys also keep their permissions encrypted, and those have to
  // win.
  const std::size_t end = bytes.find(' ', at + 4);
  bytes.replace(at, end - at, "/P -4" + std::string(end - at - 5, ' '));
  const std::unique_ptr<DKDoc> doc = Open(folder_.write("forged.pdf", bytes), u"user");
  EXPECT_FALSE(dkDocGetPrintPermission(doc.get()));
}

TEST_F(Protection, OldFilesAllowWhatGoesWithTheirFewPermissions) {
  const std::unique_ptr<DKDoc> doc = Open(Encrypted("40 --modify=n --annotate=y --print=y --extract=n"), u"user");
  // Clearing the bits in memory makes a revision 2 file that doesn't set what this revision has no
  // separate bits for. Good printing then goes with printing and filling in with annotating, which
  // are both "y" here, while assembling goes with modifying, which is "n".
  doc->security->permissions &= ~(DK_PERM_PRINT_WELL | DK_PERM_FILL_FORMS);  // as some writers have it
  EXPECT_TRUE(dkDocIsAllowed(doc.get(), DK_PERM_PRINT_WELL | DK_PERM_FILL_FORMS));
  EXPECT_FALSE(dkDocIsAllowed(doc.get(), DK_PERM_ASSEMBLE));
  EXPECT_FALSE(dkDocIsAllowed(doc.get(), DK_PERM_EXTRACT));
}

TEST_F(Protection, PermissionsFollowTheRevision) {
  const std::unique_ptr<DKDoc> doc = Open(plain_, {});
  // Version 1 can't express that only assembly is allowed, so the getter answers None instead of
  // something wider. Copying and accessibility share a bit there, and forbidding one forbids the
  // other. After the step to version 4 they are apart again, and assembly has to be set once more
  // to be kept.
  dkDocSetEncryptionVersion(doc.get(), 1);
  dkDocSetChangesAllowed(doc.get(), DKChangesAllowed::Assembly);
  EXPECT_EQ(dkDocGetChangesAllowed(doc.get()), DKChangesAllowed::None) << "revision 2 does not know it";
  dkDocSetCopyPermission(doc.get(), false);
  EXPECT_FALSE(dkDocGetAccessibilityPermission(doc.get()));
  dkDocSetEncryptionVersion(doc.get(), 4);
  EXPECT_TRUE(dkDocGetAccessibilityPermission(doc.get()));
  dkDocSetChangesAllowed(doc.get(), DKChangesAllowed::Assembly);
  EXPECT_EQ(dkDocGetChangesAllowed(doc.get()), DKChangesAllowed::Assembly);
}

TEST_F(Protection, PasswordsOfEveryScriptCount) {
  for (const int version : {1, 2, 4, 5}) {
    const std::unique_ptr<DKDoc> doc = Open(plain_, {});
    dkDocSetEncryptionVersion(doc.get(), version);
    dkDocSetSaveUserPassword(doc.get(), u"\u03b1\u03b2\u03b3");
    dkDocSetSaveOwnerPassword(doc.get(), u"\u4e2d\u6587");
    ASSERT_EQ(dkDocSave(doc.get(), out_), 0);
    Describe("\u03b1\u03b2\u03b3");
    ExpectContent(u"\u03b1\u03b2\u03b3");
    ExpectContent(u"\u4e2d\u6587");
    // Neither word has letters of the old one-byte encodings. If unknown letters all became the
    // same byte, three other Greek letters would open the file as well, so the refusal matters as
    // much as the successes above.
    std::unique_ptr<DKDoc> other;
    EXPECT_EQ(dkDocOpen(out_, u"\u03b4\u03b5\u03b6", other), VNK_MISMATCH) << version;
  }
  // Other programs take the bytes that they are given; older files of ours have one byte for all that are unknown.
  for (const char* password : {"gr\u00fcn", "\x7F\x7F\x7F"}) {
    const std::string path = folder_.file("bytes.pdf");
    // In this mode qpdf passes the bytes on as they are. The first password is therefore the UTF-8
    // form of its text, and the second is three times the byte 7F, which three Greek letters have
    // to match.
    ASSERT_EQ(std::system(("qpdf --allow-weak-crypto --password-mode=bytes --encrypt '" + std::string(password) +
                           "' owner 128 --use-aes=y -- '" + plain_ + "' '" + path + "' 2>/dev/null")
                              .c_str()),
              0);
    EXPECT_TRUE(Open(path, password[0] == 'g' ? u"gr\u00fcn" : u"\u03b1\u03b2\u03b3"));
  }
}

// "fi" as one character is the same password as in two, but not for programs that take it as it is typed.
TEST_F(Protection, APasswordMayHaveBeenTakenAsItWasTyped) {
  const std::string path = folder_.file("typed.pdf");
  // Preparing a password for 256-bit keys turns this ligature into the two letters "fi". A file
  // whose key was made from the unprepared text opens only if that form is tried as well.
  ASSERT_EQ(std::system(("qpdf --encrypt '\ufb01x' owner 256 -- '" + plain_ + "' '" + path + "'").c_str()), 0);
  EXPECT_TRUE(Open(path, u"\ufb01x"));
}

TEST_F(Protection, AKeyMayBeLongerThanTheFileSays) {
  std::string bytes = readWholeFile(Encrypted("128 --use-aes=n"));
  const std::size_t at = bytes.find("/Length 128");
  ASSERT_NE(at, std::string::npos);
  // Eleven blanks replace eleven characters, so the offsets stay right. Without the entry the
  // length would count as 40 bits, but the file was encrypted with 128, and opening has to find
  // that out.
  bytes.replace(at, 11, "           ");
  EXPECT_TRUE(Open(folder_.write("nolength.pdf", bytes), u"user"));
}

TEST_F(Protection, StringsThatWereNeverEncryptedStay) {
  for (const char* kind : {"128 --use-aes=y", "256"}) {
    const std::unique_ptr<DKDoc> doc = Open(Encrypted(kind), u"user");
    // None of these lengths can be AES output, which is a vector of 16 bytes and whole blocks of
    // 16: 5 is less than a vector, and 20 and 45 leave a part of a block. Such strings must pass
    // unchanged, and the round trip afterwards shows that real ones are still decrypted.
    for (const std::size_t length : {5u, 20u, 45u}) {
      const std::string plain(length, 'x');
      std::string bytes = plain;
      dkSecurityDecryptString(*doc->security, dkRefMake(7, 0), bytes);
      EXPECT_EQ(bytes, plain) << kind;
      dkSecurityEncryptString(*doc->security, dkRefMake(7, 0), bytes);
      EXPECT_NE(bytes, plain) << kind;
      dkSecurityDecryptString(*doc->security, dkRefMake(7, 0), bytes);
      EXPECT_EQ(bytes, plain) << kind;
    }
  }
}

TEST_F(Protection, MetadataStayReadableWhereTheyAreToBe) {
  PdfBuilder pdf = PdfBuilder::Page(kContent);
  pdf.AddStream("/Type/Metadata/Subtype/XML", "<x>metadata</x>");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R>>");
  const std::string plain = folder_.write("metadata.pdf", pdf.File());
  const auto metadata = [&](const std::string& path, const char* program) {
    EXPECT_EQ(std::system((std::string(program) + " '" + path + "' > '" + folder_.file("said") + "' 2>&1").c_str()), 0);
    return readWholeFile(folder_.file("said"));
  };
  // The order counts: the first round writes out_ with readable metadata, and the second opens
  // that file and encrypts them. The second result gets another name, so it isn't written over the
  // file it is read from.
  for (const bool encrypt : {false, true}) {
    const std::unique_ptr<DKDoc> doc = Open(encrypt ? out_ : plain, u"user");
    dkDocSetEncryptionVersion(doc.get(), 4);
    dkDocSetAES128(doc.get(), true);
    dkDocSetSaveUserPassword(doc.get(), u"user");
    dkDocSetSaveOwnerPassword(doc.get(), u"owner");
    dkDocSetEncryptMetadata(doc.get(), encrypt);
    // The comma operator saves before the file is read, within one initialiser. In the clear case
    // a Crypt filter has to stand in the stream's filter list, followed by another name or by the
    // end of the list, and in the encrypted case it has to be gone.
    const std::string saved = folder_.file(encrypt ? "closed.pdf" : "out.pdf"),
                      bytes = (dkDocSave(doc.get(), saved), readWholeFile(saved));
    EXPECT_EQ(bytes.find("<x>metadata</x>") == std::string::npos, encrypt);
    EXPECT_EQ(bytes.find("/Crypt/") == std::string::npos && bytes.find("/Crypt]") == std::string::npos, encrypt);
    for (const char* program :
         {"qpdf --password=user --show-object=5 --filtered-stream-data", "pdfinfo -upw user -meta"})
      EXPECT_NE(metadata(saved, program).find("<x>metadata</x>"), std::string::npos) << program << encrypt;
  }
}

// Only tables that are read as such, and metadata that an object has as its own, stand in the clear.
TEST_F(Protection, AStreamIsEncryptedWhateverItCallsItself) {
  constexpr char kMetadata[] = "<x>metadata</x>";
  for (const std::string type : {"XRef", "Metadata"}) {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 5 0 R/Metadata 6 0 R>>");
    // The misspelt key is as long as the right one. So qpdf encrypts the content as an ordinary
    // stream, and renaming the key afterwards moves nothing. The result is an encrypted stream
    // that calls itself a table or metadata, beside real metadata in the clear.
    pdf.AddStream("/Tipe/" + type, kContent);
    pdf.AddStream("/Type/Metadata/Subtype/XML", kMetadata);
    std::string file =
        readWholeFile(Encrypted(folder_.write("typed.pdf", pdf.File()), "128 --use-aes=y --cleartext-metadata"));
    const std::size_t at = file.find("/Tipe");
    ASSERT_NE(at, std::string::npos);
    file.replace(at, 5, "/Type");
    const std::string path = folder_.write("typed.pdf", file);
    const auto expectBoth = [&](const std::string& from) {
      const std::unique_ptr<DKDoc> doc = Open(from, u"user");
      ASSERT_TRUE(doc);
      const DKDict* page = dkDocGetPage(doc.get(), 0)->dict;
      DKStreamData content, metadata;
      EXPECT_EQ(dkStreamDecode(dkDictGet(page, DKN.Contents).asStream(), content), 0);
      EXPECT_EQ(dkStreamDecode(dkDictGet(page, DKN.Metadata).asStream(), metadata), 0);
      EXPECT_EQ(content.bytes, kContent) << type;
      EXPECT_EQ(metadata.bytes, kMetadata) << type;
    };
    // Both streams have to be read right from the edited file and again after a save with a new
    // owner password. The second pass fails if the writer decides by the type alone which streams
    // to leave unencrypted.
    expectBoth(path);
    const std::unique_ptr<DKDoc> doc = Open(path, u"user");
    dkDocSetSaveOwnerPassword(doc.get(), u"other");
    ASSERT_EQ(dkDocSave(doc.get(), out_), 0);
    expectBoth(out_);
  }
}

// Some writers give the crypt filters objects of their own.
TEST_F(Protection, WhatTheEncryptDictionaryLeadsToIsSavedWithIt) {
  for (const char* kind : {"128 --use-aes=n --force-V4", "128 --use-aes=y", "256"}) {
    std::string file = readWholeFile(Encrypted(kind));
    // These places cut up what qpdf wrote: the dictionary of crypt filters, the table and the
    // trailer. The head "<< /StdCF " has 10 characters and the tail " >>" has 3, so 13 less than
    // the whole leaves the inner dictionary. A search that failed would break the order that is
    // asserted next.
    const std::size_t filters = file.find("<< /StdCF <<"), end = file.find(">> >>", filters) + 5,
                      table = file.find("xref\n"), trailer = file.find("trailer <<"), last = file.find("startxref");
    ASSERT_TRUE(filters < end && end < table && table < trailer && trailer < last) << kind;
    const std::string inner = file.substr(filters + 10, end - filters - 13), old = std::to_string(table);
    std::string keys = file.substr(trailer + 10, file.rfind(">>") - trailer - 10);
    // The dictionary becomes the reference 50 0 R, padded to its old length so that the old table
    // stays valid. Object 50 then leads to object 51, which holds the filter itself. Both are
    // appended with a table of their own that names the old one as /Prev.
    file.replace(filters, end - filters, "50 0 R" + std::string(end - filters - 6, ' '));
    const std::size_t first = file.size();
    file += "50 0 obj<</StdCF 51 0 R>>endobj\n";
    const std::size_t second = file.size();
    file += "51 0 obj" + inner + "endobj\n";
    const std::size_t start = file.size();
    char rows[64];
    std::snprintf(rows, sizeof rows, "%010zu 00000 n \n%010zu 00000 n \n", first, second);
    keys.replace(keys.find("/Size"), 7, "/Size 52");
    file += std::string("xref\n50 2\n") + rows + "trailer<<" + keys + "/Prev " + old + ">>\nstartxref\n" +
            std::to_string(start) + "\n%%EOF\n";
    const std::unique_ptr<DKDoc> doc = Open(folder_.write("apart.pdf", file), u"user");
    ASSERT_TRUE(doc) << kind;
    // A rebuilt table would also find the two objects, and the test would then say little about
    // the chain of references. This makes sure that the table written above was read as it stands.
    EXPECT_FALSE(doc->xref.repaired);
    ASSERT_EQ(dkDocSave(doc.get(), out_), 0);
    Describe("user");
    ExpectContent(u"owner");
  }
}

TEST_F(Protection, AttachedFilesAreUnlockedWithTheirPasswordOnly) {
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(a)<</Type/Filespec/F(a)/EF<</F 4 0 R>>>>]>>>>>>");
  pdf.Add("<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 9 9]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  pdf.AddStream("/Type/EmbeddedFile", "the attached text");
  const std::string plain = folder_.write("plain.pdf", pdf.File());
  const auto attached = [](DKDoc* doc, std::string& text) {
    const DKDict* names = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Names), dkNameCreate("EmbeddedFiles"));
    const DKDict* file = dkArrayGet(dkDictGetArray(names, DKN.Names), 1).asDict();
    DKStreamData data;
    const int error = dkStreamDecode(dkDictGet(dkDictGetDict(file, dkNameCreate("EF")), DKN.F).asStream(), data);
    text = data.bytes;
    return error;
  };
  for (const char* kind : {"128 --use-aes=y", "256"}) {
    const std::string encrypted = AttachmentsOnly(plain, kind);
    // The file opens without a password, because ordinary streams and strings aren't encrypted
    // here. That gives no owner access, and the attached text can't be decoded yet. It may be
    // saved as it is, but taking the protection off is refused, since that needs the key.
    std::unique_ptr<DKDoc> doc = Open(encrypted, {});
    ASSERT_TRUE(doc);
    std::string text;
    EXPECT_FALSE(dkDocHasOwnerAccess(doc.get()));
    EXPECT_FALSE(dkDocCheckOwnerPassword(doc.get(), u"any word"));
    EXPECT_NE(attached(doc.get(), text), 0);
    ASSERT_EQ(dkDocSave(doc.get(), out_), 0) << "as it is, it can stay";
    dkDocSetEncryptionVersion(doc.get(), 0);
    EXPECT_EQ(dkDocSave(doc.get(), folder_.file("open.pdf")), VNK_PERMISSION);
    doc = Open(out_, {});
    // Giving the owner's password to the open document is enough to decode the attached file. Only
    // then can it be saved without protection, and the last opening shows the text without a
    // password.
    EXPECT_TRUE(dkDocCheckOwnerPassword(doc.get(), u"owner"));
    EXPECT_EQ(attached(doc.get(), text), 0);
    EXPECT_EQ(text, "the attached text");
    dkDocSetEncryptionVersion(doc.get(), 0);
    ASSERT_EQ(dkDocSave(doc.get(), folder_.file("open.pdf")), 0);
    doc = Open(folder_.file("open.pdf"), {});
    EXPECT_EQ(attached(doc.get(), text), 0);
    EXPECT_EQ(text, "the attached text");
  }
}

// Where other programs may read something else, that is told. All read nothing in a vector alone.
TEST(AES, OnlyOddDataAreForgiven) {
  const std::string key(16, 'k');
  // Sealed data are a vector and whole blocks. A vector alone is an empty text and isn't odd, nor
  // is nothing at all. With 20 bytes there are four behind the vector, and "more" adds four behind
  // the last block: only such leftovers have to set the flag.
  const std::pair<std::string, bool> cases[] = {{dkAESSeal(key, "text"), false},
                                                {std::string(), false},
                                                {std::string(16, 'v'), false},
                                                {std::string(20, 'v'), true},
                                                {dkAESSeal(key, "text") + "more", true}};
  for (const auto& [bytes, odd] : cases) {
    bool forgave = false;
    dkAESOpen(key, bytes, &forgave);
    EXPECT_EQ(forgave, odd) << bytes.size();
  }
}
