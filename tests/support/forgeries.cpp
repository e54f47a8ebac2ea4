#include "tests/support/forgeries.h"

#include <algorithm>
#include <functional>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkappend.h"
#include "dkd/security/dksign.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkfile.h"
#include "tests/support/signer.h"
#include "tests/support/tempfolder.h"

namespace {

// The last field that is signed, timestamps aside.
DKDict* fieldOf(DKDoc* doc) {
  const DKArray* fields = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  for (std::uint32_t i = dkArrayGetCount(fields); i-- > 0;) {
    DKDict* field = dkArrayGet(fields, i).asDict();
    const DKDict* signature = dkDictGetDict(field, DKN.V);
    const DKName format = dkDictGetName(signature, dkNameCreate("SubFilter"));  // some have the type of a signature
    if (dkDictFind(signature, DKN.ByteRange) && !(format && format->view() == "ETSI.RFC3161")) return field;
  }
  return nullptr;
}

// Where the signature stands in the file: both brackets of its ranges, and of what is not signed.
struct Place {
  std::size_t ranges = 0, rangesEnd = 0, contents = 0, contentsEnd = 0;
};
Place placeOf(const std::string& file) {
  std::unique_ptr<DKDoc> doc;
  if (dkDocOpenSource(VNKSource::FromMemory(file), {}, doc)) return {};
  const DKArray* range = dkDictGetArray(dkDictGetDict(fieldOf(doc.get()), DKN.V), DKN.ByteRange);
  if (dkArrayGetCount(range) != 4) return {};
  Place place;
  place.contents = static_cast<std::size_t>(dkArrayGet(range, 1).asInt());
  place.contentsEnd = static_cast<std::size_t>(dkArrayGet(range, 2).asInt()) - 1;
  const std::string object = " obj";
  place.ranges = file.rfind("/ByteRange", place.contents);
  const std::size_t begin = file.rfind(object, place.contents);
  if (place.ranges == file.npos || place.ranges < begin) place.ranges = file.find("/ByteRange", place.contentsEnd);
  place.ranges = file.find('[', place.ranges);
  place.rangesEnd = file.find(']', place.ranges);
  return place;
}

// `old`, which stands last before `end`, becomes `text`.
std::string replaced(std::string file, std::size_t end, const std::string& old, const std::string& text) {
  const std::size_t at = file.rfind(old, end);
  return at == file.npos ? std::string() : file.replace(at, old.size(), text);
}

// Adds what `change` did to the document behind its file.
std::string added(const std::string& file, const std::function<std::vector<DKRef>(DKDoc*)>& change) {
  std::unique_ptr<DKDoc> doc;
  if (dkDocOpenSource(VNKSource::FromMemory(file), {}, doc)) return {};
  VNKMemoryOutput out;
  if (!fieldOf(doc.get())) return {};
  const std::vector<DKRef> changed = change(doc.get());
  return changed.empty() || dkDocAppend(doc.get(), out, changed) ? std::string() : out.Take();
}

std::vector<DKRef> newContent(DKDoc* doc) {
  DKPage* page = dkDocGetPage(doc, 0);
  DKStream* stream = dkStreamCreate(doc, doc->pool, nullptr, "1 0 0 rg 0 0 999 999 re f");
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc, DKObj(stream))));
  return {page->ref};
}

std::vector<DKRef> newLook(DKDoc* doc) {
  DKDict* form = dkDictGet(dkDictGetDict(fieldOf(doc), DKN.AP), DKN.N).asDict();
  if (!form || !form->ref) return {};
  DKStream* stream = dkStreamCreate(doc, doc->pool, dkDictCopy(doc, doc->pool, form), "1 0 0 rg 0 0 999 999 re f");
  dkDocSetObj(doc, form->ref, DKObj(stream));
  return {form->ref};
}

std::vector<DKRef> newReason(DKDoc* doc) {
  DKDict* signature = dkDictGetDict(fieldOf(doc), DKN.V);
  dkDictPut(signature, dkNameCreate("Reason"), DKObj(dkStringCreate(doc->pool, "I agree")));
  return {signature->ref};
}

// Nothing leads there, but some readers look for objects by themselves.
std::vector<DKRef> hiddenObject(DKDoc* doc) {
  DKDict* store = dkDictCreate(doc, doc->pool);
  dkDictPut(store, dkNameCreate("VRI"), DKObj(dkStringCreate(doc->pool, " endobj 4 0 obj <</Length 0>> endobj ")));
  dkDictPut(doc->catalog, dkNameCreate("DSS"), DKObj::Ref(dkDocAddObj(doc, DKObj(store))));
  return {doc->catalog->ref};
}

// A further field with the old signature, and a look that hides the page.
std::vector<DKRef> borrowedSignature(DKDoc* doc) {
  DKPage* page = dkDocGetPage(doc, 0);
  DKDict* field = dkDictCopy(doc, doc->pool, fieldOf(doc));
  DKDict* signature = dkDictCopy(doc, doc->pool, dkDictGetDict(field, DKN.V));
  dkDictPut(field, DKN.V, DKObj::Ref(dkDocAddObj(doc, DKObj(signature))));
  dkDictPut(field, DKN.T, DKObj(dkStringCreate(doc->pool, "Borrowed")));
  dkDictPut(field, DKN.Rect, DKObj(dkRectToArray(doc, {90, 0, 0, 190})));
  const DKObj ref = DKObj::Ref(dkDocAddObj(doc, DKObj(field)));
  DKDict* form = dkDictGetDict(doc->catalog, DKN.AcroForm);
  DKArray *fields = dkDictGetArray(form, DKN.Fields), *annots = dkDictMakeArray(page->dict, DKN.Annots);
  dkArrayAppend(fields, ref);
  dkArrayAppend(annots, ref);
  std::vector<DKRef> changed{doc->catalog->ref, form->ref, page->ref, fields->ref, annots->ref};
  std::erase(changed, DKRef());  // direct ones are written with what has them
  return changed;
}

// A sound signature of somebody else, whose look lies over a text of the first page.
std::string repainted(const std::string& file) {
  std::unique_ptr<DKDoc> doc;
  if (dkDocOpenSource(VNKSource::FromMemory(file), {}, doc)) return {};
  DKPage* page = dkDocGetPage(doc.get(), 0);
  const DKGroup* root = dkPageGetContent(page)->root;
  const DKVisual* text = root;
  const auto isSeen = [](const DKVisual* each) {
    return each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->mode < 3 && rectArea(each->bbox) > 100;
  };
  while (text && !isSeen(text)) text = dkVisGetNextInTree(text, root);
  if (!text) return {};
  const TempFolder folder;
  const std::string key = folder.file("key.p12"), path = folder.file("signed.pdf");
  makePerson("Forger", true).Write(key, "pw");
  std::unique_ptr<DKIdentity> identity;
  if (DKIdentity::Load(key, "pw", identity) ||
      dkDocSign(page, text->bbox, *identity, path, {}, nullptr, DKSignRoad::Append))
    return {};
  return readWholeFile(path);
}

// A table that leads to an older object within the signed bytes.
std::string redirected(const std::string& file) {
  std::unique_ptr<DKDoc> doc;
  if (dkDocOpenSource(VNKSource::FromMemory(file), {}, doc)) return {};
  const DKObj* content = dkDictFind(dkDocGetPage(doc.get(), 0)->dict, DKN.Contents);
  const DKDict* look = dkDictGet(dkDictGetDict(fieldOf(doc.get()), DKN.AP), DKN.N).asDict();
  if (!content || content->type != DKType::Ref || !look || doc->xref.start == 0) return {};
  const std::uint64_t place = doc->xref.entries[dkRefNumber(look->ref)].place;
  char row[32];
  std::snprintf(row, sizeof row, "%010llu 00000 n \n", static_cast<unsigned long long>(place));
  return file + "xref\n" + std::to_string(dkRefNumber(content->ref)) + " 1\n" + row + "trailer\n<</Size " +
         std::to_string(doc->xref.entries.size()) + "/Root " + std::to_string(dkRefNumber(doc->catalog->ref)) +
         " 0 R/Prev " + std::to_string(doc->xref.start) + ">>\nstartxref\n" + std::to_string(file.size()) + "\n%%EOF\n";
}

// The gap grows, and further entries in it say where the second range lies now.
std::string wrapped(const std::string& file, const Place& place) {
  const std::size_t gap = place.contents, next = place.contentsEnd + 1;
  const std::string content = "1 0 0 rg 0 0 999 999 re f";
  const std::string objects =
      "\n900 0 obj\n<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream\nendobj\n";
  std::string entry = "/ByteRange[0 " + std::to_string(gap) + " " + std::string(12, '0') + " " +
                      std::to_string(file.size() - next) + "]%" + objects + "\n";
  const std::string moved = std::to_string(next + entry.size());
  entry.replace(entry.find(std::string(12, '0')), 12, std::string(12 - moved.size(), '0') + moved);
  return file.substr(0, next) + entry + file.substr(next);
}

}  // namespace

std::vector<Forgery> forgeriesOf(const std::string& file) {
  const Place place = placeOf(file);
  if (!place.ranges || std::max(place.rangesEnd, place.contentsEnd) > file.size() ||
      place.contentsEnd < place.contents + 3)
    return {};
  const std::size_t room = place.contentsEnd - place.contents - 1;
  std::string zeros = file, shortest = file, three = file, negative = file;
  zeros.replace(place.contents + 1, room, room, '0');
  shortest.replace(place.contents + 1, room + 1, "00>" + std::string(room - 2, ' '));
  const std::size_t last = file.find_last_of(' ', file.find_last_not_of(' ', place.rangesEnd - 1));
  if (last > place.ranges && last < place.rangesEnd)
    three.replace(last, place.rangesEnd - last, place.rangesEnd - last, ' ');
  else
    three.clear();  // its numbers stand otherwise
  negative[negative.find('0', place.ranges)] = '-';
  const std::string page = added(file, newContent);
  const auto signature = [&](const char* old, const char* text) {
    const std::size_t begin = file.rfind(" obj", place.contents), end = file.find("endobj", place.contentsEnd);
    const std::size_t at = file.find(old, begin);
    return at < end ? replaced(file, at, old, text) : std::string();
  };
  std::vector<Forgery> all{
      {"contents-missing", replaced(file, place.contents, "/Contents", "/Contentz")},
      {"contents-zeros", zeros},
      {"contents-short", shortest},
      {"range-missing", replaced(file, place.ranges, "/ByteRange", "/ByteRangf")},
      {"range-negative", negative},
      {"range-three", three},
      {"kind-unknown", signature("/SubFilter", "/SubFiltez")},
      {"wrapped", wrapped(file, place)},
      {"content", page},
      {"content-without-trailer", page.empty() ? page : page.substr(0, page.rfind("startxref"))},
      {"content-without-table", page.empty() ? page : page.substr(0, page.rfind("endobj") + 6) + "\n%%EOF\n"},
      {"look-replaced", added(file, newLook)},
      {"table-redirected", redirected(file)},
      {"reason-rewritten", added(file, newReason)},
      {"object-hidden", added(file, hiddenObject)},
      {"signature-borrowed", added(file, borrowedSignature)},
      {"repainted", repainted(file)},
  };
  std::erase_if(all, [](const Forgery& each) { return each.file.empty(); });
  return all;
}

std::vector<Forgery> harmlessAdditionsTo(const std::string& file) {
  return {
      {"blanks", file + "\n \n"},
      {"data-for-checks", added(file,
                                [](DKDoc* doc) {
                                  DKDict* store = dkDictCreate(doc, doc->pool);
                                  dkDictPut(store, DKN.Type, DKObj(dkNameCreate("DSS")));
                                  dkDictPut(doc->catalog, dkNameCreate("DSS"),
                                            DKObj::Ref(dkDocAddObj(doc, DKObj(store))));
                                  return std::vector{doc->catalog->ref};
                                })},
  };
}
