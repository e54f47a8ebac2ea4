// Programs set names letter by letter, and break lines anywhere. So blanks and signs are left out on both sides, and
// the letters have to part into words that are known.
#include "dkd/security/dksignwords.h"

#include <ctime>
#include <set>
#include <vector>

#include "dkd/font/dkfont.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksignlooks.h"
#include "dkd/security/dkx509.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "global/ichartype.h"

namespace {

// As signing programs have them, in the languages of the signatures that we know. What stands before "=" is from names
// of certificates.
constexpr std::string_view kLabels =
    "digitally electronically signed by signature signer date time timestamp name email version "
    "qualified certificate dn cn= o= ou= c= l= st= s= e= dc= email= serialnumber= "
    "digital elektronisch unterschrieben signiert von unterzeichner datum zeit uhr "
    "signé numériquement électroniquement par signataire le nom "
    "firmado digitalmente electrónicamente por firmante fecha hora nombre "
    "firmato elettronicamente da firmatario data ora assinado eletronicamente assinatura "
    "digitaal ondertekend door elektronisch naam podpisano cyfrowo elektronicznie przez "
    "digitálně elektronicky podepsal podepsáno čas podpísal podpísané dátum "
    "digitálisan elektronikusan aláírta aláíró електронно подписано от дата подписан подписано "
    "цифровой подписью "
    "monday tuesday wednesday thursday friday saturday sunday mon tue wed thu fri sat sun "
    "january february march april may june july august september october november december "
    "jan feb mar apr jun jul aug sep oct nov dec am pm on at "
    "utc gmt cet cest mez mesz wet west bst eet eest msk est edt cst cdt mst mdt pst pdt jst ist";
// What the signer gives as such follows.
constexpr std::string_view kFacts =
    "reason grund begründung raison motif motivo razón motivação reden důvod ok powód location ort lieu lugar "
    "ubicación "
    "luogo local plaats miejsce místo miesto hely contact kontakt";

constexpr int kUnseen = 3;                // of the modes of texts
constexpr std::size_t kLongestDate = 20;  // more digits are none

// Numbers stay apart.
istr lettersOf(istrview text) {
  istr letters;
  bool apart = false;
  for (const ichar c : text) {
    const bool counts = vnkIsAlnum(c) || c == u'=';
    if (counts && apart && !letters.empty() && vnkIsDigit(letters.back()) && vnkIsDigit(c)) letters += u' ';
    if (counts) letters += vnkToLower(c);
    apart = !counts;
  }
  return letters;
}

std::set<istr> wordsOf(istrview text) {
  std::set<istr> words;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = std::min(text.find(u' ', at), text.size());
    if (istr word = lettersOf(text.substr(at, end - at)); !word.empty()) words.insert(std::move(word));
    at = end + 1;
  }
  return words;
}

istr subjectOf(const X509* certificate) {
  istr text;
  const X509_NAME* name = X509_get_subject_name(certificate);
  for (int i = 0; i < X509_NAME_entry_count(name); ++i) {
    unsigned char* utf8 = nullptr;
    const int length = ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, i)));
    if (length >= 0) text += utf8toistr({reinterpret_cast<const char*>(utf8), static_cast<std::size_t>(length)}) + u' ';
    OPENSSL_free(utf8);
  }
  return text;
}

// Dates and times have the year in front or somewhere else; behind them can stand how far the zone is from Greenwich.
bool isOfDate(istrview digits, istrview year) {
  const bool zone = digits.size() == 4 && digits[0] <= u'1' && digits[2] % 3 == 0 && digits[3] == u'0';
  return digits.starts_with(year) || digits.ends_with(year) || zone || (digits.size() <= 2 && digits < u"60");
}

// Takes the texts off it, but for letters that are drawn: these may show anything.
istr takeTexts(DKPageContent* look) {
  istr text;
  for (DKVisual* each = look->root; each; each = dkVisGetNextInTree(each, look->root)) {
    if (each->kind != DKVisualKind::Text) continue;
    auto* line = static_cast<DKText*>(each);
    text += dkTextGetString(line) + u' ';
    if (line->font->kind() != DKFont::Kind::Type3) line->mode = kUnseen;
  }
  return text;
}

bool tellsOnlyWhoSigned(istrview text, const DKDict* signature, const X509* signer, std::int64_t signedOn) {
  const istr letters = lettersOf(text);
  std::set<istr> known = wordsOf(utf8toistr(kLabels));
  known.merge(wordsOf(subjectOf(signer)));
  for (const istr& label : wordsOf(utf8toistr(kFacts))) {
    known.insert(label);
    for (const char* key : {"Reason", "Location", "ContactInfo"}) {
      const istr value = lettersOf(dkString2ichar(dkDictGet(signature, dkNameCreate(key)).asString()));
      if (!vnkHasDigit(value)) known.insert(label + value);  // else it could be another price
    }
  }
  std::tm date{};
  const std::time_t seconds = signedOn;
  gmtime_r(&seconds, &date);
  const istr year = utf8toistr(std::to_string(1900 + date.tm_year));
  const bool dated = letters.find(year) != letters.npos;

  std::vector<bool> parted(letters.size() + 1);  // what stands before each letter
  parted[0] = true;
  for (std::size_t at = 0; at < letters.size(); ++at) {
    if (!parted[at]) continue;
    const istrview rest = istrview(letters).substr(at);
    if (rest.front() == u' ') parted[at + 1] = true;
    for (const istr& word : known)
      if (rest.starts_with(word)) parted[at + word.size()] = true;
    std::size_t digits = 0;
    while (digits < std::min(rest.size(), kLongestDate) && vnkIsDigit(rest[digits])) ++digits;
    if (digits == 0 || digits == kLongestDate || !dated || !isOfDate(rest.substr(0, digits), year)) continue;
    parted[at + digits] = true;
    if (digits < rest.size() && (rest[digits] == u't' || rest[digits] == u'z')) parted[at + digits + 1] = true;
  }
  return parted.back();
}

}  // namespace

istr dkPageGetSignerWords(DKPage* page, const DKDict* widget, const DKDict* signature, const X509* signer,
                          std::int64_t signedOn) {
  Rect place;
  DKAnnotView view;
  for (const bool print : {false, true}) {
    view.print = print;
    const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, widget, view);
    if (!look || !dkAnnotGetRect(widget, place)) continue;
    const istr text = takeTexts(look.get());
    if (!tellsOnlyWhoSigned(text, signature, signer, signedOn)) return text;
    if (dkLookHasPrint(page, place, look.get())) return u"\u2026";
  }
  return {};
}
