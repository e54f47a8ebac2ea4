#include "dkd/form/dklink.h"

#include <algorithm>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

bool dkDocReadDest(DKDoc* doc, const DKObj& value, DKDest& dest) {
  const DKArray* array = dkDocFindDest(doc, value);
  if (!dkArrayGetCount(array)) return false;
  const DKObj& page = array->items[0];
  dest = {};
  dest.page = page.type == DKType::Ref ? dkDocFindPage(doc, page.ref) : static_cast<int>(page.asInt(-1));
  if (dest.page < 0 || dest.page >= dkDocGetPageCount(doc)) return false;

  const DKName name = dkArrayGet(array, 1).asName();
  const std::string_view fit = name ? name->view() : "";
  const auto position = [&](std::size_t index, bool& has, double& number) {
    constexpr double kUnchanged = -32768;  // some writers say so what others leave out
    const DKObj given = dkArrayGet(array, index);
    has = given.isNumber() && given.asReal() != kUnchanged;
    number = given.asReal();
  };
  if (fit == "XYZ") {
    dest.fit = DKDest::Position;
    position(2, dest.hasLeft, dest.left);
    position(3, dest.hasTop, dest.top);
    dest.zoom = std::clamp(dkArrayGet(array, 4).asReal(), 0.0, 64.0);
  } else if (fit == "FitH" || fit == "FitBH") {
    dest.fit = fit == "FitH" ? DKDest::Width : DKDest::VisibleWidth;
    position(2, dest.hasTop, dest.top);
  } else if (fit == "FitR") {
    dest.fit = DKDest::Rectangle;
    const double x1 = dkArrayGet(array, 2).asReal(), y1 = dkArrayGet(array, 3).asReal();
    const double x2 = dkArrayGet(array, 4).asReal(), y2 = dkArrayGet(array, 5).asReal();
    dest.view = {std::max(y1, y2), std::min(x1, x2), std::min(y1, y2), std::max(x1, x2)};
  }
  return true;
}

DKArray* dkDestToArray(DKDoc* doc, const DKDest& dest) {
  if (dest.page < 0 || dest.page >= dkDocGetPageCount(doc)) {
    vnkErrorSet(VNK_OUT_OF_RANGE, "The document has no page %d", dest.page + 1);
    return nullptr;
  }
  DKArray* array = dkArrayCreate(doc, doc->pool, 6);
  const auto add = [array](std::initializer_list<DKObj> values) {
    for (const DKObj& value : values) dkArrayAppend(array, value);
  };
  const DKObj left = dest.hasLeft ? DKObj(dest.left) : DKObj(), top = dest.hasTop ? DKObj(dest.top) : DKObj();
  const Rect& view = dest.view;
  add({DKObj::Ref(doc->pages[static_cast<std::size_t>(dest.page)].ref)});
  switch (dest.fit) {
    case DKDest::Page:
      add({DKObj(DKN.Fit)});
      break;
    case DKDest::Position:
      add({DKObj(DKN.XYZ), left, top, DKObj(dest.zoom)});
      break;
    case DKDest::Rectangle:
      add({DKObj(dkNameCreate("FitR")), DKObj(view.left), DKObj(view.bottom), DKObj(view.right), DKObj(view.top)});
      break;
    case DKDest::VisibleWidth:
      add({DKObj(dkNameCreate("FitBH")), top});
      break;
    case DKDest::Width:
      add({DKObj(dkNameCreate("FitH")), top});
      break;
  }
  return array;
}

std::string dkFileSpecGetName(const DKObj& file) {
  const DKDict* fileSpec = file.asDict();
  const DKObj wide = dkDictGet(fileSpec, dkNameCreate("UF"));
  const DKObj name = !wide.isNull() ? wide : fileSpec ? dkDictGet(fileSpec, DKN.F) : file;
  return istrtoUTF8(dkString2ichar(name.asString()));
}

// The zoom stays, and the page is seen from its top. -1 when there is no such page.
static DKDest readPageTurn(const DKDoc* doc, const DKDict* action, int from) {
  const DKName name = dkDictGetName(action, dkNameCreate("N"));
  const std::string_view turn = name ? name->view() : "";
  const int last = dkDocGetPageCount(doc) - 1;
  DKDest dest;
  dest.fit = DKDest::Position;
  if (turn == "FirstPage") dest.page = 0;
  if (turn == "LastPage") dest.page = last;
  if (turn == "PrevPage") dest.page = from - 1;
  if (turn == "NextPage" && from < last) dest.page = from + 1;
  return dest;
}

DKLink dkDictReadLink(DKDoc* doc, const DKDict* annot, int from) {
  DKLink link;
  DKObj dest = dkDictGet(annot, DKN.Dest);
  const DKDict* action = dkDictGetDict(annot, DKN.A);
  const DKName type = dkDictGetName(action, DKN.S);
  const std::string_view kind = type ? type->view() : "";
  if (kind == "GoTo") dest = dkDictGet(action, DKN.D);
  if (kind == "URI") {
    link.kind = DKLink::URI;
    link.target = dkDictGet(action, dkNameCreate("URI")).asString();
  } else if (kind == "GoToR" || kind == "Launch") {
    link.kind = DKLink::File;
    link.newWindow = dkAnnotGetNewWindow(action).value_or(false);
    link.target = dkFileSpecGetName(dkDictGet(action, DKN.F));
  } else if (kind == "Named" && from >= 0) {
    link.dest = readPageTurn(doc, action, from);
    if (link.dest.page >= 0) link.kind = DKLink::Place;
  } else if (dkDocReadDest(doc, dest, link.dest)) {
    link.kind = DKLink::Place;
  }
  return link;
}

DKLink dkAnnotGetLinkAt(DKDoc* doc, const DKDict* annot, Point point, int from) {
  Rect box;
  if (!annot || !dkDictGet(annot, DKN.Subtype).isName(DKN.Link) || dkDictGetInt(annot, DKN.F) & DK_ANNOT_HIDDEN ||
      !dkArrayToRect(dkDictGetArray(annot, DKN.Rect), box) || !rectHasPoint(box, point))
    return {};
  DKLink link = dkDictReadLink(doc, annot, from);
  link.box = box;
  return link;
}

DKLink dkPageFindLink(DKPage* page, Point point, int from) {
  const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
  for (std::uint32_t i = dkArrayGetCount(annots); i-- > 0;) {
    DKLink link = dkAnnotGetLinkAt(page->doc, dkArrayGet(annots, i).asDict(), point, from);
    if (link.kind != DKLink::None) return link;
  }
  return {};
}
