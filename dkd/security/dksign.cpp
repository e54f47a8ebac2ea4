// The signature dictionary is written with room for the signature, which begins with a random mark. In the complete
// file that mark tells where the dictionary stands. Then the ranges are put in, all but the signature is digested, and
// the signature goes into its room.
#include "dkd/security/dksign.h"

#include <openssl/err.h>

#include <algorithm>
#include <cstring>
#include <ctime>

#include "dkd/document/dkdoccollection.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotstore.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksignature.h"
#include "dkd/security/dksignlooks.h"
#include "dkd/security/dkx509.h"
#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

// Counts towards the room in bytes of DER, not in hex digits; alone it already makes the room
// longer than the mark.
constexpr std::size_t kSpareRoom = 2048;  // for what a signature has besides certificates and its value
// Three of these stand in ByteRange until complete() writes the real offsets over them. Offsets of
// up to 13 digits fit; shorter ones are followed by spaces, so the file keeps its length.
constexpr std::int64_t kWidest = 9'999'999'999'999;
constexpr std::size_t kMark = 16;

// As the file has it, without brackets.
std::string toHex(std::string_view bytes) {
  // complete() searches the file for these digits, so they come from the serialiser's own function
  // and not from another way to write hex. The substr() drops the bracket at either end.
  std::string text;
  dkAppendString(text, bytes, true);
  return text.substr(1, text.size() - 2);
}

// Enough for the largest value of the key; elliptic curves give shorter ones now and then.
std::size_t roomFor(const DKIdentity::Keys& keys) {
  // Counted in bytes of DER; i2d_X509() without a buffer just tells the length. With a key value
  // of 256 bytes and certificates of 1000 and 1200, the room is 2048 + 256 + 1000 + 1200 = 4504
  // bytes, which take 9008 hex digits in the file.
  std::size_t room = kSpareRoom + static_cast<std::size_t>(EVP_PKEY_get_size(keys.key.get()));
  room += static_cast<std::size_t>(i2d_X509(keys.certificate.get(), nullptr));
  for (const X509Ptr& other : keys.others) room += static_cast<std::size_t>(i2d_X509(other.get(), nullptr));
  return room;
}

// ---- The signature itself

std::string digestOf(VNKSource& source, std::uint64_t gap, std::uint64_t next, VNKProgress* progress) {
  // Pieces of 1 MiB let somebody stop the work between them. An empty result stands for a failed
  // read and for a stop; complete() asks the progress which it was.
  constexpr std::uint64_t kPiece = 1 << 20;
  const DigestPtr context(EVP_MD_CTX_new());
  EVP_DigestInit_ex(context.get(), EVP_sha256(), nullptr);
  // The same two ranges that ByteRange names: what lies from gap to next, the brackets included,
  // stays out.
  for (const auto& [from, to] : {std::pair(std::uint64_t{0}, gap), std::pair(next, source.size())}) {
    for (std::uint64_t at = from; at < to; at += kPiece) {
      const std::uint64_t length = std::min(kPiece, to - at);
      const unsigned char* bytes = source.Data(at, length);
      if (!bytes || (progress && progress->PollStep())) return {};
      EVP_DigestUpdate(context.get(), bytes, length);
    }
  }
  std::string digest(EVP_MAX_MD_SIZE, '\0');
  unsigned length = 0;
  EVP_DigestFinal_ex(context.get(), reinterpret_cast<unsigned char*>(digest.data()), &length);
  digest.resize(length);
  return digest;
}

std::string sign(const DKIdentity::Keys& keys, const std::string& digest, std::time_t when) {
  // CMS_PARTIAL leaves the structure open for the signer, certificates and attributes.
  // CMS_DETACHED keeps the content out, since the signature stands within the file that it signs.
  constexpr unsigned kFlags = CMS_DETACHED | CMS_BINARY | CMS_PARTIAL | CMS_NOSMIMECAP;
  const CMSPtr cms(CMS_sign(nullptr, nullptr, nullptr, nullptr, kFlags));
  if (!cms) return {};
  CMS_SignerInfo* signer = CMS_add1_signer(cms.get(), keys.certificate.get(), keys.key.get(), EVP_sha256(), kFlags);
  for (const X509Ptr& other : keys.others) CMS_add1_cert(cms.get(), other.get());
  const std::unique_ptr<ASN1_TIME, DKRelease<ASN1_TIME_free>> time(ASN1_TIME_adj(nullptr, when, 0, 0));
  std::string der;
  // CMS_SignerInfo_sign() signs the attributes and not the file, so they have to be there before
  // it. messageDigest ties the file to them.
  const bool signedSoundly =
      signer && time &&
      CMS_signed_add1_attr_by_NID(signer, NID_pkcs9_contentType, V_ASN1_OBJECT, OBJ_nid2obj(NID_pkcs7_data), -1) == 1 &&
      CMS_signed_add1_attr_by_NID(signer, NID_pkcs9_signingTime, time->type, time.get(), -1) == 1 &&
      CMS_signed_add1_attr_by_NID(signer, NID_pkcs9_messageDigest, V_ASN1_OCTET_STRING, digest.data(),
                                  static_cast<int>(digest.size())) == 1 &&
      CMS_SignerInfo_sign(signer) == 1;
  if (signedSoundly) {
    unsigned char* bytes = nullptr;
    const int length = i2d_CMS_ContentInfo(cms.get(), &bytes);
    if (length > 0) der.assign(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(length));
    OPENSSL_free(bytes);
  }
  return der;
}

int failed(const char* what) {
  char reason[256] = "";
  // The latest error gives the reason. The queue is emptied afterwards, so that it doesn't turn up
  // in a later message.
  if (const unsigned long code = ERR_peek_last_error()) ERR_error_string_n(code, reason, sizeof reason);
  ERR_clear_error();
  return vnkErrorSet(VNK_NOT_AVAILABLE, "%s %s", dkGStrLookup(what), reason);
}

// Puts the signature into the complete file.
int complete(VNKFileReplacement& file, const DKIdentity::Keys& keys, const std::string& mark, std::size_t room,
             std::time_t when, VNKProgress* progress) {
  // The ranges are among the signed bytes, so they are written before the digest is made; the
  // signature lies in the gap and can come last. Both changes keep the length of what they
  // replace, or the offsets found here would be wrong.
  const std::string wanted = "<" + toHex(mark);
  std::uint64_t gap = 0, size = 0, ranges = 0;
  std::size_t rangesLength = 0;
  {
    std::shared_ptr<VNKSource> source;
    if (const int error = file.Reread(source)) return error;
    size = source->size();
    const auto* bytes = reinterpret_cast<const char*>(source->Data(0, size));
    if (!bytes) return vnkErrorSet(VNK_READ_FAILED, "The new file can't be read");
    const std::string_view all(bytes, size);
    gap = all.rfind(wanted);
    // This relies on ByteRange being written before Contents, as makeSignature() puts them in; the
    // last one before the gap is then this signature's.
    const std::string_view before = all.substr(0, std::min<std::uint64_t>(gap, size));
    ranges = before.rfind("/ByteRange");
    ranges = ranges == before.npos ? ranges : before.find('[', ranges);
    const std::size_t end = ranges == before.npos ? before.npos : before.find(']', ranges);
    if (gap == all.npos || end == before.npos) return failed("The signature has no place in the new file.");
    rangesLength = end + 1 - ranges;
  }
  // Two digits for a byte, and two brackets. With gap 5000, room 4504 and a size of 15000, next is
  // 5000 + 9008 + 2 = 14010 and the text "[0 5000 14010 990".
  const std::uint64_t next = gap + 2 * room + 2;
  std::string text = "[0 " + std::to_string(gap) + " " + std::to_string(next) + " " + std::to_string(size - next);
  // Spaces fill up what the widest numbers took, less one for the bracket: where 45 characters
  // were written, those 17 become 44, and "]" ends them.
  text.resize(rangesLength - 1, ' ');
  if (const int error = file.Change(ranges, text + "]")) return error;
  std::string digest;
  {
    // Read again, since the digest has to cover the ranges as they are now.
    std::shared_ptr<VNKSource> source;
    if (const int error = file.Reread(source)) return error;
    digest = digestOf(*source, gap, next, progress);
  }
  if (digest.empty()) return progress && progress->cancelled() ? VNK_CANCEL : failed("The new file can't be read.");
  std::string signature = sign(keys, digest, when);
  // A longer signature would run over the signed bytes after the gap.
  if (signature.empty() || signature.size() > room) return failed("The document could not be signed.");
  // Zeros fill the gap to its last digit and replace the rest of the mark's room; DER tells its
  // own length, so readers can leave them aside. Writing starts at gap + 1, behind the bracket.
  signature.resize(room);
  return file.Change(gap + 1, toHex(signature));
}

// ---- The field

// In plain letters, where nobody has said more.
istr detailsOf(const DKIdentity& identity, std::time_t when) {
  char date[64];
  std::tm local{};
  localtime_r(&when, &local);
  std::strftime(date, sizeof date, "%Y-%m-%d %H:%M:%S %z", &local);
  return u"Digitally signed by " + identity.Describe().name + u"\n" + utf8toistr(date);
}

// Signing and the trial in dkDocFindChangedBySigning() share this, so the trial sees the field
// that would be made.
DKDict* addField(DKPage* page, const Rect& rect) {
  NewFieldProps props;
  props.annotFlags = 4 | 128;  // printed, and not moved by accident
  return dkPageAddWidget(page, props, DKFieldKind::Signature, rect);
}

int storeLook(DKPage* page, DKDict* widget, const Rect& rect, const DKIdentity& identity, DKSignLook how,
              std::time_t when) {
  if (how.details.empty()) how.details = detailsOf(identity, when);
  DKAnnotLook look;
  const int error = dkSignMakeLook(page, rect, identity.Describe().name, how, look);
  return error ? error : dkAnnotStoreLook(widget, look);
}

// The first signature is marked as the one that certifies, but asks for no limits.
DKDict* makeSignature(DKDoc* doc, const DKIdentity& identity, const std::string& mark, std::size_t room,
                      std::time_t when, bool first) {
  VNKChain& pool = doc->pool;
  DKDict* dict = dkDictCreate(doc, pool);
  dkDictPut(dict, DKN.Type, DKObj(dkNameCreate("Sig")));
  dkDictPut(dict, DKN.Filter, DKObj(dkNameCreate("Adobe.PPKLite")));
  dkDictPut(dict, dkNameCreate("SubFilter"), DKObj(dkNameCreate("adbe.pkcs7.detached")));
  if (first) dkDictPut(dict, dkNameCreate("TransformMethod"), DKObj(dkNameCreate("DocMDP")));
  dkDictPut(dict, dkNameCreate("Name"), DKObj(dkStringCreateText(pool, identity.Describe().name)));
  char date[32];
  std::tm utc{};
  gmtime_r(&when, &utc);
  std::strftime(date, sizeof date, "D:%Y%m%d%H%M%SZ", &utc);
  dkDictPut(dict, DKN.M, DKObj(dkStringCreate(pool, date)));
  DKArray* ranges = dkArrayCreate(doc, pool, 4);
  for (const std::int64_t each : {std::int64_t{0}, kWidest, kWidest, kWidest}) dkArrayAppend(ranges, DKObj(each));
  dkDictPut(dict, DKN.ByteRange, DKObj(ranges));
  // Written as hex, these `room` bytes take the 2 * room digits that complete() counts on.
  dkDictPut(dict, DKN.Contents, DKObj(dkStringCreate(pool, mark + std::string(room - mark.size(), '\0'), true)));
  // The dictionary becomes an object of its own, whose ref the caller puts into V.
  dkDocAddObj(doc, DKObj(dict));
  return dict;
}

bool mayAppend(DKDoc* doc) {
  // An addition leaves the old bytes as they are and builds on the old cross-references, so those
  // have to be sound. It also can't encrypt anew what is there, or take away what a redaction
  // removes.
  return !doc->xref.repaired && doc->xref.start != 0 && !doc->saveSecurity && !dkDocHasRedactions(doc);
}

}  // namespace

DKSignRoad dkDocGetSignRoad(DKDoc* doc, const std::vector<DKSignature>& signatures) {
  // This holds for an empty list too: a file without an intact signature can be written anew.
  if (std::ranges::none_of(signatures, &DKSignature::IsIntact)) return DKSignRoad::Whole;
  return mayAppend(doc) && std::ranges::none_of(signatures, &DKSignature::closed) ? DKSignRoad::Append
                                                                                  : DKSignRoad::Lose;
}

int dkDocFindChangedBySigning(DKDoc* doc, int page, const Rect& rect, const DKIdentity& identity, const DKSignLook& how,
                              std::string& where) {
  where.clear();
  // The file is opened twice, one copy gets the field, and both are dropped at the end; the open
  // document is not touched.
  std::unique_ptr<DKDoc> file, other;
  if (const int error = dkDocOpenSource(doc->source, doc->password, file)) return error;
  if (const int error = dkDocOpenSource(doc->source, doc->password, other)) return error;
  DKPage *before = dkDocGetPage(file.get(), page), *now = dkDocGetPage(other.get(), page);
  DKDict* widget = now ? addField(now, rect) : nullptr;
  if (!before || !widget) return vnkErrorOr(VNK_INVALID_ARGUMENT);
  if (const int error = storeLook(now, widget, rect, identity, how, std::time(nullptr))) return error;
  DKLaterLooks later;
  later.widgets = {widget->ref};
  return dkPageFindOtherLook(before, now, later, nullptr, where);
}

int dkDocSign(DKPage* page, const Rect& rect, const DKIdentity& identity, const std::string& path, DKSignLook how,
              VNKProgress* progress, std::optional<DKSignRoad> road) {
  DKDoc* doc = page->doc;
  if (dkDocGetCollectionParent(doc))  // it has no file that could be signed
    return vnkErrorSet(VNK_NOT_AVAILABLE, "A file in a portfolio can only be signed when it was saved on its own");
  const DKIdentity::Keys& keys = identity.Get();
  const bool unasked = !road;
  if (unasked) {
    const VNKErrorGuard guard;  // a new document has no file that could be read
    std::vector<DKSignature> signatures;
    // Other errors leave the list empty, and then the road is Whole. An empty trust will do, as
    // dkDocGetSignRoad() asks for IsIntact() and closed, not for trusted.
    if (dkDocValidateSignatures(doc, SignatureTrust(), progress, signatures) == VNK_CANCEL) return VNK_CANCEL;
    road = dkDocGetSignRoad(doc, signatures);
  }
  if (unasked && road == DKSignRoad::Lose)
    return vnkErrorSet(VNK_NOT_AVAILABLE, "The signatures that this document has would lose their value");
  // Who signed before can still show what.
  const bool append = road == DKSignRoad::Append || (road == DKSignRoad::Lose && mayAppend(doc));
  // Taken once, so that the look, M and the signed attribute tell the same time.
  const std::time_t when = std::time(nullptr);
  const std::size_t room = roomFor(keys);
  std::string mark(kMark, '\0');
  vnkRandomBytes(mark.data(), mark.size());

  DKDict* widget = addField(page, rect);
  if (!widget) return vnkErrorOr(VNK_INVALID_ARGUMENT);
  int error = storeLook(page, widget, rect, identity, how, when);
  if (!error) error = dkFormStoreAllLooks(doc);  // readers that draw fields anew leave a signature's place empty
  if (!error) {
    dkDictPut(widget, DKN.V, DKObj::Ref(makeSignature(doc, identity, mark, room, when, !append)->ref));
    constexpr int kExistAndAppendOnly = 3;
    dkDictPut(dkDictGetDict(doc->catalog, DKN.AcroForm), dkNameCreate("SigFlags"), DKObj(kExistAndAppendOnly));
    DKSaveOptions options;
    options.form = DKSaveOptions::Form::Table;  // a program that signs later may spoil packed pages
    // The function holds references to locals of this call, so nobody may keep it longer.
    options.complete = [&](VNKFileReplacement& file) { return complete(file, keys, mark, room, when, progress); };
    error = append ? dkDocSaveAddition(doc, path, progress, options.complete) : dkDocSave(doc, path, progress, options);
  }
  if (error) {
    const VNKErrorGuard guard;
    dkPageRemoveAcroForm(page, widget);
  }
  return error;
}
