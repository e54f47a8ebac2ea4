// Commands for signatures.
#include <cstdio>

#include "dkd/security/dksignature.h"
#include "tests/driver/commands.h"

namespace {

int signatures(DKDoc* doc, const Options&, const Words& words) {
  SignatureTrust trust;
  for (std::size_t i = 1; i < words.size(); ++i) {
    if (const int error = trust.AddFile(words[i], DKTrustGroup::UserAnchor)) return error;
  }
  std::vector<DKSignature> found;
  if (const int error = dkDocValidateSignatures(doc, trust, nullptr, found)) return error;
  for (const DKSignature& each : found) {
    const char* content = each.content == DKSigned::Whole    ? "whole"
                          : each.content == DKSigned::Filled ? "filled"
                                                             : "bad";
    const istr signer = each.chain.empty() ? istr() : each.chain[0].name;
    std::printf("%s\t%s\t%s\t%s\t%s\n", istrtoUTF8(each.fieldName).c_str(), content,
                each.trusted ? "trusted" : "untrusted", istrtoUTF8(signer).c_str(), each.reason.c_str());
  }
  return 0;
}

const DriverCommand kSignatures("signatures FILE [TRUSTED.pem ...]", 1, 100, signatures);

}  // namespace
