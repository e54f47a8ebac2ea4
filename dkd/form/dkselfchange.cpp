/*
 * Looks for actions that run without a wish of the reader, and judges them in two steps. Kinds of
 * action that can change something answer at once, while scripts are gathered into one text and
 * read at the end, because one script can call a function that another defines. That text is split
 * into what runs by itself and the insides of functions, and then searched for telling words.
 * Nothing is run, so a mere mention of such a word is enough for a yes.
 */
#include "dkd/form/dkselfchange.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dklink.h"
#include "dkd/form/dkonelook.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "global/vnkutils.h"

namespace {

// Where a script gets hold of what pages show, and how it can hide that it does.
constexpr istrview kChanging[] = {u"getField",     u"getAnnot",    u"getOCG",      u"addField",     u"addAnnot",
                                  u"addWatermark", u"Pages",       u"resetForm",   u"import",       u"spawn",
                                  u"flatten",      u"setPage",     u"applyRedact", u"calculateNow", u"eval",
                                  u"Function",     u"constructor", u"setInterval", u"setTimeOut",   u"Reflect"};

bool isWordSign(ichar c) {
  // Setting the bit 0x20 makes capitals small, so one range serves for both.
  return c == u'_' || c == u'$' || c >= 0x80 || vnkIsDigit(c) || ((c | 0x20) >= u'a' && (c | 0x20) <= u'z');
}

// Without the insides of functions, unless one of them is called.
class Script {
 public:
  // The text is kept as a view, as are the names found in it, so it must outlive this object.
  explicit Script(istrview text) : text_(text) {}

  bool Changes() {
    read();
    const auto isCalled = [this](istrview name) {
      // A function without a name may be called on the spot, and the language calls toString and
      // valueOf without naming them. Other names are searched for as plain letters in what runs,
      // where read() leaves out the name at the definition.
      return name.empty() || name == u"toString" || name == u"valueOf" || running_.find(name) != running_.npos;
    };
    const bool all = std::ranges::any_of(names_, isCalled);
    // If one function is called, the insides of all of them count, as that one may call the
    // others.
    const istrview running = all ? text_ : istrview(running_);
    return hides_ || (all && functionsHide_) ||
           std::ranges::any_of(kChanging, [&](istrview word) { return running.find(word) != running.npos; });
  }

 private:
  void read() {
    while (at_ < text_.size()) {
      const std::size_t begin = at_;
      // Comments go into neither part, so a word in them is no call.
      if (pass(u"//", u"\n") || pass(u"/*", u"*/")) continue;
      // A text in quotes passes as one part, so brackets in it don't count for the depth. It is
      // still searched for words.
      if (!passText()) ++at_;
      const istrview part = text_.substr(begin, at_ - begin);
      // An opening bracket counts before the test and a closing one after it, so both belong to
      // the inside. Of "function f() { a } b" what runs is "function () " and " b".
      depth_ += part == u"{";
      const bool runs = depth_ == 0 || !function_;
      if (runs) running_ += part;
      (runs ? hides_ : functionsHide_) |= hidesName(part, begin);
      depth_ -= part == u"}" && depth_ > 0;
      if (depth_ == 0 && part == u"}") function_ = false;
      // Functions are noticed outside of brackets, and with a space behind the word. The inside of
      // any other, as in "function(", counts as running.
      if (depth_ == 0 && running_.ends_with(u"function ")) {
        function_ = true;
        std::size_t end = at_;
        while (end < text_.size() && isWordSign(text_[end])) ++end;
        names_.emplace_back(text_.substr(at_, end - at_));
        at_ = end;
      }
    }
  }
  // What stands in brackets behind a thing, or is written in numbers, can be any of its parts.
  bool hidesName(istrview part, std::size_t at) const {
    // An example is this["getFi" + "eld"], where no search would find the word. The bracket in a =
    // ["x"] begins a list and hides nothing.
    return part == u"\\" || part == u"`" || (part == u"[" && !beginsValue(at)) ||
           (part == u":" && at > 0 && text_[at - 1] == u']') ||
           (part == u"O" && text_.substr(at).starts_with(u"Object") && !text_.substr(0, at).ends_with(u"new "));
  }
  bool beginsValue(std::size_t at) const {
    // Tells by the last sign ahead, blanks aside, whether a value can begin here. The slash in "a
    // / b" follows a letter and divides; the one in "= /b/" begins a pattern.
    const std::size_t last = text_.substr(0, at).find_last_not_of(u" \t\r\n");
    return last == text_.npos || istrview(u"=(,:?;[!&|").find(text_[last]) != text_.npos;
  }
  bool pass(istrview begin, istrview end) {
    if (!text_.substr(at_).starts_with(begin)) return false;
    // What has no end reaches to the end of the script.
    const std::size_t found = text_.find(end, at_ + begin.size());
    at_ = found == text_.npos ? text_.size() : found + end.size();
    return true;
  }
  // Also a pattern of letters.
  bool passText() {
    const ichar quote = text_[at_];
    if (quote != u'"' && quote != u'\'' && !(quote == u'/' && beginsValue(at_))) return false;
    // A backslash takes the next letter with it. As the last letter it leads past the end, which
    // the next line makes good.
    for (++at_; at_ < text_.size() && text_[at_] != quote; ++at_) at_ += text_[at_] == u'\\';
    at_ = std::min(at_ + 1, text_.size());
    return true;
  }

  istrview text_;
  std::size_t at_ = 0;
  int depth_ = 0;
  bool function_ = false, hides_ = false, functionsHide_ = false;
  istr running_;
  std::vector<istrview> names_;
};

// One object serves for the whole document: an action reached in several ways is looked at once,
// and the scripts come together.
class Actions {
 public:
  bool Change(const DKObj& first) {
    constexpr std::string_view kHarmless[] = {"GoTo", "Named", "URI", "Thread", "Trans", "NOP"};
    // Actions still to be looked at. A list instead of recursion keeps long chains off the stack,
    // and `seen_` ends those that lead in a circle.
    std::vector<DKObj> open{first};
    while (!open.empty()) {
      const DKDict* action = open.back().asDict();
      open.pop_back();
      const DKName kind = dkDictGetName(action, DKN.S);
      // Arrays and nulls are put on the list as well, and drop out here because they have no kind.
      if (!kind || !seen_.insert(action).second) continue;
      if (kind == DKN.JavaScript)
        scripts_ += dkActionGetScript(action) + u"\n";
      else if (std::ranges::find(kHarmless, kind->view()) == std::end(kHarmless))
        return true;
      const DKObj next = dkDictGet(action, DKN.Next);
      // What follows is one action or an array of them. Both ways are tried without asking which
      // it is.
      open.push_back(next);
      for (std::uint32_t i = 0; i < dkArrayGetCount(next.asArray()); ++i) open.push_back(dkArrayGet(next.array, i));
    }
    return false;
  }
  bool ChangeAny(const DKDict* actions) {
    return actions && std::any_of(actions->begin(), actions->end(), [&](const DKDictEntry& each) {
             return Change(dkDocResolve(actions->doc, each.value));
           });
  }
  // They share their functions.
  bool DoScripts() const { return Script(scripts_).Changes(); }

 private:
  istr scripts_;
  std::set<const DKDict*> seen_;
};

// Some programs begin where a file wants it, and cut its pages as it says. In others one sees all, from the first page
// on.
bool showsPartFirst(DKDoc* doc) {
  // Four times the real size: beyond that, one sees a small part of a page.
  constexpr double kLargest = 4;
  const DKDict* wishes = dkDictGetDict(doc->catalog, dkNameCreate("ViewerPreferences"));
  for (const char* key : {"ViewArea", "ViewClip", "PrintArea", "PrintClip"})
    if (const DKObj box = dkDictGet(wishes, dkNameCreate(key)); !box.isNull() && !box.isName(DKN.CropBox)) return true;
  // The catalog has either an action, with its destination in D, or the destination itself.
  const DKObj open = dkDictGet(doc->catalog, DKN.OpenAction);
  DKDest dest;
  // Pages count from 0, so anything above that skips the first.
  return dkDocReadDest(doc, open.asDict() ? dkDictGet(open.dict, DKN.D) : open, dest) &&
         (dest.page > 0 || dest.fit == DKDest::Rectangle || dest.zoom > kLargest);
}

}  // namespace

istr dkActionGetScript(const DKDict* action) {
  const DKObj script = dkDictGet(action, dkNameCreate("JS"));
  DKStreamData data;
  if (!script.asStream()) return dkString2ichar(script.asString());
  // A stream that can't be decoded gives an empty script, just as a missing one does.
  return dkStreamDecode(script.stream, data) == 0 ? dkString2ichar(data.bytes) : istr();
}

bool dkDocChangesItself(DKDoc* doc) {
  Actions actions;
  const DKDict* names = dkDictGetDict(doc->catalog, DKN.Names);
  if (showsPartFirst(doc) || actions.Change(dkDictGet(doc->catalog, DKN.OpenAction)) ||
      actions.ChangeAny(dkDictGetDict(doc->catalog, DKN.AA)))
    return true;
  // Scripts in this tree run when the document opens. They often just define functions, which
  // count once another script calls them.
  for (const DKNameTreeEntry& each : dkNameTreeRead(dkDictGetDict(names, DKN.JavaScript)))
    if (actions.Change(dkDocResolve(doc, each.value))) return true;
  for (const DKPageSlot& slot : doc->pages) {
    const DKDict* page = dkDocGetObj(doc, slot.ref).asDict();
    if (actions.ChangeAny(dkDictGetDict(page, DKN.AA))) return true;
    const DKArray* annots = dkDictGetArray(page, DKN.Annots);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      const DKDict* annot = dkArrayGet(annots, i).asDict();
      const DKDict *own = dkDictGetDict(annot, DKN.AA), *inherited = dkFieldGetInherited(annot, DKN.AA).asDict();
      // These are the opening and closing of the page and its coming into and going out of view,
      // none of which needs a click.
      for (const char* event : {"PO", "PC", "PV", "PI"})
        if (own && actions.Change(dkDictGet(own, dkNameCreate(event)))) return true;
      // What shows nothing and takes no words is a page for whoever clicks there or passes by.
      const DKFieldKind kind = dkAcroFormGetKind(annot);
      const bool field = dkDictGet(annot, DKN.Subtype).isName(DKN.Widget);
      if ((!field || (kind == DKFieldKind::Button && dkAnnotHasEmptyLook(annot))) &&
          (actions.Change(dkDictGet(annot, DKN.A)) || actions.ChangeAny(own)))
        return true;
      if (inherited && actions.Change(dkDictGet(inherited, DKN.F))) return true;  // some run these, too
    }
  }
  // This must stay last: before all the places are visited, a call or its function could still be
  // lacking.
  return actions.DoScripts();
}
