// What a file for an archive says as a whole: its colours, layers, attached files and metadata.
#include <algorithm>
#include <unordered_set>

#include "dkd/content/dkicc.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/document/dkmetadata.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "dkd/save/dkpdfarun.h"
#include "global/vnkcolour.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

// Works on the catalog after all other steps. It relies on the run for what they found out about
// colours: whether there are inks, and which resources use inks or screen colours.
class Catalog {
 public:
  explicit Catalog(DKPDFARun& run) : run_(run), doc_(run.doc), catalog_(run.doc->catalog) {}

  // Removes first what isn't allowed, then rebuilds attachments, layers and colours. Metadata
  // comes last and states the part with U or B. An error while looking for attachments ends it
  // before the claim is written.
  int Run() {
    static const char* const kGone[] = {"AA", "Requirements", "NeedsRendering", "SpiderInfo", "Legal", "Collection"};
    for (const char* key : kGone) dkDictRemove(catalog_, dkNameCreate(key));
    if (!run_.edited) dkDictRemove(catalog_, DKN.Perms);  // of signatures, which an addition keeps
    // A version in the catalog could outweigh that of the header, which is set next.
    dkDictRemove(catalog_, DKN.Version);
    // PDF/A-1 is always 1.4. For the others the version is kept between 1.4 and 1.7, so 20 becomes
    // 17 and 13 becomes 14.
    doc_->version = run_.part == 1 ? 14 : std::clamp(doc_->version, 14, 17);
    DKDict* names = dkDictGetDict(catalog_, DKN.Names);
    if (dkDictRemove(names, DKN.JavaScript)) run_.Note(DKPDFAChange::LeftOut, -1, u"script");
    dkDictRemove(names, dkNameCreate("AlternatePresentations"));
    dropPageActions();
    countBookmarks(dkDictGetDict(catalog_, dkNameCreate("Outlines")), true, 0);
    if (const int error = convertAttachments(names)) return error;
    // PDF/A-1 knows no layers, the later parts do.
    run_.part == 1 ? void(dkDictRemove(catalog_, DKN.OCProperties)) : convertLayers();
    setColours();
    dkDocMakeArchiveMetadata(doc_, {run_.part, run_.unicode ? 'U' : 'B'}, run_.edited != nullptr);
    return 0;
  }

 private:
  void dropPageActions() {
    static const DKName kSteps = dkNameCreate("PresSteps"), kThumb = dkNameCreate("Thumb");
    for (const DKPageSlot& slot : doc_->pages) {
      DKDict* page = dkDocGetObj(doc_, slot.ref).asDict();
      for (const DKName key : {DKN.AA, kSteps, kThumb}) dkDictRemove(page, key);
    }
  }

  // Some validators want each list of bookmarks to say how many it has. Without that it is closed.
  void countBookmarks(DKDict* parent, bool open, int depth) {
    constexpr int kDeepest = 50;
    static const DKName kFirst = dkNameCreate("First");
    int count = 0;
    for (DKDict* each = dkDictGetDict(parent, kFirst); each && depth < kDeepest && counted_.insert(each).second;
         each = dkDictGetDict(each, DKN.Next), ++count)
      countBookmarks(each, false, depth + 1);
    if (count > 0 && !dkDictFind(parent, DKN.Count)) dkDictPut(parent, DKN.Count, DKObj(open ? count : -count));
  }

  // ---- Attached files

  int convertAttachments(DKDict* names) {
    static const DKName kFiles = dkNameCreate("EmbeddedFiles"), kRelation = dkNameCreate("AFRelationship"),
                        kLinked = dkNameCreate("AF"), kUnicodeName = dkNameCreate("UF"),
                        kUnspecified = dkNameCreate("Unspecified");
    std::vector<DKDict*> specs;
    // Looks through the whole document and not only the list of names, since comments have files
    // too.
    const int error = dkDocForEachContainer(
        doc_,
        [&specs](const DKObj& each) {
          if (dkDictFind(each.asDict(), DKN.EF)) specs.push_back(each.asDict());
        },
        run_.progress);
    if (error) return error;
    // Takes the file out of its description but leaves the description itself. The missing `EF` is
    // also the sign by which the list of names is cleaned below.
    const auto leave = [this](DKDict* spec) {
      if (dkPDFAKeepsFile(run_, spec)) return false;
      dkDictRemove(spec, DKN.EF);
      run_.Note(DKPDFAChange::LeftOut, -1, u"attachment");
      return true;
    };
    // Only if a file was left out is the tree of names written anew, as one flat list in the order
    // in which it was read. If no file is left, the entry goes altogether.
    if (std::erase_if(specs, leave)) {
      DKArray* kept = dkArrayCreate(doc_, doc_->pool);
      for (const DKNameTreeEntry& entry : dkNameTreeRead(dkDictGetDict(names, kFiles))) {
        if (!dkDictFind(dkDocResolve(doc_, entry.value).asDict(), DKN.EF)) continue;
        dkArrayAppend(kept, DKObj(dkStringCreate(doc_->pool, entry.key)));
        dkArrayAppend(kept, entry.value);
      }
      dkDictRemove(names, kFiles);
      if (kept->count) dkDictPut(dkDictMakeDict(names, kFiles), DKN.Names, DKObj(kept));
    }
    DKArray* linked = dkArrayCreate(doc_, doc_->pool);
    for (DKDict* spec : specs) {
      const DKObj own = dkDictGet(spec, DKN.F), wide = dkDictGet(spec, kUnicodeName);
      // The Unicode name wins over the plain one, and "attachment" stands in for both. Below, only
      // names that are missing are filled in, so a file with just one of them gets the same text
      // for the other.
      const std::string_view name = !wide.asString().empty() ? wide.asString() : own.asString();
      const istr text = name.empty() ? istr(u"attachment") : dkString2ichar(name);
      if (wide.asString().empty()) dkDictPut(spec, kUnicodeName, DKObj(dkStringCreateText(doc_->pool, text)));
      if (own.asString().empty()) dkDictPut(spec, DKN.F, DKObj(dkStringCreateText(doc_->pool, text)));
      if (!dkDictGetName(spec, kRelation)) dkDictPut(spec, kRelation, DKObj(kUnspecified));
      DKDict* files = dkDictGetDict(spec, DKN.EF);
      DKObj file = dkDictGet(files, DKN.F);
      // Puts in the entry as it stands and not the resolved stream, so that both keys name the
      // same object.
      if (file.isNull() && !(file = dkDictGet(files, kUnicodeName)).isNull())
        dkDictPut(files, DKN.F, *dkDictFind(files, kUnicodeName));
      // The type comes from the ending of the name. One that tells nothing gives the general type
      // for bytes.
      if (DKDict* stream = file.asDict(); stream && !dkDictGetName(stream, DKN.Subtype)) {
        const std::string_view kind = collectionPathMimeType(istrtoUTF8(text));
        dkDictPut(stream, DKN.Subtype, DKObj(dkNameCreate(kind.empty() ? "application/octet-stream" : kind)));
      }
      if (!spec->ref) continue;  // within a comment, which it belongs to
      dkArrayAppend(linked, DKObj::Ref(spec->ref));
    }
    // The list is made anew each time, so links to files that were left out don't remain.
    linked->count ? dkDictPut(catalog_, kLinked, DKObj(linked)) : void(dkDictRemove(catalog_, kLinked));
    return 0;
  }

  // ---- Layers

  void convertLayers() {
    DKDict* layers = dkDictGetDict(catalog_, DKN.OCProperties);
    if (!layers) return;
    const DKArray* groups = dkDictGetArray(layers, DKN.OCGs);
    std::set<istr> names;
    // The default configuration comes before the others. As all share `names`, it keeps its name,
    // and a later one of the same name gets a number.
    convertConfiguration(dkDictMakeDict(layers, DKN.D), groups, names);
    const DKArray* others = dkDictGetArray(layers, dkNameCreate("Configs"));
    for (std::uint32_t i = 0; i < dkArrayGetCount(others); ++i)
      if (DKDict* each = dkArrayGet(others, i).asDict()) convertConfiguration(each, groups, names);
  }

  // Each has a name of its own, switches nothing by itself, and lists all layers.
  void convertConfiguration(DKDict* config, const DKArray* groups, std::set<istr>& names) {
    istr name = dkString2ichar(dkDictGet(config, DKN.Name).asString());
    if (name.empty()) name = u"Layers";
    const istr first = name;
    // Numbers are added to the first name, not to the last attempt: three configurations without a
    // name become "Layers", "Layers 2" and "Layers 3".
    for (int number = 2; !names.insert(name).second; ++number) name = first + u" " + utf8toistr(std::to_string(number));
    dkDictPut(config, DKN.Name, DKObj(dkStringCreateText(doc_->pool, name)));
    dkDictRemove(config, DKN.AS);
    DKArray* order = dkDictGetArray(config, DKN.Order);
    // Without an order there is no list that could be incomplete.
    if (!order) return;
    std::unordered_set<const DKDict*> listed;
    // Collects layers from nested lists down to 20 levels; labels between them are neither arrays
    // nor dictionaries and are passed over. Layers that were not found are then added at the end
    // of the outermost list, so the order that was there stays.
    const auto list = [&](const auto& self, const DKArray* array, int depth) -> void {
      for (std::uint32_t i = 0; depth < 20 && i < dkArrayGetCount(array); ++i) {
        const DKObj each = dkArrayGet(array, i);
        if (each.type == DKType::Array) self(self, each.array, depth + 1);
        if (each.type == DKType::Dict) listed.insert(each.dict);
      }
    };
    list(list, order, 0);
    for (std::uint32_t i = 0; i < dkArrayGetCount(groups); ++i) {
      if (!listed.contains(dkArrayGet(groups, i).asDict())) dkArrayAppend(order, groups->items[i]);
    }
  }

  // ---- Colours

  DKRef addProfile(const std::string& bytes, int components) {
    // The number of components must fit the profile: 3 for screen colours, 4 for inks.
    DKDict* dict = dkDictCreate(doc_, doc_->pool);
    dkDictPut(dict, DKN.N, DKObj(components));
    return dkDocAddObj(doc_, DKObj(dkStreamCreate(doc_, doc_->pool, dict, bytes)));
  }

  // Screen colours mean what the file says as a whole. Inks get their own meaning wherever they are named. An edited
  // file goes on meaning the colours that it did, so there it is the colours which it didn't have that get their own.
  void setColours() {
    // Starts with the general press profile. An intent with a usable profile for inks replaces it,
    // and with several the last one wins.
    std::string press = vnkPressProfile();
    int meant = 0;  // how many components the colours have that the file speaks of
    const DKArray* intents = dkDictGetArray(catalog_, DKN.OutputIntents);
    for (std::uint32_t i = 0; i < dkArrayGetCount(intents); ++i) {
      static const DKName kProfile = dkNameCreate("DestOutputProfile");
      const DKDict* intent = dkArrayGet(intents, i).asDict();
      const DKStream* profile = dkDictGet(intent, kProfile).asStream();
      DKStreamData data;
      if (!profile || dkStreamDecode(profile, data) != 0) continue;
      if (isForInks(data.bytes)) press = data.bytes;  // the press that the document was made for
      // Stays 0 unless the archive was edited and its own PDF/A intent has a readable profile. A
      // first conversion therefore always writes a new intent.
      if (run_.edited && dkDictGet(intent, DKN.S).isName(DKN.GTS_PDFA1))
        meant = static_cast<int>(dkDictGetInt(profile->dict, DKN.N));
    }
    if (!meant) writeIntent();
    // With an intent for inks, meant is 4, and it is the resources with screen colours that need
    // sRGB as their default.
    if (meant && meant != 3 && !run_.screenColoured.empty())
      setDefault(run_.screenColoured, DKN.DefaultRGB, addSpace(dkICCGetSRGB(), 3));
    // With 0 the inks get a default in all noted resources; with 3 only where `inkColoured` has
    // some; with 4 the intent explains them already. The profile is added after this check, so
    // that no file carries one that nothing uses.
    if (!run_.inks || meant == 4 || (meant && run_.inkColoured.empty())) return;
    const DKObj inks = addSpace(press, 4);
    setDefault(meant ? run_.inkColoured : run_.resources, DKN.DefaultCMYK, inks);
    // A group names its space outside of any resources.
    dkDocForEachContainer(doc_, [&](const DKObj& container) {
      DKDict* group = dkDictGetDict(container.asDict(), DKN.Group);
      if (dkDictGet(group, DKN.CS).isName(DKN.DeviceCMYK)) dkDictPut(group, DKN.CS, inks);
    });
  }

  // Returns a reference, so that however many resources use the space, the profile is in the file
  // once.
  DKObj addSpace(const std::string& profile, int components) {
    DKArray* space = dkArrayCreate(doc_, doc_->pool);
    dkArrayAppend(space, DKObj(DKN.ICCBased));
    dkArrayAppend(space, DKObj::Ref(addProfile(profile, components)));
    return DKObj::Ref(dkDocAddObj(doc_, DKObj(space)));
  }

  static void setDefault(const std::set<DKDict*>& all, DKName name, const DKObj& space) {
    for (DKDict* resources : all) {
      DKDict* spaces = dkDictMakeDict(resources, DKN.ColorSpace);
      // A default that the file has already is what its colours were made with, and stays.
      if (!dkDictFind(spaces, name)) dkDictPut(spaces, name, space);
    }
  }

  // Replaces the whole list, intents for other purposes included. `setColours` must have taken the
  // press profile from the old ones by then.
  void writeIntent() {
    DKDict* intent = dkDictCreate(doc_, doc_->pool);
    const auto put = [&](const char* key, std::string_view text) {
      dkDictPut(intent, dkNameCreate(key), DKObj(dkStringCreate(doc_->pool, text)));
    };
    put("Info", "sRGB IEC61966-2.1");
    put("OutputCondition", "");
    put("OutputConditionIdentifier", "Custom");
    put("RegistryName", "http://www.color.org");
    dkDictPut(intent, DKN.S, DKObj(DKN.GTS_PDFA1));
    dkDictPut(intent, DKN.Type, DKObj(dkNameCreate("OutputIntent")));
    dkDictPut(intent, dkNameCreate("DestOutputProfile"), DKObj::Ref(addProfile(dkICCGetSRGB(), 3)));
    // Twice, which the standard allows: readers that are built on Poppler take a single intent for the colours of the
    // screen, and show vivid colours black by it.
    DKArray* intents = dkArrayCreate(doc_, doc_->pool);
    const DKObj own = DKObj::Ref(dkDocAddObj(doc_, DKObj(intent)));
    for (int i = 0; i < 2; ++i) dkArrayAppend(intents, own);
    dkDictPut(catalog_, DKN.OutputIntents, DKObj::Ref(dkDocAddObj(doc_, DKObj(intents))));
  }

  bool isForInks(std::string_view profile) const {
    constexpr std::size_t kVersion = 8, kSpace = 16;
    // A profile begins with a header of 128 bytes; the size check comes first, so that both reads
    // stay within it. Byte 8 is the main version: PDF/A-1 takes profiles up to 2, the later parts
    // up to 4.
    return profile.size() > 128 && profile.substr(kSpace, 4) == "CMYK" && profile[kVersion] < (run_.part == 1 ? 3 : 5);
  }

  DKPDFARun& run_;
  DKDoc* doc_;
  std::unordered_set<const DKDict*> counted_;  ///< bookmarks; damaged ones lead to each other
  DKDict* catalog_;
};

}  // namespace

// Part 1 keeps no attached file, part 3 keeps each. Part 2 keeps one only if it is a PDF that
// opens without a password and says of itself that it is PDF/A-1 or PDF/A-2; whether that is true
// isn't tested. Comments and the list of attachments both ask here, so they decide alike.
bool dkPDFAKeepsFile(const DKPDFARun& run, const DKDict* spec) {
  if (run.part != 2) return run.part > 2;
  const DKDict* files = dkDictGetDict(spec, DKN.EF);
  const DKStream* file = dkDictGet(files, DKN.F).asStream();
  DKStreamData data;
  std::unique_ptr<DKDoc> doc;
  const VNKErrorGuard guard;  // what is no document stays out
  // The cheap look at the first bytes spares opening what can't be a PDF. The bytes are moved into
  // the source, so `data` is empty afterwards.
  if (!file || dkStreamDecode(file, data) != 0 || !data.bytes.starts_with("%PDF") ||
      dkDocOpenSource(VNKSource::FromMemory(std::move(data.bytes)), {}, doc) != 0)
    return false;
  const int part = dkDocGetArchiveClaim(doc.get()).part;
  return part == 1 || part == 2;
}

int dkPDFAConvertCatalog(DKPDFARun& run) {
  return Catalog(run).Run();
}
