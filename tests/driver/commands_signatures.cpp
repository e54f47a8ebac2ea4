// Commands for signatures.
#include <cstdio>
#include <cstdlib>

#include "dkd/document/dkrevision.h"
#include "dkd/form/dkfield.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksign.h"
#include "dkd/security/dksignature.h"
#include "global/icharexpand.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/driver/commands.h"
#include "tests/support/forgeries.h"

namespace {

int signatures(DKDoc* doc, const Options&, const Words& words) {
  SignatureTrust trust;
  for (std::size_t i = 1; i < words.size(); ++i) {
    if (const int error = trust.AddFile(words[i], DKTrustGroup::UserAnchor)) return error;
  }
  std::vector<DKSignature> found;
  if (const int error = dkDocValidateSignatures(doc, trust, nullptr, found)) return error;
  for (const DKSignature& each : found) {
    const char* content = each.content == DKSigned::Whole       ? "whole"
                          : each.content == DKSigned::Cosigned  ? "cosigned"
                          : each.content == DKSigned::Filled    ? "filled"
                          : each.content == DKSigned::Unchecked ? "unchecked"
                                                                : "bad";
    const auto nameOf = [](const istr& name) { return name.empty() ? std::string("unnamed") : istrtoUTF8(name); };
    const std::string signer = each.chain.empty() ? std::string() : nameOf(each.chain[0].name);
    std::string shown;
    for (const DKFilledField& field : each.filled) {
      const istr name = istrQuoted(field.name);
      shown += (shown.empty() ? "\tfilled in: " : ", ") +
               (name.empty() ? "unnamed field on page " + std::to_string(field.page) : istrtoUTF8(name)) +
               (field.hadValue ? " (had a value)" : "");
    }
    for (const auto& [what, words] : {std::pair("\ttaken away: ", each.lost.gone),
                                      {"\tchanged from: ", each.lost.rewritten},
                                      {"\tthat lay on ", each.lost.under}})
      if (!words.empty()) shown += what + words;
    for (const int page : each.notes)
      shown += (page == *each.notes.begin() ? "\tcomments on page " : ", ") + std::to_string(page);
    if (!each.noted.empty()) shown += "\tthat show " + each.noted;
    for (const int page : each.printedOtherwise)
      shown += (page == *each.printedOtherwise.begin() ? "\tprinted otherwise: page " : ", ") + std::to_string(page);
    for (const DKShownLater& other : each.shown)
      shown += (&other == &each.shown.front() ? "\tshown by later signers: " : ", ") +
               nameOf(istrQuoted(other.signer)) + " on " + other.words;
    std::printf("%s\t%s\t%s\t%s\t%s%s%s%s\n", istrtoUTF8(each.fieldName).c_str(), content,
                each.trusted ? "trusted" : "untrusted", signer.c_str(), each.reason.c_str(),
                each.stamp ? "\ttime stamp" : "",
                each.covered.empty() ? "" : ("\tadded on or beside " + each.covered).c_str(), shown.c_str());
  }
  return 0;
}

// The rectangle is given on the page as it is shown.
int sign(DKDoc* doc, const Options&, const Words& words) {
  std::unique_ptr<DKIdentity> identity;
  if (const int error = DKIdentity::Load(words[2], words[3], identity)) return error;
  DKPage* page = findPage(doc, words[4]);
  if (!page) return VNK_OUT_OF_RANGE;
  const auto number = [&](std::size_t i) { return std::atof(words[i].c_str()); };
  DKMatrix toPage;
  calcInverseMatrix(toPage, dkPageGetMatrix(page));
  DKSignLook look;
  if (words.size() > 9) look.path = words[9];
  if (words.size() > 10) look.picture = words[10];
  const Rect place = dkRectTransform({number(8), number(5), number(6), number(7)}, toPage);
  return dkDocSign(page, place, *identity, words[1], look);
}

// As somebody does it who gets a signed form: the file grows.
int fillSigned(DKDoc* doc, const Options&, const Words& words) {
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    for (DKDict* field : dkPageGetWidgets(dkDocGetPage(doc, i))) {
      if (dkAcroFormGetKind(field) != DKFieldKind::Text || (dkFieldGetFlags(field) & DK_FIELD_READ_ONLY)) continue;
      if (const int error = dkAcroFormSetValue(doc, field, utf8toistr(words[2]))) return error;
    }
  }
  return dkDocSaveAddition(doc, words[1]);
}

int forge(DKDoc*, const Options&, const Words& words) {
  std::string file;
  if (const int error = vnkReadFile(words[0], file)) return error;
  for (const Forgery& each : forgeriesOf(file)) {
    if (const int error = vnkWriteFile(vnkPathJoin(words[1], each.name + ".pdf"), each.file)) return error;
  }
  return 0;
}

// Of a file that needn't be signed.
int plain(DKDoc* doc, const Options&, const Words&) {
  DKRevisionChanges changes;
  const int error = dkDocCompareRevision(doc, doc->source->size(), changes);
  if (!error) std::puts(changes.unclear ? "unclear" : "plain");
  return error;
}

const DriverCommand kPlain("plain FILE                                whether all programs show the same of it", 1, 1,
                           plain);
const DriverCommand kFillSigned("fill-signed IN OUT TEXT                    all text fields, by an addition", 3, 3,
                                fillSigned);
const DriverCommand kForge("forge SIGNED.pdf FOLDER                   every forgery of it", 2, 2, forge, false);
const DriverCommand kSign("sign IN OUT KEY.p12 PASSWORD PAGE LEFT BOTTOM RIGHT TOP [TEMPLATE [PICTURE]]", 9, 11, sign);
const DriverCommand kSignatures("signatures FILE [TRUSTED.pem ...]", 1, 100, signatures);

}  // namespace
