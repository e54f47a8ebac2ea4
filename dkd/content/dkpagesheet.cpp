/*
 * Turns pages into forms and forms into pages. Going one way, pending edits are written to the
 * page's stream before its crop box is wrapped as a form; going the other, fresh resources and a
 * short program that draws the given forms in order replace what the page had.
 */
#include "dkd/content/dkpagesheet.h"

#include <string>

#include "dkd/content/dkpageplace.h"
#include "dkd/content/dkpagestream.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnknumbers.h"

void dkPageSetForms(DKPage* page, const std::vector<DKPlacedForm>& forms) {
  DKDoc* doc = page->doc;
  DKDict* resources = dkDictCreate(doc, doc->pool);
  DKDict* objects = dkDictMakeDict(resources, DKN.XObject);
  std::string program;
  for (const DKPlacedForm& each : forms) {
    // The count grows with each entry, so the names run Fm0, Fm1 and so on.
    const std::string name = "Fm" + std::to_string(objects->count);
    dkDictPut(objects, dkNameCreate(name), DKObj::Ref(each.form));
    program += "q ";
    if (each.multiplies) {
      DKDict* state = dkDictMakeDict(dkDictMakeDict(resources, DKN.ExtGState), dkNameCreate("Multiply"));
      dkDictPut(state, dkNameCreate("BM"), DKObj(dkNameCreate("Multiply")));
      program += "/Multiply gs ";
    }
    const DKMatrix& m = each.matrix;
    for (const double value : {m.a, m.b, m.c, m.d, m.e, m.f}) {
      vnkAppendReal(program, value);
      program += ' ';
    }
    program += "cm /" + name + " Do Q\n";
  }
  dkDictPut(page->dict, DKN.Resources, DKObj(resources));
  dkDictPut(page->dict, DKN.Contents,
            DKObj::Ref(dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, nullptr, program)))));
  page->resources = resources;
  // Objects read from the old content must go, or a later write would put them back over this
  // program.
  page->content.reset();
  page->changed = false;
  dkPageCountChange(page);
}

int dkPageGetAsForm(DKPage* page, DKRef& form) {
  if (page->changed) {
    if (const int error = dkPageStreamModify(page)) return error;
  }
  form = dkPageMakeForm(page, page->cropBox, {})->dict->ref;
  return 0;
}
