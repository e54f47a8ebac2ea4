// Signing with keys on cards. A card of software stands in for one in a reader.
#include "dkd/security/dkidentity.h"

#include <gtest/gtest.h>
#include <libp11.h>

#include <cstdlib>

#include "dkd/document/dkpage.h"
#include "dkd/security/dksign.h"
#include "dkd/security/dksignature.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/signer.h"
#include "tests/support/tempfolder.h"

namespace {

// Makes a card with the key and certificate of somebody. False where there are none of software.
bool makeCard(const TempFolder& folder, const Person& person) {
  vnkMkdirs(folder.file("tokens"));
  // Both the tool and the library that finds the card read this variable, so it has to be set
  // before them. It keeps the card inside the temporary folder.
  setenv("SOFTHSM2_CONF",
         folder.write("softhsm.conf", "directories.tokendir = " + folder.file("tokens") + "\n").c_str(), 1);
  if (std::system("softhsm2-util --init-token --free --label Card --pin 1234 --so-pin 4321 >/dev/null 2>&1") != 0)
    return false;
  PKCS11_CTX* context = PKCS11_CTX_new();
  PKCS11_SLOT* slots = nullptr;
  unsigned count = 0;
  bool stored = false;
  if (PKCS11_CTX_load(context, "libp11-kit.so.0") == 0 && PKCS11_enumerate_slots(context, &slots, &count) == 0) {
    for (unsigned i = 0; i < count; ++i) {
      PKCS11_TOKEN* token = slots[i].token;
      // The library may list slots of other modules too, and empty ones have no token; the label
      // picks the card made above.
      if (!token || !token->initialized || std::string(token->label) != "Card") continue;
      char label[] = "key";
      unsigned char id[] = {1};
      // 1 opens the session for writing and 0 logs in as the user, both needed before anything is
      // stored. Key and certificate get the same id, which marks them as a pair. The first failure
      // ends the chain and leaves `stored` false.
      stored = PKCS11_open_session(&slots[i], 1) == 0 && PKCS11_login(&slots[i], 0, "1234") == 0 &&
               PKCS11_store_private_key(token, person.key.get(), label, id, 1) == 0 &&
               PKCS11_store_certificate(token, person.certificate.get(), label, id, 1, nullptr) == 0;
    }
    // Slots come from the loaded module, so they are released before it, and the context goes
    // last.
    PKCS11_release_all_slots(context, slots, count);
    PKCS11_CTX_unload(context);
  }
  PKCS11_CTX_free(context);
  return stored;
}

}  // namespace

TEST(Identity, CardsSignWithTheirPIN) {
  const TempFolder folder;
  const Person anna = makePerson("Anna", false);
  if (!makeCard(folder, anna)) GTEST_SKIP() << "there are no cards of software here";
  std::vector<std::unique_ptr<DKIdentity>> found = DKIdentity::FindOnCards();
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0]->Describe().name, u"Anna");
  EXPECT_TRUE(found[0]->IsLocked());
  // A wrong PIN is refused but doesn't spoil the identity: the next try works.
  EXPECT_EQ(found[0]->Unlock("9999"), VNK_PERMISSION);
  ASSERT_EQ(found[0]->Unlock("1234"), 0) << vnkErrorMessage();

  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, doc), 0);
  const std::string path = folder.file("signed.pdf");
  ASSERT_EQ(dkDocSign(dkDocGetPage(doc.get(), 0), {60, 10, 20, 110}, *found[0], path), 0) << vnkErrorMessage();
  std::vector<DKSignature> signatures;
  // Opens the written file in place of the document that was signed, so the check reads what was
  // saved.
  ASSERT_EQ(dkDocOpen(path, {}, doc), 0);
  ASSERT_EQ(dkDocValidateSignatures(doc.get(), SignatureTrust(), nullptr, signatures), 0);
  ASSERT_EQ(signatures.size(), 1u);
  EXPECT_EQ(signatures[0].content, DKSigned::Whole) << signatures[0].reason;
}

TEST(Identity, PeopleWithoutACertificateMakeTheirOwn) {
  const TempFolder folder;
  const std::string path = folder.file("own.p12");
  ASSERT_EQ(DKIdentity::Create(path, "Zoë Ardent", "secret"), 0) << vnkErrorMessage();
  std::unique_ptr<DKIdentity> identity;
  EXPECT_EQ(DKIdentity::Load(path, "", identity), VNK_PERMISSION);
  // Drops the error of the refused try, so that a message below tells of its own call.
  vnkErrorClear();
  ASSERT_EQ(DKIdentity::Load(path, "secret", identity), 0) << vnkErrorMessage();
  // The name goes in as UTF-8 and comes back as UTF-16, with its ë intact.
  EXPECT_EQ(identity->Describe().name, u"Zoë Ardent");
  const std::unique_ptr<DKDoc> doc = dkDocCreate(200, 100);
  ASSERT_EQ(dkDocSign(dkDocGetPage(doc.get(), 0), {90, 10, 50, 100}, *identity, folder.file("signed.pdf")), 0);
}
