#include "dkd/form/dklinkwords.h"

#include <algorithm>
#include <iterator>

#include "dkd/document/dkdoc.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dklink.h"
#include "dkd/object/dknames.h"
#include "global/ichartype.h"

// An address that goes on in the next line has a blank there, and a sentence may end behind it.
static std::string addressOf(istrview words) {
  constexpr istrview kEnds = u".,;:)";
  istr address;
  std::ranges::copy_if(words, std::back_inserter(address),
                       [](ichar unit) { return !vnkIsSpace(char32_t{unit}) && unit != u'\u00AD'; });
  while (!address.empty() && kEnds.find(address.back()) != istrview::npos) address.pop_back();
  return istrtoUTF8(address);
}

static bool isWhole(const std::string& address) {
  const std::size_t dot = address.rfind('.');
  return dot != std::string::npos && dot > 0 && address.find("..") == std::string::npos;
}

std::optional<DKLinkWords> DKLinkWords::Find(const DKDict* link, istrview words) {
  const DKLink leads = dkDictReadLink(link->doc, link);
  DKLinkWords found;
  found.words_ = addressOf(words);
  if (leads.kind != DKLink::URI || !isWhole(found.words_)) return {};
  found.target_ = found.now_ = leads.target;
  const std::size_t at = leads.target.find(found.words_);
  if (at == std::string::npos) return {};
  found.before_ = leads.target.substr(0, at);
  found.behind_ = leads.target.substr(at + found.words_.size());
  const bool begins = found.before_.empty() || found.before_ == "mailto:" || found.before_.ends_with("://") ||
                      found.before_.ends_with("://www.");
  return begins && (found.behind_.empty() || found.behind_ == "/") ? std::optional(found) : std::nullopt;
}

void DKLinkWords::Change(istrview words) {
  const std::string address = addressOf(words);
  const bool mail = before_ == "mailto:" || words_.starts_with("mailto:");
  if (address == words_)
    now_ = target_;
  else if (isWhole(address) && mail == (address.find('@') != std::string::npos))
    now_ = (address.find("://") == std::string::npos ? before_ : "") + address + behind_;
}

void DKLinkWords::PutInto(DKDict* link) const {
  const DKDict* action = dkDictGetDict(link, DKN.A);
  if (!action || dkDictReadLink(link->doc, link).target == now_) return;
  dkDictPut(link, DKN.A, DKObj(dkDictCopy(link->doc, link->doc->pool, action)));
  dkAnnotSetURL(link, now_);
}
