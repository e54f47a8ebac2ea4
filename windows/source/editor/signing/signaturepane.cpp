/*
 * Shows the signatures of the open document in a tree with details below it, marks their fields on
 * the page, and sums them up in a coloured label. Pane and label both follow DocSignatures: when
 * it emits Checked, fill() makes the rows anew and refresh() the label. Rows hold only numbers,
 * with which select() looks into signatures_.Get(), so the rows and that list must stem from the
 * same check. What select() finds is kept in signature_, shown_, markedPage_ and marked_ for
 * trust(), fill() and paint(). The functions at the top turn the engine's results into translated
 * text.
 */
#include "editor/signing/signaturepane.h"

#include <QHeaderView>
#include <QPainter>
#include <QPushButton>
#include <QRegularExpression>
#include <QSplitter>
#include <QStyledItemDelegate>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "editor/signing/signingcommands.h"
#include "global/icharexpand.h"
#include "global/vnkerror.h"
#include "platform/icons.h"
#include "platform/resource.h"
#include "sevo/document/docsignatures.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/qttext.h"

namespace {

constexpr int kSignature = Qt::UserRole, kCertificate = Qt::UserRole + 1;  // numbers; -1 for none

struct State {
  const char* icon;
  const char* text;
  QColor colour;
};
// The state itself is the index, so the rows must stand in the order of DKSignedState, and a state
// added there needs a row here. The table is static, so callers may keep the reference.
const State& describe(DKSignedState state) {
  static const State states[] = {
      {"certified", "This document's signature is certified.", QColor(150, 255, 150)},
      {"certified", "This document's signatures are certified.", QColor(180, 225, 255)},
      {"problems", "At least one signature has problems.", QColor(255, 200, 150)},
      {"invalid", "At least one signature is invalid.", QColor(255, 150, 150)},
  };
  return states[static_cast<int>(state)];
}

// The engine names pages and drawings in English, and tells by a number how many words it leaves out.
QString withPages(QString text) {
  // The look-behinds accept a page only at the start or after the end of an entry, so words quoted
  // from the document mostly stay as they are: in `page 3 "see page 4"` only the first number is
  // taken for a page.
  static const QRegularExpression page(QStringLiteral("(?:^|(?<=[\"\\dg]; ))page (\\d+)")),
      more(QStringLiteral("(?<=\") \\+(\\d+)")), drawing(QStringLiteral("(?<=[\"\\d]), a drawing(?=;|$)"));
  text.replace(drawing, QStringLiteral(", ") + translated("a drawing"));
  // arg() puts the text \1 where the number belongs, and replace() then fills in what the pattern
  // caught, so a translation may place the number where it likes.
  text.replace(page, translated("Page %1").arg(QStringLiteral("\\1")));
  // Turns `"total" +5` into `"total" and 5 more`.
  return text.replace(more, u' ' + translated("and %1 more").arg(QStringLiteral("\\1")));
}

// What was changed. The engine says where that is: on a page, or in the objects of the file, which tell people nothing.
QString changedPart(const QString& where) {
  // The first entry that fits wins, so "Root" has to stay behind the longer paths that begin with
  // it.
  constexpr std::pair<const char*, const char*> kParts[] = {{"Root/Pages", "Pages"},
                                                            {"Root/AcroForm", "Form fields"},
                                                            {"Root/Outlines", "Bookmarks"},
                                                            {"Root/OCProperties", "Layers"},
                                                            {"Info", "Document Properties"},
                                                            {"Metadata", "Document Properties"},
                                                            {"Root", "Settings of the document"}};
  if (where.startsWith(QStringLiteral("page "))) return withPages(where);
  bool one = false;
  // The third part of the path is the page, counted from 0: "Root/Pages/4/Contents" gives 4 and is
  // shown as page 5. If that part is no number, the table below answers with "Pages".
  const int page = where.section(u'/', 2, 2).toInt(&one);
  if (one && where.startsWith(QStringLiteral("Root/Pages/"))) return translated("Page %1").arg(page + 1);
  for (const auto& [part, name] : kParts)
    if (where.startsWith(QLatin1String(part))) return translated(name);
  return translated("Structure of the file");
}

// Gives the English text, which the caller has to translate. There is no default, so that a
// compiler can warn when a new group has no name here.
const char* nameOf(DKTrustGroup group) {
  switch (group) {
    case DKTrustGroup::TrustList:
      return "Adobe Approved Trust List (AATL)";
    case DKTrustGroup::EuropeanList:
      return "European Union Trust List (EUTL)";
    case DKTrustGroup::UserAnchor:
      return "User trusted anchor";
    case DKTrustGroup::System:
      return "System trusted anchor";
    case DKTrustGroup::UserSelfSigned:
      return "User trusted self signing certificate";
    case DKTrustGroup::Personal:
      return "System trusted self signing certificate";
    case DKTrustGroup::None:
      break;
  }
  return "";
}

// Of a field, or the first of several; nullptr for one that can't be seen.
const DKDict* widgetOf(DKDoc* doc, DKRef field) {
  const DKDict* dict = dkDocGetObj(doc, field).asDict();
  const DKArray* kids = dkDictGetArray(dict, DKN.Kids);
  // A field without kids is taken for its own widget.
  const DKDict* widget = dkArrayGetCount(kids) ? dkArrayGet(kids, 0).asDict() : dict;
  // A hidden widget counts as none, so its words are not read and no mark is drawn for it.
  return dkDictGetInt(widget, DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW) ? nullptr : widget;
}

// Mostly it says so itself, which saves looking at all pages.
int pageOf(DKDoc* doc, const DKDict* widget) {
  const auto has = [&](int number) {
    const DKPage* page = dkDocGetPage(doc, number);  // nullptr for a damaged one
    return page && dkPageFindAnnot(page, widget) >= 0;
  };
  const DKObj* named = dkDictFind(widget, DKN.P);
  // The page that the widget names is believed only if has() finds the widget among the
  // annotations there. Otherwise the pages are searched from the first one on, and -1 tells that
  // none holds it.
  const int page = named && named->type == DKType::Ref ? dkDocFindPage(doc, named->ref) : -1;
  if (has(page)) return page;
  for (int each = 0; each < dkDocGetPageCount(doc); ++each) {
    if (has(each)) return each;
  }
  return -1;
}

// What its signer had printed on the page, and where. Who signed before has not seen it.
QString wordsOf(DKDoc* doc, const DKSignature& signature) {
  const DKDict* widget = doc ? widgetOf(doc, signature.field) : nullptr;
  const int page = widget ? pageOf(doc, widget) : -1;
  if (page < 0) return {};
  const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(dkDocGetPage(doc, page), widget);
  QStringList words;
  // An appearance may be missing, or hold drawings and no text; both end in an empty string, for
  // which addSignature() adds no row. The text is gathered as QStrings, while look owns the tree
  // only until the end of this function.
  for (const DKVisual* each = look ? look->root : nullptr; each; each = dkVisGetNextInTree(each, look->root))
    if (each->kind == DKVisualKind::Text) words << toQt(dkTextGetString(static_cast<const DKText*>(each)));
  return words.isEmpty() ? QString()
                         : translated("Page %1 shows:").arg(page + 1) + u' ' + words.join(u' ').simplified();
}

// Who has signed after somebody, and where that is seen. Names come from files, and may be as long as a clause.
QString shownLater(const std::vector<DKSignature>& signatures) {
  // Takes a list, so that the pane can ask for one signature and the label for all of them; so do
  // the two functions below.
  QStringList all;
  for (const DKSignature& each : signatures)
    for (const DKShownLater& later : each.shown) {
      const QString name = toQt(istrQuoted(later.signer)).simplified();
      all << (name.isEmpty() ? translated("unnamed") : name) + QStringLiteral(" (") +
                 withPages(QString::fromStdString(later.words)) + u')';
    }
  // When A, B and C sign in turn, C can be listed as later for A and for B, but is to be named
  // once.
  all.removeDuplicates();
  return all.isEmpty()
             ? QString()
             : translated("What these later signers show is theirs alone: %1").arg(all.join(QStringLiteral(", ")));
}

// A set has no doubles and is in order, so pages 5, 2 and 5 become "2, 5". The numbers are printed
// as they are and must already count from 1.
QString listOf(const std::set<int>& pages) {
  QStringList numbers;
  for (const int page : pages) numbers << QString::number(page);
  return numbers.join(QStringLiteral(", "));
}

// Comments that show something on the page can read like a part of it.
QString commentedLater(const std::vector<DKSignature>& signatures) {
  std::set<int> pages;
  std::string noted;  // most by the first signature, and the later ones only repeat it
  for (const DKSignature& each : signatures) {
    pages.insert(each.notes.begin(), each.notes.end());
    // Of equally long texts the first one stays.
    if (each.noted.size() > noted.size()) noted = each.noted;
  }
  if (pages.empty()) return {};
  const QString text = translated("Commented later on page %1").arg(listOf(pages));
  return noted.empty() ? text : text + QStringLiteral(": ") + withPages(QString::fromStdString(noted));
}

QString printedOtherwise(const std::vector<DKSignature>& signatures) {
  std::set<int> pages;
  for (const DKSignature& each : signatures) pages.insert(each.printedOtherwise.begin(), each.printedOtherwise.end());
  return pages.empty() ? QString() : translated("Paper and screen differ on page %1").arg(listOf(pages));
}

// What others may do to the document without breaking the signature.
const char* allowedBy(const DKSignature& signature) {
  using Which = DKLockedFields::Which;
  // A lock on all fields outweighs locks on some of them, so one such entry is enough for the
  // shorter permission. The choices below are tried in order, and a closed document comes before
  // everything else.
  const bool all = std::ranges::any_of(signature.locked, [](const auto& each) { return each.which == Which::All; });
  return signature.closed           ? "Nobody may change or sign the document any more"
         : signature.mayComment     ? "Others may still fill in fields, comment and sign"
         : all                      ? "Others may still sign"
         : signature.locked.empty() ? "Others may still fill in fields and sign"
                                    : "Others may still fill in some of the fields, and sign";
}

// Long rows go on below: the pane is narrow, and each word counts.
class WrappedRows : public QStyledItemDelegate {
 public:
  // The tree is the parent and deletes the delegate, so tree_ stays valid as long as it is needed.
  explicit WrappedRows(QTreeWidget& tree) : QStyledItemDelegate(&tree), tree_(tree) {
    tree.setWordWrap(true);
    tree.setItemDelegate(this);
    // The height of a row depends on the width of the column, so the view is told to lay out its
    // rows again when that changes.
    connect(tree.header(), &QHeaderView::sectionResized, this, [this] { Q_EMIT sizeHintChanged({}); });
  }
  QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
    int indent = tree_.indentation();
    // One step for the top level and one for each row above: with steps of 20, a row below two
    // others begins at 60, and a column of 300 leaves it 240.
    for (QModelIndex above = index.parent(); above.isValid(); above = above.parent()) indent += tree_.indentation();
    QStyleOptionViewItem narrow = option;
    // The style wraps the text to the width of this rectangle; its height of 1 only makes it a
    // valid one.
    narrow.rect = {0, 0, tree_.header()->sectionSize(0) - indent, 1};
    return QStyledItemDelegate::sizeHint(narrow, index);
  }

 private:
  const QTreeWidget& tree_;
};

}  // namespace

// ---- The pane

CSignatureView::CSignatureView(CMainFrame& frame)
    : CDockablePane("Signatures", translated("Signatures"), &frame),
      frame_(frame),
      signatures_(frame.GetActiveDocument().GetSignatures()),
      tree_(new QTreeWidget),
      details_(new QLabel),
      add_(new QPushButton(translated("Trust This Certificate"))) {
  auto* below = new QWidget;
  auto* column = new QVBoxLayout(below);
  details_->setTextFormat(Qt::PlainText);  // names come from files
  details_->setWordWrap(true);
  details_->setTextInteractionFlags(Qt::TextSelectableByMouse);
  add_->setToolTip(translated("Trust all signers that it vouches for, too"));
  column->addWidget(details_);
  column->addWidget(add_, 0, Qt::AlignLeft);
  column->addStretch();
  tree_->setHeaderHidden(true);
  tree_->setFrameShape(QFrame::NoFrame);
  tree_->setMinimumWidth(200);
  // Not kept here, as the tree owns it.
  new WrappedRows(*tree_);
  auto* rows = new QSplitter(Qt::Vertical);
  rows->setChildrenCollapsible(false);
  rows->addWidget(tree_);
  rows->addWidget(below);
  rows->setSizes({1, 1});
  SetContent({}, rows);
  SayWhenEmpty(translated("No signatures in this document."));

  connect(tree_, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* row) { select(row); });
  connect(add_, &QPushButton::clicked, this, [this] { trust(); });
  connect(&signatures_, &DocSignatures::Checked, this, [this] { fill(); });
  // paint() draws marks only while the pane is visible, so the pages are painted again when that
  // changes.
  connect(this, &QDockWidget::visibilityChanged, this, [this] { frame_.GetSevoView().viewport()->update(); });
  // The window shows its panes again for each document.
  const auto leave = [this] {
    if (frame_.IsDocumentOpen() && !HasContent()) hide();
  };
  // Queued, so that hiding comes after what others do at once on the same signal, and is not
  // undone by a window that shows its panes.
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, leave, Qt::QueuedConnection);
  connect(&signatures_, &DocSignatures::Checked, this, leave, Qt::QueuedConnection);
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
  // Comes last, for the tree, the labels and the connections must be there; it shows a check that
  // was finished before the pane was made.
  fill();
}

bool CSignatureView::HasContent() const {
  return signatures_.HasAny();
}

// Who trusts a certificate goes on looking at it, and at the same page.
void CSignatureView::fill() {
  // A copy, as select() at the end clears shown_.
  const std::string shown = shown_;
  {
    // With signals on, setCurrentItem() would run select(), and its showField() could move the
    // view back to the field while the user is reading elsewhere.
    const QSignalBlocker quiet(tree_);
    tree_->clear();
    int number = 0;
    for (const DKSignature& each : signatures_.Get()) addSignature(number++, each);
    for (QTreeWidgetItemIterator row(tree_); *row && !shown.empty(); ++row) {
      const int certificate = (*row)->data(0, kCertificate).toInt();
      // The same certificate can be in the chains of several signatures, so the number of the
      // signature has to fit as well.
      if (certificate < 0 || (*row)->data(0, kSignature).toInt() != signature_) continue;
      const DKSignature& signature = signatures_.Get()[(*row)->data(0, kSignature).toUInt()];
      // The bytes are compared and not the place in the chain, which may be another one after a
      // new check.
      if (signature.chain[static_cast<std::size_t>(certificate)].der != shown) continue;
      tree_->setCurrentItem(*row);
      // Leaves without select(nullptr), so markedPage_ and marked_ keep their values and the field
      // stays marked.
      return showDetails(signature, signature.chain[static_cast<std::size_t>(certificate)]);
    }
  }
  select(nullptr);
  if (!signatures_.HasAny()) hide();
}

void CSignatureView::addSignature(int number, const DKSignature& signature) {
  const auto add = [&](QTreeWidgetItem* parent, const QString& text, int certificate = -1) {
    auto* row = new QTreeWidgetItem(parent, {text});
    // Tool tips take text that looks like HTML for HTML, and names come from files, so the text is
    // converted first.
    row->setToolTip(0, Qt::convertFromPlainText(text));
    row->setData(0, kSignature, number);
    row->setData(0, kCertificate, certificate);
    row->setExpanded(true);
    return row;
  };
  const QString signer = signature.chain.empty() ? QString() : toQt(signature.chain.front().name);
  auto* top = add(tree_->invisibleRootItem(), signer.isEmpty()  ? translated("Signature %1").arg(number + 1)
                                              : signature.stamp ? translated("Time stamp of %1").arg(signer)
                                                                : signer);
  // Judged alone, and as if it were no time stamp, so that the row of a stamp gets an icon for its
  // own state too.
  DKSignature counted = signature;
  counted.stamp = false;
  top->setIcon(0, themedIcon(describe(dkSignaturesGetState({counted})).icon));
  if (signature.signedOn) add(top, translated("Signed on:") + u' ' + dateText(signature.signedOn));
  // Unchecked has to be asked first: a signature that could not be checked must not be called
  // invalid.
  auto* validity = add(top, translated(signature.content == DKSigned::Unchecked ? "Signature could not be checked"
                                       : !signature.IsIntact()                  ? "Signature is invalid"
                                       : !signature.trusted ? "Signature is sound, but its signer is not trusted yet"
                                                            : "Signature is valid"));
  if (!signature.reason.empty()) {
    // A reason reads "what: where". "Changed: Info/Title" is split into "Changed" and, after
    // skipping the colon and the space, "Info/Title", which changedPart() turns into "Document
    // Properties". Without a colon, where is empty and only the first part is shown.
    const QString reason = QString::fromStdString(signature.reason), what = reason.section(u':', 0, 0),
                  where = reason.mid(what.size() + 2);
    add(validity, where.isEmpty() ? translated(what) : translated(what) + QStringLiteral(": ") + changedPart(where));
  }
  if (signature.content != DKSigned::Unchecked) {
    const bool lost = !signature.lost.gone.empty() || !signature.lost.rewritten.empty();
    // lost is asked before Filled, since "only fields were filled in or comments added" would be
    // untrue when signed comments are gone or changed.
    add(top, translated(signature.content == DKSigned::Whole
                            ? "Document has not been modified since this signature was applied"
                        : signature.content == DKSigned::Cosigned
                            ? "Since this signature was applied, others have only signed"
                        : lost ? "Since this signature was applied, signed comments were taken away or changed"
                        : signature.content == DKSigned::Filled
                            ? "Since this signature was applied, only fields were filled in or comments added"
                            : "Document has been modified since this signature was applied"));
  }
  if (const QString later = shownLater({signature}); !later.isEmpty()) add(top, later);
  QStringList filled, replaced;
  for (const DKFilledField& field : signature.filled) {
    const istr name = istrQuoted(field.name);
    filled << (name.empty() ? translated("unnamed field on page %1").arg(field.page) : toQt(name));
    // These fields appear in both rows, under the same name.
    if (field.hadValue) replaced << filled.back();
  }
  for (const auto& [what, fields] :
       {std::pair("Filled in later: %1", filled), std::pair("Had another value when it was signed: %1", replaced)})
    if (!fields.empty()) add(top, translated(what).arg(fields.join(QStringLiteral(", "))));
  if (const QString later = commentedLater({signature}); !later.isEmpty()) add(top, later);
  if (const QString pages = printedOtherwise({signature}); !pages.isEmpty()) add(top, pages);
  if (signature.IsIntact()) add(top, translated(allowedBy(signature)));
  for (const auto& [what, words] :
       {std::pair("Comments that were signed and taken away later: %1", signature.lost.gone),
        {"Comments that were changed later, as they were signed: %1", signature.lost.rewritten},
        {"These comments lay on: %1", signature.lost.under},
        {"What came later lies on or beside: %1", signature.covered}})
    if (!words.empty()) add(top, translated(what).arg(withPages(QString::fromStdString(words))));
  // The first signature has nobody before it who could have missed its words, so they are shown
  // from the second one on.
  if (const QString words = number > 0 ? wordsOf(GetActiveDKDoc(), signature) : QString(); !words.isEmpty())
    add(top, words);
  QTreeWidgetItem* above = signature.chain.empty() ? nullptr : add(top, translated("Signature Details"));
  // The chain begins with the signer, so it is walked from the end: each certificate becomes a
  // child of the one before it, and the signer lies deepest. Certificates without a name are left
  // out, and what follows hangs on the last one that was added. The cast before subtracting makes
  // an empty chain give -1, which ends the loop at once.
  for (int i = static_cast<int>(signature.chain.size()) - 1; i >= 0; --i) {
    const DKCertificate& certificate = signature.chain[static_cast<std::size_t>(i)];
    if (certificate.name.empty()) continue;
    // The row keeps i, the place in the whole chain, so names that were left out do not shift what
    // select() finds.
    above = add(above, toQt(certificate.name), i);
    above->setIcon(0, themedIcon("certificate"));
  }
}

void CSignatureView::select(const QTreeWidgetItem* row) {
  // Everything from the last row is cleared first, because a row without a certificate, or no row
  // at all, fills in only some of it or nothing.
  details_->clear();
  add_->hide();
  shown_.clear();
  markedPage_ = -1;
  const int certificate = row ? row->data(0, kCertificate).toInt() : -1;
  // The parent is the lower part of the splitter, as the layout has put the label there.
  details_->parentWidget()->setVisible(certificate >= 0);  // else the signatures have all the room
  if (row) {
    signature_ = row->data(0, kSignature).toInt();
    const DKSignature& signature = signatures_.Get()[static_cast<std::size_t>(signature_)];
    showField(signature);
    if (certificate >= 0) showDetails(signature, signature.chain[static_cast<std::size_t>(certificate)]);
  }
  // Needed without a row as well, to wipe out the marks of the last one.
  frame_.GetSevoView().viewport()->update();
}

void CSignatureView::showDetails(const DKSignature& signature, const DKCertificate& certificate) {
  QStringList lines{toQt(certificate.name)};
  if (!certificate.organisation.empty()) lines << toQt(certificate.organisation);
  // Empty strings become blank lines between the groups.
  lines << QString() << translated("Valid from:") + u' ' + dateText(certificate.from)
        << translated("Valid to:") + u' ' + dateText(certificate.to);
  if (!certificate.issuer.empty())
    lines << translated("Certificate Issuer") + QStringLiteral(": ") + toQt(certificate.issuer);
  if (signature.signedOn) lines << QString() << translated("Signed on:") + u' ' + dateText(signature.signedOn);
  if (certificate.group != DKTrustGroup::None) lines << QString() << translated(nameOf(certificate.group));
  details_->setText(lines.join(u'\n'));
  // A certificate that is already in a group needs no adding.
  add_->setVisible(certificate.group == DKTrustGroup::None);
  // The bytes stand for the certificate from here on: trust() adds them, and fill() finds the row
  // again by them.
  shown_ = certificate.der;
}

void CSignatureView::trust() {
  // A copy, because a check that ends during the change runs fill(), and that writes to shown_.
  const std::string der = shown_;
  if (signatures_.ChangeTrust(
          [&](SignatureTrust& trust) { return trust.Add(der, DKTrustGroup::UserAnchor) ? 0 : VNK_PARSING; }))
    showErrorMessage(translated("Could not add the certificate"));
}

// A signature that shows nothing has no place to go to.
void CSignatureView::showField(const DKSignature& signature) {
  DKDoc* doc = GetActiveDKDoc();
  const DKDict* widget = doc ? widgetOf(doc, signature.field) : nullptr;
  Rect rect;
  if (!widget || !dkAnnotGetRect(widget, rect) || rect.width() <= 0 || rect.height() <= 0) return;
  const int page = pageOf(doc, widget);
  if (page < 0) return;
  // Set only when there is something to mark; after an early return it is still the -1 from
  // select(), which fits no page.
  markedPage_ = page;
  marked_ = GetShownRect(dkDocGetPage(doc, page), widget);
  CTalvekSevoView& view = frame_.GetSevoView();
  // A small view is enlarged before scrolling, since zooming moves everything. At 96 dpi the new
  // scale is 96 / 72 = 1.33, where a point of 1/72 inch has its natural size.
  if (view.GetZoomScale() < 1) view.SetZoom(view.logicalDpiX() / 72.0, CTalvekSevoView::Custom);
  // Not called for the page that is already current, so the view moves no more than
  // EnsureRectVisible() needs.
  if (page != view.GetCurrentPage()) frame_.GoToPage(page);
  view.EnsureRectVisible(page, marked_);
}

// What others have shown later is marked as well, by broken lines.
void CSignatureView::paint(QPainter& painter, int page) const {
  // signature_ is set only along with a row and keeps its old number afterwards, so it may be used
  // as an index only while a row is current.
  if (!isVisible() || !tree_->currentItem()) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  const auto mark = [&](const QRectF& place, Qt::PenStyle lines) {
    painter.setPen(QPen(view.palette().highlight().color(), 1.5, lines));
    // The margin is added after the conversion, so it is 3 pixels at any zoom.
    painter.drawRect(view.PageRectToClient(page, place).adjusted(-3, -3, 3, 3));
  };
  painter.setBrush(Qt::NoBrush);
  if (page == markedPage_) mark(marked_, Qt::SolidLine);
  DKDoc* doc = GetActiveDKDoc();
  // later.page counts from 1 and page from 0: what was shown on page 1 is drawn when page is 0.
  // Hidden fields give no widget and are left out.
  for (const DKShownLater& later : signatures_.Get()[static_cast<std::size_t>(signature_)].shown)
    if (const DKDict* widget = later.page == page + 1 ? widgetOf(doc, later.field) : nullptr)
      mark(GetShownRect(dkDocGetPage(doc, page), widget), Qt::DashLine);
}

// ---- The field

SignatureField::SignatureField(CMainFrame& frame) : frame_(frame) {
  const DocSignatures& signatures = frame.GetActiveDocument().GetSignatures();
  setObjectName("signatures");
  setAutoFillBackground(true);
  setBackgroundRole(QPalette::Window);  // beside bars it would be that of buttons
  setForegroundRole(QPalette::WindowText);
  // Needed for the icon in the text, and the reason why refresh() escapes what comes from files.
  setTextFormat(Qt::RichText);
  setContentsMargins(6, 0, 6, 0);
  setToolTip(translated("Click to see the signatures"));
  setCursor(Qt::PointingHandCursor);
  // The reference stays valid in the lambda, because the object it refers to is the sender, and
  // the connection ends with it.
  connect(&signatures, &DocSignatures::Checked, this, [this, &signatures] { refresh(signatures); });
  refresh(signatures);
}

// Light colours in dark windows too, so the text is always black.
void SignatureField::refresh(const DocSignatures& signatures) {
  // all_of() is true for an empty list, so the label is hidden without signatures as well as with
  // nothing but time stamps.
  setVisible(!std::ranges::all_of(signatures.Get(), &DKSignature::stamp));
  const DKSignedState worst = dkSignaturesGetState(signatures.Get());
  const State& state = describe(worst);
  const bool one = std::ranges::count(signatures.Get(), false, &DKSignature::stamp) == 1;
  // The text for Cosigned speaks of several signatures. If just one is no time stamp, the text for
  // a single one is taken, while icon and colour stay those of Cosigned.
  QString text =
      translated(one && worst == DKSignedState::Cosigned ? describe(DKSignedState::Certified).text : state.text);
  // What follows can be long, and makes no window wider.
  constexpr int kIcon = 40;  // with what is around it
  // Measured before anything is added, so that only the first sentence is sure of its room.
  setMinimumWidth(fontMetrics().horizontalAdvance(text) + kIcon);
  // That may be allowed, but who signed has not seen it.
  if (std::ranges::any_of(signatures.Get(), [](const DKSignature& each) { return !each.filled.empty(); }))
    text += u' ' + translated("Fields were filled in later.");
  text += u' ' + commentedLater(signatures.Get()).toHtmlEscaped();
  // printedOtherwise() holds only numbers and our own words, so it needs no escaping.
  text += u' ' + shownLater(signatures.Get()).toHtmlEscaped() + u' ' + printedOtherwise(signatures.Get());
  // Both values go in with one call; with two, a "%2" in the name of a signer could be taken for a
  // place to fill.
  setText(QStringLiteral("<img src=':/icons/%1.svg' width=14 height=14> %2").arg(state.icon, text));
  QPalette colours = palette();
  // These are the two roles that the constructor has chosen for background and text.
  colours.setColor(QPalette::Window, state.colour);
  colours.setColor(QPalette::WindowText, Qt::black);
  setPalette(colours);
}

void SignatureField::mousePressEvent(QMouseEvent*) {
  CDockablePane* pane = frame_.GetPane(CSignatureView::kCommand);
  // A visible pane may still lie behind others that share its place as tabs, so it is brought to
  // the front; the command is run only for a hidden one.
  if (pane->isVisible())
    pane->raise();
  else
    CommandRouter::get().Run(CSignatureView::kCommand);
}
