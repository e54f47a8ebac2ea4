/*
 * Reads page content into a tree of objects. The streams of a page are decoded and joined to one
 * program, an interpreter runs it into a new content record, and the page keeps that record for
 * later calls. Forms, patterns and glyphs go through the same interpreter, but their record
 * belongs to the caller. Whether decoding and interpreting reached the end is remembered, and
 * decides if the page may be edited.
 */
#include "dkd/visual/dkpagecontent.h"

#include "dkd/content/dkinterpreter.h"
#include "dkd/content/dkresources.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfieldpages.h"
#include "dkd/file/dkstream.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dkpagetidy.h"
#include "dkd/visual/dkspoken.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dkvisflags.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

// All content streams of a page are one program; an operator may even begin in one and end in the next.
bool dkPageGetProgram(const DKPage* page, std::string& program, std::vector<std::size_t>* seams) {
  const DKObj contents = dkDictGet(page->dict, DKN.Contents);
  bool whole = true;
  const auto add = [&](const DKObj& value) {
    // Missing contents are an empty page, not a damaged one. A stream that cannot be decoded is
    // left out, while those after it are still read.
    if (value.isNull()) return;
    DKStreamData data;
    data.most = DKInterpreter::kLongest;
    if (!value.asStream() || dkStreamDecode(value.stream, data) != 0) {
      whole = false;
      return;
    }
    whole &= !data.damaged;
    if (program.empty())
      program = std::move(data.bytes);
    else
      program += data.bytes;
    if (program.size() > DKInterpreter::kLongest) {
      program.resize(DKInterpreter::kLongest);
      program.shrink_to_fit();
      whole = false;
    }
    // The seam is noted before the line break is added: streams "q" and "Q" give "q\nQ\n" with
    // seams 1 and 3. The break keeps a number at the end of one stream from running into one at
    // the start of the next.
    if (seams) seams->push_back(program.size());
    program += '\n';
  };
  if (const DKArray* array = contents.asArray()) {
    for (std::uint32_t i = 0; i < array->count; ++i) add(dkArrayGet(array, i));
  } else {
    add(contents);
  }
  return whole;
}

DKPageContent* dkPageGetContent(DKPage* page, VNKProgress* progress) {
  if (!page->content) {
    // The page gets it when it is finished: asking for progress may run code that looks at the page. When that code
    // needs the objects it reads them itself, and what it got is what counts.
    auto content = std::make_unique<DKPageContent>();
    std::string program;
    std::vector<std::size_t> seams;
    const bool whole = dkPageGetProgram(page, program, &seams);
    DKInterpreter interpreter(page->doc, *content);
    interpreter.SetProgress(progress);
    interpreter.SetPaper(page->cropBox);
    const std::vector<const DKDict*> outer = dkPageGetOuterResources(page);
    interpreter.SetOuterResources(outer);
    if (dkPageHasValidStructure(page)) interpreter.ReadLayout();
    interpreter.Run(program, page->resources, seams);
    interpreter.Finish();
    if (progress && progress->cancelled()) return nullptr;
    // A nested call has filled the page meanwhile. Its record stays, because pointers to its
    // objects may already be in use, and the one built here is dropped.
    if (page->content) return page->content.get();
    dkContentTidy(*content);
    dkContentTidyTexts(*content);
    // Both have to be true: the interpreter may finish without trouble on a program from which a
    // stream is missing.
    content->complete &= whole;
    page->content = std::move(content);
    // These steps are handed the page and not the record, so they come after it is in place;
    // asking for the content then returns it instead of reading again.
    dkPageNoteSpoken(page);
    dkPageNoteFrames(page);
    dkPageTakeFields(page);
    dkPageTakeResources(page, outer);
    dkPageRestoreHidden(page);
  }
  return page->content.get();
}

bool dkPageIsEditable(DKPage* page, const DKVisual* within) {
  bool whole = dkPageGetContent(page)->complete;
  // Goes from the object up to the root, as a damaged group anywhere around it rules out the
  // change.
  for (; within; within = within->parent)
    whole &= within->kind != DKVisualKind::Group || !static_cast<const DKGroup*>(within)->damaged;
  return whole;
}

int dkPageCheckEditable(DKPage* page, const DKVisual* within) {
  return dkPageIsEditable(page, within)
             ? 0
             : vnkErrorSet(VNK_PARSING, "This page is damaged: its objects can be seen, but not changed");
}

Rect dkPageVisibleBounds(DKPage* page) {
  Rect bounds;
  return dkPageContentBounds(page, bounds) ? bounds : page->cropBox;
}

std::unique_ptr<DKPageContent> dkContentFromStream(DKDoc* doc, DKStream* stream, const DKDict* resources,
                                                   const DKMatrix& matrix, const DKGState* start) {
  auto content = std::make_unique<DKPageContent>();
  DKInterpreter interpreter(doc, *content);
  interpreter.SetStart(matrix, start);
  DKStreamData data;
  if (dkStreamDecode(stream, data) == 0) {
    interpreter.SetOuterResources({resources});
    interpreter.Run(data.bytes, dkDictGetDict(stream->dict, DKN.Resources));
  }
  // Also reached when the stream could not be decoded: the caller gets a record in any case, not
  // nullptr.
  interpreter.Finish();
  return content;
}

std::unique_ptr<DKPageContent> dkContentFromForm(DKDoc* doc, DKStream* form, const DKDict* resources,
                                                 const DKMatrix& matrix, const DKObj& layer) {
  auto content = std::make_unique<DKPageContent>();
  DKInterpreter interpreter(doc, *content);
  interpreter.SetStart(matrix, nullptr);
  interpreter.SetOuterResources({resources});
  // The stream is passed on undecoded, with its layer, since the interpreter treats it as a form
  // being drawn and not as a bare program.
  interpreter.DrawForm(form, layer);
  interpreter.Finish();
  return content;
}
