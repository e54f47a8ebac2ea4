/*
 * Carries whole text objects from page to page by way of the clipboard, as the bytes of a small
 * PDF. CopyPlacedTexts compares the marked letters of each text with all the letters it has, and
 * exports the texts when none of them is cut. PastePlacedTexts opens those bytes as a document in
 * memory and puts its objects on the target page in a single edit. Places are worked out in the
 * coordinates of the pages as shown, then turned back into those of the target page.
 */
#include "editor/text/placedtexts.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <algorithm>
#include <map>

#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkpagequery.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "sevo/shell/mainframe.h"
#include "utils/clipboardformats.h"

namespace {

std::map<DKText*, std::size_t> countLetters(const DKPageText& text, std::size_t first, std::size_t end) {
  std::map<DKText*, std::size_t> letters;
  for (std::size_t i = first; i < end; ++i) {
    // Blanks and letters without an owner don't count, so a mark that misses just the space at the
    // end of a text still takes the text whole.
    if (text.owners[i] && !vnkIsSpace(text.text[i])) ++letters[text.owners[i]];
  }
  return letters;
}

// Of the line that is read first, as the page is shown.
Rect firstLine(DKPage* page) {
  const DKMatrix shown = dkPageGetMatrix(page);
  Rect line;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    const Rect box = dkRectTransform(each->bbox, shown);
    if (each->kind == DKVisualKind::Text && (rectIsEmpty(line) || box.top > line.top)) line = box;
  }
  return line;
}

}  // namespace

QString GetPlacedTextsFormat() {
  return QStringLiteral("application/x-dovra-placed-texts");
}

QByteArray CopyPlacedTexts(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  const std::map<DKText*, std::size_t> all = countLetters(text, 0, text.text.size()),
                                       marked = countLetters(text, range.first, range.first + range.length);
  std::vector<DKVisual*> objects;
  for (const auto& [owner, letters] : marked) {
    if (all.at(owner) != letters) return {};
    objects.push_back(owner);
  }
  const VNKErrorGuard guard;
  std::string path, bytes;
  if (objects.empty() || vnkTmpName(path, "pdf")) return {};
  const bool written = dkPageExportObjects(page, objects, path) == 0 && vnkReadFile(path, bytes) == 0;
  vnkUnlink(path);
  return written ? QByteArray::fromStdString(bytes) : QByteArray();
}

bool PastePlacedTexts(CMainFrame& frame, int index, Point at) {
  constexpr double kBeside = 36;  // points that people click beside a column and mean it
  if (!ClipboardOffers(GetPlacedTextsFormat())) return false;
  const std::string bytes = QGuiApplication::clipboard()->mimeData()->data(GetPlacedTextsFormat()).toStdString();
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  std::unique_ptr<DKDoc> copied;
  {
    const VNKErrorGuard guard;
    const auto opens = [&](const istr& password) {
      return dkDocOpenSource(VNKSource::FromMemory(bytes), password, copied) == 0 &&
             dkDocGetPageCount(copied.get()) > 0;
    };
    // The second attempt takes the password of the document that is pasted into. Bytes that open
    // with neither, or that hold no page, paste nothing.
    if (!opens({}) && !opens(document.GetDKDoc()->password)) return false;
  }
  DKPage* source = dkDocGetPage(copied.get(), 0);
  // As the pages are shown: they may be turned otherwise.
  const DKMatrix from = dkPageGetMatrix(source), to = dkPageGetMatrix(dkDocGetPage(document.GetDKDoc(), index));
  DKMatrix back;
  if (!calcInverseMatrix(back, to)) return false;
  const Rect box = dkRectTransform(dkPageVisibleBounds(source), from), line = firstLine(source);
  at = dkPointTransform(at, to);
  const bool below = at.x > box.left - kBeside && at.x < box.right + kBeside;
  // With a box from 100 to 300, a click at x = 70 lies between 64 and 336, so the columns stay;
  // one at 400 moves everything 300 to the right. The height follows the click in both cases,
  // measured at the centre of the first line.
  const DKMatrix shift = dkMatrixTranslation(below ? 0 : at.x - box.left, at.y - rectCentre(line).y);
  const DKMatrix move = dkMatrixConcat(dkMatrixConcat(from, shift), back);
  return document.Edit("Paste", DK_PERM_MODIFY, {DocChange::Look | DocChange::Text, index, index}, [&] {
    std::vector<DKVisual*> pasted;
    return dkPagePasteObjects(dkDocGetPage(document.GetDKDoc(), index), source, move, pasted);
  });
}
