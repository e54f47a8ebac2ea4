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
    if (text.owners[i] && !vnkIsSpace(text.text[i])) ++letters[text.owners[i]];
  }
  return letters;
}

// Of the line that is read first.
Rect firstLine(DKPage* page) {
  Rect line;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Text && (rectIsEmpty(line) || each->bbox.top > line.top)) line = each->bbox;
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
    if (!opens({}) && !opens(document.GetDKDoc()->password)) return false;
  }
  DKPage* source = dkDocGetPage(copied.get(), 0);
  const Rect box = dkPageVisibleBounds(source), line = firstLine(source);
  const bool below = at.x > box.left - kBeside && at.x < box.right + kBeside;
  const DKMatrix move = dkMatrixTranslation(below ? 0 : at.x - box.left, at.y - rectCentre(line).y);
  return document.Edit("Paste", DK_PERM_MODIFY, {DocChange::Look | DocChange::Text, index, index}, [&] {
    std::vector<DKVisual*> pasted;
    return dkPagePasteObjects(dkDocGetPage(document.GetDKDoc(), index), source, move, pasted);
  });
}
