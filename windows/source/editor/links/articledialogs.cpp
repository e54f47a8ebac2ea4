/*
 * Lets people edit the texts of an article and delete some or all of its beads. The constructors
 * copy the place of the bead and fill members that are bound to controls; the dialogs themselves
 * change nothing in the document. The caller runs Apply after the dialog was accepted, inside its
 * own edit, so that the thread and bead must still exist then. Indexes start at 0, while the
 * fields show numbers from 1, and the conversion back happens when the members are used.
 */
#include "editor/links/articledialogs.h"

#include <QAbstractButton>
#include <QDoubleSpinBox>
#include <QLabel>

#include "dkd/object/dknames.h"
#include "platform/resource.h"
#include "utils/msgbox.h"
#include "utils/pagecontrols.h"

namespace {

QString infoOf(const DKBeadPlace& bead, DKName key) {
  return QString::fromStdU16String(dkThreadGetiInfo(bead.thread, key));
}

// For display only: in the properties dialog an untouched placeholder equals no empty stored
// title, so Apply writes it as the title.
QString titleOf(const DKBeadPlace& bead) {
  const QString title = infoOf(bead, DKN.Title);
  return title.isEmpty() ? QStringLiteral("Untitled") : title;
}

const DKName kKeywords = dkNameCreate("Keywords");

}  // namespace

// ---- Properties

CTalArticlePrefs::CTalArticlePrefs(DKDoc* doc, const DKBeadPlace& bead, QWidget* parent)
    : CDialog("ArticleProperties", parent),
      doc_(doc),
      bead_(bead),
      title_(titleOf(bead)),
      subject_(infoOf(bead, DKN.Subject)),
      author_(infoOf(bead, DKN.Author)),
      keywords_(infoOf(bead, kKeywords)),
      lastPage_(bead.page + 1) {
  Bind("title", title_);
  Bind("subject", subject_);
  Bind("author", author_);
  Bind("keywords", keywords_);
  Bind("duplicate", duplicate_);
  Bind("lastPage", lastPage_);
  Item<QLabel>("bead")->setText(translated("Bead %1").arg(bead.index + 1));
  limitPageNumber(*this, "lastPage", "count", dkDocGetPageCount(doc));
  // The article can't be repeated backwards, so the field starts at the bead's own page. On the
  // last page there is nothing to repeat on, and both controls are disabled.
  Item<QDoubleSpinBox>("lastPage")->setMinimum(bead.page + 1);
  Enable({"duplicate", "lastPage"}, bead.page + 1 < dkDocGetPageCount(doc));
  OnUser("lastPage", [this] { Item<QAbstractButton>("duplicate")->setChecked(true); });
  OnUser("duplicate", [this] {
    // The handler also runs for a box that was just cleared, and then the focus stays where it is.
    if (!Item<QAbstractButton>("duplicate")->isChecked()) return;
    item("lastPage")->setFocus();
    Item<QDoubleSpinBox>("lastPage")->selectAll();
  });
}

// What stays as it was is not written.
int CTalArticlePrefs::Apply() const {
  const std::pair<DKName, const QString*> texts[] = {
      {DKN.Subject, &subject_}, {DKN.Author, &author_}, {kKeywords, &keywords_}, {DKN.Title, &title_}};
  for (const auto& [key, text] : texts) {
    if (*text != infoOf(bead_, key)) dkThreadSetiInfo(bead_.thread, key, text->toStdU16String());
  }
  // Called without "duplicate" too; GetLastPage then gives the bead's own page. With it, a 6 in
  // the field becomes index 5.
  return dkThreadExtendToPages(doc_, bead_.thread, bead_.bead, GetLastPage());
}

// ---- Deletion

CArticleDeleteDialog::CArticleDeleteDialog(DKDoc* doc, const DKBeadPlace& bead, QWidget* parent)
    : CDialog("ArticleDelete", parent),
      doc_(doc),
      bead_(bead),
      count_(static_cast<int>(dkThreadGetBeads(bead.thread).size())),
      scope_(count_ > 1 ? ThisBead : Thread),
      firstBead_(bead.index + 1),
      lastBead_(bead.index + 1),
      firstPage_(bead.page + 1),
      lastPage_(bead.page + 1) {
  const int pages = dkDocGetPageCount(doc);
  Bind("scope", scope_);
  Bind("firstBead", firstBead_);
  Bind("lastBead", lastBead_);
  Bind("firstPage", firstPage_);
  Bind("lastPage", lastPage_);
  Item<QLabel>("thread")->setText(QString::number(bead.threadIndex + 1) + " - \"" + titleOf(bead) + '"');
  Item<QAbstractButton>("scope.bead")->setText(translated("Bead %1 only").arg(bead.index + 1));
  Item<QAbstractButton>("ok")->setText(translated("Delete"));
  limitPageNumber(*this, "firstBead", nullptr, count_);
  limitPageNumber(*this, "lastBead", "beadCount", count_);
  limitPageNumber(*this, "firstPage", nullptr, pages);
  limitPageNumber(*this, "lastPage", "pageCount", pages);
  // A thread with a single bead starts with the scope Thread, the one choice left enabled here.
  // Page ranges also need a document of more than one page.
  Enable({"scope.bead", "scope.beads", "firstBead", "lastBead"}, count_ > 1);
  Enable({"scope.pages", "firstPage", "lastPage"}, count_ > 1 && pages > 1);
  // Typing into a number field chooses the scope it belongs to, so that the number isn't ignored
  // on OK.
  for (const auto& [control, choice] : {std::pair("firstBead", "scope.beads"), std::pair("lastBead", "scope.beads"),
                                        std::pair("firstPage", "scope.pages"), std::pair("lastPage", "scope.pages")})
    OnUser(control, [this, choice] { Item<QAbstractButton>(choice)->setChecked(true); });
  OnUser("scope", [this] {
    for (const auto& [choice, control] :
         {std::pair("scope.beads", "firstBead"), std::pair("scope.pages", "firstPage")}) {
      if (!Item<QAbstractButton>(choice)->isChecked()) continue;
      item(control)->setFocus();
      Item<QDoubleSpinBox>(control)->selectAll();
    }
  });
}

void CArticleDeleteDialog::OnOK() {
  // Only the range of the chosen scope is checked; numbers left in the other fields don't matter.
  // Equal ends are valid and mean one bead or one page. After a message the dialog stays open.
  if (scope_ == Beads && lastBead_ < firstBead_)
    return void(showMessage(translated("Please enter a valid range for the bead IDs.")));
  if (scope_ == Pages && lastPage_ < firstPage_)
    return void(showMessage(translated("Please enter a valid page range")));
  End(Accepted);
}

// Both ends of a range are included: beads 2 to 4 in the fields become indexes 1 to 3. The default
// case is Thread, which covers 0 to count_ - 1, with count_ taken when the dialog was made.
int CArticleDeleteDialog::Apply() const {
  switch (scope_) {
    case ThisBead:
      return dkThreadDeleteBeads(doc_, bead_.thread, bead_.index, bead_.index);
    case Beads:
      return dkThreadDeleteBeads(doc_, bead_.thread, firstBead_ - 1, lastBead_ - 1);
    case Pages:
      return dkThreadDeleteBeadsOnPages(doc_, bead_.thread, firstPage_ - 1, lastPage_ - 1), 0;
    default:
      return dkThreadDeleteBeads(doc_, bead_.thread, 0, count_ - 1);
  }
}
