/*
 * Sorts labelled paragraphs into lists that an office program can count itself, and writes these
 * as Word XML or RTF. Add takes the items in the order of the text and returns the number of a
 * list, from 1 on; it compares each label with the last one of the lists so far, so another order
 * would split them. Looks are kept once and shared by lists through an index. Clauses such as
 * "2.3" are counted below the list that has "2." if they fit there. Writing comes after the last
 * Add, as later items still change looks and levels.
 */
#include "talvek3/writers/docxnumbering.h"

#include <algorithm>
#include <cmath>

#include "dkd/layout/dklists.h"
#include "global/icharcase.h"
#include "talvek3/macros/markuptext.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/xmltext.h"

namespace {

constexpr int kLevels = 9;

std::size_t levelOf(const ParaInfo& item) {
  // Levels count from 1 in items and from 0 here: 0 and 1 both give 0, and 12 gives 8.
  return static_cast<std::size_t>(std::clamp<int>(item.props.level, 1, kLevels) - 1);
}

}  // namespace

DocxNumbering::Form DocxNumbering::formOf(const ParaInfo& item, istrview before, bool tight) {
  Form form;
  form.level = static_cast<int>(levelOf(item));
  form.start = static_cast<int>(std::lround(item.props.start));
  // Positive where the label stands left of its text: a text at 36 with a first line at 18 hangs
  // by 18. Negative where the first line is indented further.
  form.hanging = form.start - static_cast<int>(std::lround(item.props.first));
  form.tight = tight || form.hanging <= 0;
  const DKTLLabel label = dkTLLabelParse(item.label, before);
  if (label.kind == DKTLLabel::None) {
    form.kind = "bullet";
    xmlAppendText(form.text, item.label);
    return form;
  }
  const bool large = label.digits[0] < u'a';
  form.kind = label.kind == DKTLLabel::Digits   ? "decimal"
              : label.kind == DKTLLabel::Letter ? (large ? "upperLetter" : "lowerLetter")
                                                : (large ? "upperRoman" : "lowerRoman");
  // The digits give way to the counter of the level: "(a)" on the first level becomes "(%1)".
  form.text = istrtoUTF8(label.before) + "%" + std::to_string(form.level + 1) + istrtoUTF8(label.after);
  return form;
}

int DocxNumbering::Add(const ParaInfo& item, bool tight) {
  const std::vector<int> parts = item.label.empty() ? std::vector<int>() : istrReadClause(item.label);
  if (parts.size() > 1) return addClause(item, parts, tight);
  const std::size_t level = levelOf(item);
  // Has to be read before open_ is cut or filled up with -1 below.
  const int known = level < open_.size() && !item.firstItem ? open_[level] : -1;
  open_.resize(level + 1, -1);  // those below end here
  if (known >= 0) {
    List& list = lists_[static_cast<std::size_t>(known)];
    const bool bullets = item.props.list == DKTLList::Bullets;
    // The tab behind a label would push text that doesn't hang to any stop.
    const bool same = forms_[list.form].hanging <= 0 || formOf(item, {}).hanging > 0;
    if (same && (bullets ? list.label == item.label : dkTLLabelGetNext(list.label, {}) == item.label)) {
      list.label = item.label;
      // Clauses below the new item begin with 1 again: after "3." comes "3.1", whatever was last
      // below "2.".
      for (Clauses& clauses : list.below) clauses.last.clear();
      // "10." begins farther left than "9." where these end below each other, and needs its room.
      const Form own = formOf(item, {});
      // A reference to the shared look: wider room or a tight label applies to all lists that use
      // it.
      Form& form = forms_[list.form];
      form.tight |= tight;
      if (own.start == form.start && form.hanging > 0) form.hanging = std::max(form.hanging, own.hanging);
      return known + 1;
    }
  }
  // The index that addList is about to fill, so this has to come before it. Clauses don't touch
  // open_, so "3." can still follow "2." after "2.1".
  open_[level] = static_cast<int>(lists_.size());
  const DKTLLabel label = dkTLLabelParse(item.label, {});
  return addList(formOf(item, {}, tight), label.kind == DKTLLabel::None ? 1 : label.value, item.label);
}

int DocxNumbering::addList(const Form& form, int start, istrview label) {
  const auto same = std::ranges::find(forms_, form);
  const auto number = static_cast<std::size_t>(same - forms_.begin());
  if (same == forms_.end()) forms_.push_back(form);
  lists_.push_back({number, start, istr(label)});
  return static_cast<int>(lists_.size());
}

// The list that has the item above a clause counts it as office programs do: by one from the last one below that item.
// Where none does, only its last part is counted, and what stands before that is text.
int DocxNumbering::addClause(const ParaInfo& item, const std::vector<int>& parts, bool tight) {
  constexpr std::size_t kFarthest = 50;  // lists
  Form form = formOf(item, {}, tight);
  const std::string end = item.label.ends_with(u'.') ? "." : "", own = "%" + std::to_string(form.level + 1) + end;
  const std::vector<int> above(parts.begin(), parts.end() - 1);
  std::vector<int> before = parts;
  // The label that would come just before: for "2.3" this is 2, 2, while `above` is 2.
  --before.back();
  form.kind = "decimal";
  const std::size_t first = lists_.size() - std::min(lists_.size(), kFarthest);
  // From the latest list back, so that the nearest one with a fitting label wins.
  for (std::size_t i = lists_.size(); i-- > first;) {
    List& list = lists_[i];
    const Form& top = forms_[list.form];
    if (istrReadClause(list.label) == before && top.level == form.level) {  // counted in part
      list.label = item.label;
      return static_cast<int>(i + 1);
    }
    const int depth = form.level - top.level - 1;
    // A level can only be added right below those that the list has, and a parent in letters or
    // Roman numerals can't give the digits of a clause.
    if (depth < 0 || static_cast<std::size_t>(depth) > list.below.size() || top.kind != "decimal") continue;
    const auto at = static_cast<std::size_t>(depth);
    if ((at == 0 ? istrReadClause(list.label) : list.below[at - 1].last) != above) continue;
    // "2." of an item that is counted in part itself.
    const std::string known = top.text.substr(0, top.text.find('%'));
    // "2.3" below "2." gets "%1.%2", and a clause one level deeper "%1.%2.%3".
    form.text = (istrReadClause(list.label).size() > 1 ? known : "") + "%" + std::to_string(top.level + 1);
    for (int level = top.level + 1; level < form.level; ++level) form.text += ".%" + std::to_string(level + 1);
    form.text += "." + own;
    if (at == list.below.size()) list.below.push_back({form});
    Clauses& clauses = list.below[at];
    // A new level counts from 1 and has no start of its own, so "2.3" without "2.2" before it
    // can't be counted here and gets its own list.
    if (clauses.form.text != form.text || parts.back() != (clauses.last.empty() ? 1 : clauses.last.back() + 1)) break;
    clauses.last = parts;
    // After "2.1.3" and "2.2", the third level has to accept "2.2.1" as its first.
    for (std::size_t deeper = at + 1; deeper < list.below.size(); ++deeper) list.below[deeper].last.clear();
    return static_cast<int>(i + 1);
  }
  // On the second level "2.3" becomes "2.%2", starting with 3; a following "2.4" then finds this
  // list through `before`.
  form.text.clear();
  for (const int part : above) form.text += std::to_string(part) + ".";
  form.text += own;
  return addList(form, parts.back(), item.label);
}

double DocxNumbering::GetStart(int list, const ParaInfo& item) const {
  const List& own = lists_[static_cast<std::size_t>(list - 1)];
  const int depth = static_cast<int>(levelOf(item)) - forms_[own.form].level;
  // `list` is a number from Add. The result is the indent kept for that level, which comes from
  // its first item and may differ from this one's.
  return depth > 0 && static_cast<std::size_t>(depth) <= own.below.size()
             ? own.below[static_cast<std::size_t>(depth - 1)].form.start
             : forms_[own.form].start;
}

std::string DocxNumbering::writeLevel(const Form& form) {
  return "<w:lvl w:ilvl=\"" + std::to_string(form.level) + "\"><w:start w:val=\"1\"/><w:numFmt w:val=\"" + form.kind +
         "\"/>" + (form.tight ? "<w:suff w:val=\"space\"/>" : "") + "<w:lvlText w:val=\"" + form.text +
         "\"/><w:lvlJc w:val=\"left\"/><w:pPr><w:ind w:left=\"" + std::to_string(twips(form.start)) +
         (form.hanging < 0 ? "\" w:firstLine=\"" : "\" w:hanging=\"") + std::to_string(twips(std::abs(form.hanging))) +
         "\"/></w:pPr></w:lvl>";
}

std::string DocxNumbering::Write() const {
  std::string xml = "<w:numbering xmlns:w=\"http://schemas.openxmlformats.org/wordprocessingml/2006/main\">";
  const auto begin = [&xml](std::size_t number) {
    xml += "<w:abstractNum w:abstractNumId=\"" + std::to_string(number) +
           "\"><w:multiLevelType w:val=\"hybridMultilevel\"/>";
  };
  for (std::size_t i = 0; i < forms_.size(); ++i) {
    begin(i);
    xml += writeLevel(forms_[i]) + "</w:abstractNum>";
  }
  // Lists that count clauses have a form each.
  const auto formOf = [this](std::size_t i) { return lists_[i].below.empty() ? lists_[i].form : forms_.size() + i; };
  for (std::size_t i = 0; i < lists_.size(); ++i) {
    if (lists_[i].below.empty()) continue;
    begin(formOf(i));
    xml += writeLevel(forms_[lists_[i].form]);
    for (const Clauses& clauses : lists_[i].below) xml += writeLevel(clauses.form);
    xml += "</w:abstractNum>";
  }
  // Each list has its own start, so that lists with the same look don't go on with each other's
  // count. Word expects these entries after all abstract ones.
  for (std::size_t i = 0; i < lists_.size(); ++i) {
    xml += "<w:num w:numId=\"" + std::to_string(i + 1) + "\"><w:abstractNumId w:val=\"" + std::to_string(formOf(i)) +
           "\"/><w:lvlOverride w:ilvl=\"" + std::to_string(forms_[lists_[i].form].level) +
           "\"><w:startOverride w:val=\"" + std::to_string(lists_[i].start) + "\"/></w:lvlOverride></w:num>";
  }
  return xml + "</w:numbering>";
}

// A label is its length, its letters, and the number of the level in place of the digits.
std::string DocxNumbering::WriteRichText() const {
  constexpr std::pair<const char*, int> kKinds[] = {{"decimal", 0},     {"upperRoman", 1},  {"lowerRoman", 2},
                                                    {"upperLetter", 3}, {"lowerLetter", 4}, {"bullet", 23}};
  const auto byte = [](std::size_t value) {
    char text[8];
    std::snprintf(text, sizeof text, "\\'%02x", static_cast<unsigned>(value & 0xFF));
    return std::string(text);
  };
  std::string tables = "{\\*\\listtable\n", numbers = "{\\*\\listoverridetable\n";
  for (std::size_t i = 0; i < lists_.size(); ++i) {
    const List& list = lists_[i];
    // `kind` has to be one of kKinds, as the search below reads its result unchecked: a new kind
    // in formOf needs an entry there.
    const Form& form = forms_[list.form];
    const std::string number = std::to_string(i + 1);
    const DKTLLabel label = dkTLLabelParse(list.label, {});
    const bool bullet = form.kind == "bullet";
    tables += "{\\list\\listtemplateid" + number + "\\listhybrid";
    // RTF knows a level by its place in the list, so those above the item's are written too, with
    // the same look.
    for (int level = 0; level <= form.level; ++level) {
      const std::string text =
          bullet ? byte(list.label.size()) + markupText(list.label, MarkupForm::RTF)
                 : byte(label.before.size() + 1 + label.after.size()) + markupText(label.before, MarkupForm::RTF) +
                       byte(static_cast<std::size_t>(level)) + markupText(label.after, MarkupForm::RTF);
      // "(a)" on the first level has length 3, and its counter stands at place 2, counted from 1.
      // A label that hangs gets a negative first-line indent.
      tables +=
          "{\\listlevel\\levelnfc" +
          std::to_string(
              std::ranges::find(kKinds, form.kind, [](const auto& each) { return std::string(each.first); })->second) +
          "\\leveljc0\\levelfollow" + (form.tight ? "1" : "0") + "\\levelstartat" + std::to_string(list.start) +
          "{\\leveltext" + text + ";}{\\levelnumbers" + (bullet ? "" : byte(label.before.size() + 1)) + ";}\\fi" +
          std::to_string(-twips(form.hanging)) + "\\li" + std::to_string(twips(form.start)) + "}";
    }
    tables += "{\\listname ;}\\listid" + number + "}\n";
    numbers += "{\\listoverride\\listid" + number + "\\listoverridecount0\\ls" + number + "}\n";
  }
  return tables + "}\n" + numbers + "}\n";
}
