/*
 * Fills in the first page of a document: places in square brackets get texts, and pictures get
 * other files or are removed. The caller's two callbacks decide what goes where, and a pass whose
 * callback isn't set is skipped. Texts come before pictures. The first error reported ends the
 * work, and nothing here takes back what was changed until then.
 */
#include "corvan2/doc/replace/filltemplate.h"

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfields.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkinsertimage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

// From the last place to the first: what is put there may have brackets itself.
int fillTexts(DKPage* page, const VNKTemplateValues& values, VNKTemplateDone& done) {
  VNKReplaceWhat what{.search = {.text = u"[*]", .matchCase = true, .wildcards = true}, .text = {}};
  what.how.reflow = DKReflowMode::Para;
  const DKPageText text = vnkPageGetText(page);
  const std::vector<DKTextRange> places = vnkPageFindText(page, text, what.search, {});
  for (std::size_t i = places.size(); i-- > 0;) {
    // The callback gets the place as it stands on the page, brackets included. Without a value the
    // place stays as it is.
    const std::optional<istr> value = values.text(istrview(text.text).substr(places[i].first, places[i].length));
    if (!value) continue;
    what.text = *value;
    DKReplaceCount count;
    // The places were counted before any change, so `i` fits only while those in front are
    // untouched: of three, 2 is filled first, then 1, then 0.
    if (const int error = vnkPageReplaceText(page, what, count, static_cast<int>(i))) return error;
    done.texts += count.replaced;
  }
  return 0;
}

// The file whose proxy a picture is, else its name among the page's resources.
std::string nameOf(const DKPage* page, const DKImage* image) {
  static const DKName kOPI = dkNameCreate("OPI");
  const DKDict* versions = image->stream ? dkDictGetDict(image->stream->dict, kOPI) : nullptr;
  if (versions) {
    for (const DKDictEntry& each : *versions) {
      const DKDict* proxy = dkDictGet(versions, each.key).asDict();
      const DKObj file = dkDictGet(proxy, DKN.F);
      // F is either the name itself or a dictionary whose own F has it. The first version with a
      // name that isn't empty wins.
      const DKObj name = file.asDict() ? dkDictGet(file.asDict(), DKN.F) : file;
      if (!name.asString().empty()) return istrtoUTF8(dkString2ichar(name.asString()));
    }
  }
  const DKDict* objects = dkDictGetDict(page->resources, DKN.XObject);
  if (objects)
    for (const DKDictEntry& each : *objects)
      if (image->ref && each.value.type == DKType::Ref && each.value.ref == image->ref)
        return std::string(each.key->view());
  // An empty name makes fillPictures pass the picture over.
  return {};
}

int fillPictures(DKPage* page, const VNKTemplateValues& values, VNKTemplateDone& done) {
  for (DKImage* image : dkPageGetImageArray(page, true)) {
    const std::string name = nameOf(page, image);
    const std::optional<std::string> path = name.empty() ? std::nullopt : values.picture(name);
    if (!path || !dkPageIsEditable(page, image)) continue;
    // Counts pictures that are removed, too. No path at all leaves a picture alone, while an empty
    // one takes it out.
    ++done.pictures;
    if (path->empty()) {
      dkPageRemoveVisObject(page, image);
      continue;
    }
    DKImage* now = nullptr;
    const DKInsertImage request{.path = *path, .target = image, .fit = DKInsertImage::Inside};
    if (const int error = dkInsertImageApply(page, request, now)) return error;
  }
  return 0;
}

}  // namespace

int vnkDocFillTemplate(DKDoc* doc, const VNKTemplateValues& values, VNKTemplateDone& done) {
  DKPage* page = dkDocGetPage(doc, 0);
  if (!page) return vnkErrorCode();
  if (const int error = dkPageCheckEditable(page)) return error;
  const int error = values.text ? fillTexts(page, values, done) : 0;
  return error || !values.picture ? error : fillPictures(page, values, done);
}
