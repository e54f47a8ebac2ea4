// Whom the user trusts: kept in a file, and public lists from a web server.
#include "dkd/security/dktrust.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksign.h"
#include "dkd/security/dktrustupdate.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/signer.h"
#include "tests/support/tempfolder.h"

namespace {

// Answers one request with `bytes`, of which it says that they are `length` long.
class Server {
 public:
  // Binding to port 0 lets the system pick a free port. The socket already listens before the
  // thread starts, so a client that connects before accept is reached waits in the queue instead
  // of being turned away.
  explicit Server(std::string bytes, std::size_t length = 0) : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof place;
    EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&place), size), 0);
    EXPECT_EQ(listen(listener_, 1), 0);
    // Only now is the chosen port known; the address below needs it.
    getsockname(listener_, reinterpret_cast<sockaddr*>(&place), &size);
    address = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port)) + "/list";
    // With the default length of 0 the true size is announced. A larger length promises bytes that
    // never come, so the client sees the connection end too early.
    const std::string head = "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(std::max(length, bytes.size()));
    // The answer is moved into the lambda's own copy, because the constructor's locals are gone
    // while the thread still runs.
    thread_ = std::thread([this, answer = head + "\r\n\r\n" + bytes] {
      const int client = accept(listener_, nullptr, nullptr);
      char request[4096];
      EXPECT_GT(read(client, request, sizeof request), 0);
      // write may take only a part of the answer, so the loop goes on from where it stopped.
      for (std::size_t sent = 0; sent < answer.size();) {
        const ssize_t part = write(client, answer.data() + sent, answer.size() - sent);
        if (part <= 0) break;
        sent += static_cast<std::size_t>(part);
      }
      close(client);
    });
  }
  ~Server() {
    // The thread sits in accept until somebody connects, so each Server needs one client or this
    // join waits forever. The listener is closed only after the thread has finished with it.
    thread_.join();
    close(listener_);
  }
  std::string address;

 private:
  int listener_;
  std::thread thread_;
};

// A public list: a signed document with the certificate of somebody in it.
std::string listWith(const Person& somebody, const Person& signer) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // The catalog refers to object 5 and that one to object 6, so the two additions below must keep
  // their order.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(a)5 0 R]>>>>>>");
  pdf.Add("<</Type/Filespec/F(SecuritySettings.xml)/EF<</F 6 0 R>>>>");
  pdf.AddStream("", "<SecuritySettings><TrustedIdentities><Identity><Certificate>" + base64_encode(somebody.GetDer()) +
                        "</Certificate></Identity></TrustedIdentities></SecuritySettings>");
  TempFolder folder;
  signer.Write(folder.file("key.p12"), "");
  std::unique_ptr<DKIdentity> identity;
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(DKIdentity::Load(folder.file("key.p12"), "", identity), 0) << vnkErrorMessage();
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  EXPECT_EQ(dkDocSign(dkDocGetPage(doc.get(), 0), {60, 10, 20, 110}, *identity, folder.file("list.pdf")), 0);
  return readWholeFile(folder.file("list.pdf"));
}

std::vector<istr> namesOf(const SignatureTrust& trust, DKTrustGroup group) {
  std::vector<istr> names;
  for (const DKCertificate& each : trust.List(group)) names.push_back(each.name);
  return names;
}

}  // namespace

TEST(Trust, ListsAreKeptInTheirFile) {
  TempFolder folder;
  const std::string path = folder.file("signaturetrust.xml");
  SignatureTrust trust;
  // A missing file counts as an empty list, not as an error.
  EXPECT_EQ(trust.Load(path), 0) << "there is none yet";
  trust.Add(makePerson("Anna", true).GetDer(), DKTrustGroup::UserAnchor);
  trust.Add(makePerson("Ben", true).GetDer(), DKTrustGroup::UserSelfSigned);
  trust.Add(makePerson("System", true).GetDer(), DKTrustGroup::System);
  // More than 32 bits can hold, so a narrower type on the way to the file or back would show.
  trust.updated = 5'000'000'000;
  ASSERT_EQ(trust.Save(path), 0);

  SignatureTrust other;
  // Loading has to replace what is there: Gone must not appear beside Anna.
  other.Add(makePerson("Gone", true).GetDer(), DKTrustGroup::UserAnchor);
  ASSERT_EQ(other.Load(path), 0);
  EXPECT_EQ(namesOf(other, DKTrustGroup::UserAnchor), std::vector<istr>{u"Anna"});
  EXPECT_EQ(namesOf(other, DKTrustGroup::UserSelfSigned), std::vector<istr>{u"Ben"});
  EXPECT_TRUE(other.List(DKTrustGroup::System).empty());
  EXPECT_EQ(other.updated, 5'000'000'000);

  // The elements are never closed. A failed Load must leave the earlier lists as they were.
  folder.write("signaturetrust.xml", "<SignatureTrust><TrustedCerts><User>");
  EXPECT_NE(other.Load(path), 0);
  EXPECT_EQ(namesOf(other, DKTrustGroup::UserAnchor), std::vector<istr>{u"Anna"});
}

// Gives two capital hex digits and a colon for each byte, also after the last: the bytes 10 and
// 255 become "0A:FF:".
static std::string fingerprintOf(const Person& person) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  X509_digest(person.certificate.get(), EVP_sha256(), digest, &length);
  std::string text;
  char hex[4];
  for (unsigned i = 0; i < length; ++i) {
    std::snprintf(hex, sizeof hex, "%02X:", digest[i]);
    text += hex;
  }
  return text;
}

TEST(Trust, OnlyThoseOnTheListsVouchForNewOnes) {
  const Person publisher = makePerson("Publisher", true, nullptr, "CA"), user = makePerson("User", true, nullptr, "CA"),
               fresh = makePerson("Fresh", true, nullptr, "CA");
  // Both have the same name but different issuers, so a check by name alone would let the wrong
  // one through.
  const Person signer = makePerson("Signer", true, &publisher), false_ = makePerson("Signer", true, &user);
  SignatureTrust trust;
  trust.Add(publisher.GetDer(), DKTrustGroup::TrustList);
  trust.Add(user.GetDer(), DKTrustGroup::UserAnchor);

  const Person customer = makePerson("Customer", true, &publisher);
  // The fingerprint of false_ is listed too, so only its issuer, a mere UserAnchor, can be the
  // reason to refuse it. The customer is the reverse case: the right issuer, but no listed
  // fingerprint.
  const std::string publishers = fingerprintOf(false_) + ' ' + fingerprintOf(signer);
  const std::string good = listWith(fresh, signer);
  std::string changed = good;
  // One letter is overwritten in place, so the length stays right and only the signed content
  // differs.
  changed[changed.find("SecuritySettings")] = 'X';
  const struct {
    const char* what;
    std::string bytes;
    std::size_t length;
  } refused[] = {{"signed by somebody whom only the user trusts", listWith(fresh, false_), 0},
                 {"signed by another customer of the publisher", listWith(fresh, customer), 0},
                 {"the connection breaks off", good, good.size() + 1},
                 {"changed on the way", changed, 0},
                 {"no document", "<html>", 0}};
  // All rounds share one trust, so a refused list that left anything behind would also show in the
  // rounds after it.
  for (const auto& each : refused) {
    const Server server(each.bytes, each.length);
    EXPECT_NE(dkTrustUpdate(trust, {server.address, "", "", publishers}), 0) << each.what;
    EXPECT_EQ(namesOf(trust, DKTrustGroup::TrustList), std::vector<istr>{u"Publisher"}) << each.what;
  }
  EXPECT_EQ(trust.updated, 0);
  // This comes last because success replaces Publisher with Fresh, and with that the anchor that
  // vouched for the signer. The user's own list stays untouched.
  const Server server(good);
  EXPECT_EQ(dkTrustUpdate(trust, {server.address, "", "", publishers}), 0) << vnkErrorMessage();
  EXPECT_EQ(namesOf(trust, DKTrustGroup::TrustList), std::vector<istr>{u"Fresh"});
  EXPECT_EQ(namesOf(trust, DKTrustGroup::UserAnchor), std::vector<istr>{u"User"});
}
