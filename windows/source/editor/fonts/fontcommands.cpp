// What the frame gets to look after the fonts of a document.
#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "editor/fonts/documentfonts.h"
#include "editor/fonts/fontencoding.h"
#include "editor/fonts/fontreplace.h"
#include "editor/fonts/fontreport.h"
#include "editor/fonts/fontsubs.h"
#include "platform/command.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

// The codes of marked text, each once.
std::vector<DKFontCharUse> findMarked(DKDoc* doc, const MarkedText& marked) {
  // Walks all visuals of each marked page in tree order and tests each character of its texts
  // against the marked quads. The order of the result matters: OnRemap takes the font of the first
  // entry.
  std::vector<DKFontCharUse> uses;
  for (const auto& [index, quads] : marked.places) {
    DKPage* page = dkDocGetPage(doc, index);
    if (!page) continue;
    const DKGroup* root = dkPageGetContent(page)->root;
    for (const DKVisual* visual = root->first; visual; visual = dkVisGetNextInTree(visual, root)) {
      if (visual->kind != DKVisualKind::Text) continue;
      const auto* text = static_cast<const DKText*>(visual);
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const Quad cell = dkTextCell(text, c);
        // A character counts as marked when the middle of its cell lies within the bounds of a
        // marked quad, so a neighbour that is merely touched is left out. A cell from x = 10 to 20
        // needs the mark to reach x = 15.
        const Point middle{(cell.p[0].x + cell.p[2].x) / 2, (cell.p[0].y + cell.p[2].y) / 2};
        const auto isIn = [&](const Quad& quad) { return rectHasPoint(rectFromQuad(quad), middle); };
        // The same code in another font is another sign, so both are compared.
        const auto isSame = [&](const DKFontCharUse& use) { return use.font == text->font && use.code.code == c.code; };
        if (std::ranges::any_of(quads, isIn) && std::ranges::none_of(uses, isSame))
          uses.push_back({{c.code, c.length}, text->font});
      });
    }
  }
  return uses;
}

class FontCommands : public CCmdTarget {
 public:
  // The dialog is only referred to here; AddFonts hands it to the frame separately.
  FontCommands(CMainFrame& frame, FindRepFontDlg& replace) : frame_(frame), replace_(replace) {
    Command(Cmd::RemapFonts, &FontCommands::OnRemap, &FontCommands::OnUpdateRemap);
    Command(Cmd::RemapDocumentFonts, &FontCommands::OnDocumentFonts, frame_.WhenOpen());
    Command(Cmd::FontSubstitutions, &FontCommands::OnSubstitutions, frame_.WhenOpen());
    QObject::connect(&GetWishes(), &Wishes::RemapFont, &frame,
                     [this](const QString& name) { remap(name.toStdString(), {}); });
    // The answer goes back through the references chosen and goOn, so the slot has to run before
    // the emit returns.
    QObject::connect(&GetWishes(), &Wishes::AskFonts, &frame,
                     [&frame](std::vector<DKFontNeed>& needs, QWidget* parent, std::vector<DKFontReplacement>& chosen,
                              bool& goOn) { goOn = AskForFonts(frame, parent, needs, chosen); });
  }

 private:
  void OnDocumentFonts() {
    CDocumentFonts dialog(GetActiveDKDoc(), &frame_);
    const int wanted = dialog.DoModal();
    // The dialog is closed but not destroyed, so its selection can still be read.
    if (wanted == CDocumentFonts::kReplace) replace_.OpenWith(QString::fromStdString(dialog.GetFont()));
    if (wanted == CDocumentFonts::kRemap) remap(dialog.GetFont(), {});
  }
  void OnSubstitutions() { CFontSubs(frame_).DoModal(); }

  void OnUpdateRemap(CCmdUI& ui) {
    ui.Enable(frame_.IsDocumentOpen());
    // The view is asked for marked text only when a document is open.
    const bool marked = frame_.IsDocumentOpen() && !frame_.GetSevoView().GetMarkedText().places.empty();
    ui.SetText(translated(marked ? "&Remap Selected Characters..." : "&Remap Fonts..."));
  }

  void OnRemap() {
    const std::vector<DKFontCharUse> marked = findMarked(GetActiveDKDoc(), frame_.GetSevoView().GetMarkedText());
    QString font;
    Q_EMIT GetWishes().AskTextFont(font);
    // Marked characters win over the font that AskTextFont gave, since the dialog has to open at a
    // font that contains them.
    if (!marked.empty()) font = QString::fromStdString(dkFontGetName(marked.front().font));
    remap(font.toStdString(), marked);
  }
  void remap(const std::string& font, const std::vector<DKFontCharUse>& marked) {
    FontEncodingDlg dialog(frame_, font, marked);
    // Changes are written only after OK; with any other end they go with the dialog.
    if (dialog.DoModal() == QDialog::Accepted) WriteIntoFonts(frame_, dialog.GetChanges());
  }

  CMainFrame& frame_;
  FindRepFontDlg& replace_;
};

}  // namespace

void AddFonts(CMainFrame& frame) {
  auto replace = std::make_unique<FindRepFontDlg>(frame);
  // The reference stays good after the move below, because moving the unique_ptr leaves the dialog
  // where it is.
  frame.AddCommands(std::make_unique<FontCommands>(frame, *replace));
  frame.AddCommands(std::move(replace));
  frame.AddCommands(std::make_unique<FontReportDialog>(frame));
  frame.AddCommands(std::make_unique<FindRepFontSizeDlg>(frame));
}
