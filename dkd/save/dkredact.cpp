#include "dkd/save/dkredact.h"

#include <algorithm>
#include <vector>

#include "dkd/document/dkdoc.h"

namespace {

struct Redactions {
  struct Entry {
    istr text;
    IstrFindOptions options;
  };
  std::vector<Entry> entries;  // the longest first: a word may be part of a redacted sentence
};

bool redact(DKDoc* doc, istr& text) {
  std::size_t count = 0;
  for (const Redactions::Entry& entry : dkDocCache<Redactions>(doc).entries)
    count += istrReplaceAll(text, entry.text, u"XXXX", entry.options);
  return count > 0;
}

}  // namespace

void dkDocAddRedaction(DKDoc* doc, istrview text, const IstrFindOptions& options) {
  std::vector<Redactions::Entry>& entries = dkDocCache<Redactions>(doc).entries;
  const auto known = [&](const Redactions::Entry& entry) { return entry.text == text; };
  if (text.empty() || std::any_of(entries.begin(), entries.end(), known)) return;
  const auto shorter = [&](const Redactions::Entry& entry) { return entry.text.size() < text.size(); };
  entries.insert(std::find_if(entries.begin(), entries.end(), shorter), {istr(text), options});
}

bool dkDocHasRedactions(DKDoc* doc) {
  return !dkDocCache<Redactions>(doc).entries.empty();
}

std::shared_ptr<void> dkDocCopyRedactions(DKDoc* doc) {
  return std::make_shared<Redactions>(dkDocCache<Redactions>(doc));
}

void dkDocSetRedactions(DKDoc* doc, const std::shared_ptr<void>& redactions) {
  dkDocCache<Redactions>(doc) = *static_cast<const Redactions*>(redactions.get());
}

bool dkStringRedact(DKDoc* doc, std::string& bytes) {
  istr text = dkString2ichar(bytes);
  if (!redact(doc, text)) return false;
  VNKChain scratch;
  bytes = dkStringCreateText(scratch, text)->view();
  return true;
}

bool dkUTF8Redact(DKDoc* doc, std::string& text) {
  istr characters = utf8toistr(text);
  if (!redact(doc, characters)) return false;
  text = istrtoUTF8(characters);
  return true;
}
