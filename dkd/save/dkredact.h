// Redacted words in the texts of a document: titles, bookmarks, comments, field values, metadata.
//
// Redacting text on a page removes it there. The same words are remembered with the document, so that every save also
// takes them out of all texts that it writes. What only looks like text stays: identifiers, dates, palettes, markup.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>

#include "dkd/object/dkobj.h"
#include "global/icharfind.h"

struct DKDoc;

/// A long text counts as a redaction, but nobody looks for it elsewhere: it would be there by chance only in parts.
void dkDocAddRedaction(DKDoc* doc, istrview text, const IstrFindOptions& options);
/// How often something was redacted since the document was opened.
std::size_t dkDocCountRedactions(DKDoc* doc);
inline bool dkDocHasRedactions(DKDoc* doc) {
  return dkDocCountRedactions(doc) > 0;
}
/// Whether any of them has words to be looked for elsewhere; a drawing or a picture has none.
bool dkDocHasRedactedWords(DKDoc* doc);
/// All of them as they are now, to be given to another state of the document.
std::shared_ptr<void> dkDocCopyRedactions(DKDoc* doc);
void dkDocSetRedactions(DKDoc* doc, const std::shared_ptr<void>& redactions);
/// Pages that go into another document before theirs was saved are to lose the same there. `copyOf` answers what has
/// become of a font, or 0.
void dkDocPassRedactions(DKDoc* from, DKDoc* to, const std::function<DKRef(DKRef font)>& copyOf);

/// Notes a letter that was taken off a page, by its font (see dkFontGetPartRef) and its code there.
void dkDocAddRedactedCode(DKDoc* doc, DKRef font, std::uint32_t code);
/// The codes of all of them by font.
const std::map<DKRef, std::set<std::uint32_t>>& dkDocGetRedactedCodes(DKDoc* doc);

// ---- These replace the redacted words by "XXXX". False when there are none.

bool dkTextRedact(DKDoc* doc, istr& text);
/// A PDF text string; `key` is that of the dictionary entry which it stands under.
bool dkStringRedact(DKDoc* doc, DKName key, std::string& bytes);
/// The whole of a stream that stands for such a string, in UTF-8 or in the encodings of strings.
bool dkTextStreamRedact(DKDoc* doc, DKName key, std::string& bytes);
/// Plain UTF-8.
bool dkUTF8Redact(DKDoc* doc, std::string& text);
/// Whether data in a form of their own, such as certificates, have such a word.
bool dkBytesHaveRedacted(DKDoc* doc, std::string_view bytes);
/// XML: texts and the values of attributes, also where markup or character references part the words.
bool dkMarkupRedact(DKDoc* doc, std::string& xml);

// ---- For a save

/// The names of destinations and the like that have redacted words, with new ones that keep their order.
std::map<std::string, std::string> dkDocRenameRedacted(DKDoc* doc);

/// All texts for people that a document has, as a save writes them: without the redacted words.
class DKRedactedTexts {
 public:
  explicit DKRedactedTexts(DKDoc* doc) : doc_(doc), names_(dkDocRenameRedacted(doc)) {}

  /// Looks below an object for streams that hold such texts, and notes what is named after redacted words.
  void FindStreams(const DKObj& object) {
    renameElement(object.asDict());
    findStreams(object, nullptr, 0);
  }

  void ChangeString(DKName key, std::string& bytes) const;
  bool HasStream(const DKStream* stream) const { return streams_.contains(stream); }
  /// The decoded bytes of such a stream. False when they have no redacted word.
  bool ChangeStream(const DKStream* stream, std::string& bytes) const;

 private:
  void renameElement(const DKDict* element);
  void findStreams(const DKObj& value, DKName key, int depth);

  DKDoc* doc_;
  std::map<std::string, std::string> names_;             ///< that are written otherwise
  std::unordered_map<const DKStream*, DKName> streams_;  ///< by the keys that they stand under
};
