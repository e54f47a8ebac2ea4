#include "dkd/content/dkpagestream.h"

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <vector>

#include "dkd/content/dkcontentwrite.h"
#include "dkd/content/dkpageplace.h"
#include "dkd/content/dkresources.h"
#include "dkd/document/dkguides.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkobjectids.h"
#include "dkd/document/dksettings.h"
#include "dkd/edit/dkfieldpages.h"
#include "dkd/file/dkstream.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpatterns.h"
#include "dkd/visual/dkspoken.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

// Images may name a device space that the page replaces.
void keepDefaultSpaces(DKDict* resources, const DKDict* old) {
  for (const DKName key : {DKN.DefaultGray, DKN.DefaultRGB, DKN.DefaultCMYK}) {
    const DKObj* space = dkDictFind(dkDictGetDict(old, DKN.ColorSpace), key);
    if (space) dkDictPut(dkDictMakeDict(resources, DKN.ColorSpace), key, *space);
  }
}

// The resources that the writer asked for, and those that what it named may look for.
void completeResources(DKPage* page, DKDict* resources, const DKDict* old) {
  dkResDictComplete(page->doc, resources, old, page->content->borrowed);
  keepDefaultSpaces(resources, old);
}

// So many that no line gets onto another pixel, where points came out of a matrix. Others have fewer by themselves.
// Pages that are measured in large units need more.
int decimalsFor(const DKPage* page) {
  const double size = std::max(page->mediaBox.width(), page->mediaBox.height());
  return size < 10 ? 7 : size < 100 ? 6 : 5;
}

// The number under which the layout of a page's texts is kept, from 1 on; 0 when it isn't.
int layoutNumber(const DKPage* page) {
  return dkSettings().storeLayoutInfo ? std::max(dkDocFindPage(page->doc, page->ref), 0) + 1 : 0;
}

int incomplete() {
  return vnkErrorSet(VNK_PARSING, "The content of a page could not be read to its end");
}

// Forms that were written anew, by the one that they were made of. An edit of many pages changes a letterhead on each
// of them in the same way: they go on sharing it.
struct WrittenForms {
  std::unordered_map<const DKStream*, std::vector<DKStream*>> byOriginal;
  std::unique_ptr<DKObjMatcher> matcher;
};

// Adds a form to the document, unless there is one like it, which takes its place.
DKStream* addForm(DKDoc* doc, const DKStream* original, DKStream* form) {
  auto& written = dkDocCache<WrittenForms>(doc);
  if (!written.matcher) written.matcher = std::make_unique<DKObjMatcher>(doc);
  std::vector<DKStream*>& known = written.byOriginal[original];
  const auto same = std::find_if(known.begin(), known.end(), [&](DKStream* each) {
    return each->length == form->length && written.matcher->IsSame(DKObj(form), DKObj(each));
  });
  if (same != known.end()) return *same;
  dkDocAddObj(doc, DKObj(form));
  known.push_back(form);
  return form;
}

// The box of a form may have got larger for what moved in it.
void putBox(DKDoc* doc, const DKGroup& form, const DKMatrix& toForm, DKDict* dict) {
  constexpr double kSame = 0.01;  // units of the form
  Rect old;
  if (!dkVisIsFormBox(form.first) || !dkArrayToRect(dkDictGetArray(dict, DKN.BBox), old)) return;
  const DKPath& path = static_cast<const DKGroup*>(form.first)->path;
  const Rect box = dkRectTransform(dkPathGetBounds(path), toForm);
  if (!dkPathIsRectangle(path) || rectInsideTol(box, old, kSame)) return;
  dkDictPut(dict, DKN.BBox, DKObj(dkRectToArray(doc, box)));
}

// A changed form becomes a new object, so that other places and pages which draw it keep the old one.
int writeForm(DKPage* page, DKGroup* group, const DKDict* outerResources) {
  DKDoc* doc = page->doc;
  DKMatrix toForm;
  if (!group->first || !calcInverseMatrix(toForm, dkGroupGetPatternSpace(group))) return 0;  // nothing to be seen
  if (group->damaged) return incomplete();
  // A pattern from outside is lost as soon as an object is painted otherwise, and no operator brings it back.
  std::vector<DKVisual*> objects;
  for (DKVisual* each = group->first; each; each = each->next) objects.push_back(each);
  dkVisListMovePatterns(page, objects, {}, dkGroupGetPatternSpace(group));

  const DKDict* old = dkDictGetDict(group->form->dict, DKN.Resources);
  if (!old) old = outerResources;
  DKDict* resources = dkDictCreate(doc, doc->pool);
  DKContentWriter writer(doc, old, resources, decimalsFor(page));
  writer.KeepLayout(layoutNumber(page));
  writer.WriteForm(group, toForm);
  completeResources(page, resources, old);

  DKDict* dict = dkDictCopy(doc, doc->pool, group->form->dict);
  dkDictPut(dict, DKN.Resources, DKObj(resources));
  putBox(doc, *group, toForm, dict);
  if (group->transparency && !dkDictGet(dkDictGetDict(dict, DKN.Group), DKN.S).isName(DKN.Transparency)) {
    DKDict* attributes = dkDictCreate(doc, doc->pool);
    dkDictPut(attributes, DKN.Type, DKObj(DKN.Group));
    dkDictPut(attributes, DKN.S, DKObj(DKN.Transparency));
    dkDictPut(dict, DKN.Group, DKObj(attributes));
  }
  group->form = addForm(doc, group->form, dkStreamCreate(doc, doc->pool, dict, writer.Take()));
  return 0;
}

// The innermost ones first: those around them name the new objects.
int writeChangedForms(DKPage* page, DKGroup* group, const DKDict* resources) {
  const DKDict* own = group->form ? dkDictGetDict(group->form->dict, DKN.Resources) : nullptr;
  const DKDict* inner = own ? own : resources;
  for (DKVisual* each = group->first; each; each = each->next) {
    if (each->kind != DKVisualKind::Group) continue;
    if (const int error = writeChangedForms(page, static_cast<DKGroup*>(each), inner)) return error;
  }
  if (group->form && group->changed) {
    if (const int error = writeForm(page, group, resources)) return error;
  }
  group->changed = false;
  return 0;
}

}  // namespace

int dkPageWriteForms(DKPage* page) {
  const DKPageContent* content = dkPageGetContent(page);
  dkPageCheckSpoken(page);
  return content->complete ? writeChangedForms(page, content->root, page->resources) : incomplete();
}

int dkPageStreamModify(DKPage* page) {
  if (dkSettings().storeLayoutInfo) dkPageCheckFrames(page);
  DKDoc* doc = page->doc;
  DKDict* resources = dkDictCreate(doc, doc->pool);
  if (const int error = dkPageWriteForms(page)) return error;
  DKContentWriter writer(doc, page->resources, resources, decimalsFor(page));
  writer.KeepLayout(layoutNumber(page));
  writer.Write(dkPageGetContent(page)->root);
  completeResources(page, resources, page->resources);
  if (const DKObj* guides = dkDictFind(page->resources, kGuideResources))
    dkDictPut(resources, kGuideResources, *guides);
  DKStream* stream = dkStreamCreate(doc, doc->pool, nullptr, writer.Take());
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc, DKObj(stream))));
  dkPageForgetOldContents(page);
  dkDictPut(page->dict, DKN.Resources, DKObj(resources));
  page->resources = resources;
  page->changed = false;
  dkPageStoreFieldIDs(page);
  dkPageSetValidStructure(page, dkPageStoreFrames(page));
  return 0;
}
