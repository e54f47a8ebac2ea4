/*
 * Lets the user choose a PDF/A level and shows what a copy at that level would lose. For each
 * level chosen, a worker thread opens the document anew from memory, converts that trial copy and
 * collects the changes, which are turned into sentences on the dialog's thread when the worker is
 * done. One such run exists at a time: starting another, or destroying the dialog, first stops and
 * awaits the one before.
 */
#include "editor/archive/archivedlg.h"

#include <QDialogButtonBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QThread>
#include <algorithm>
#include <atomic>
#include <map>
#include <set>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "rip/riparchive.h"

namespace {

constexpr char kLastLevel[] = "SavePDFA/Level";

// What the engine calls a thing that is left out, and the sentence about it.
constexpr struct {
  // Must match the text in the change exactly, as it is the key for looking up the count. A
  // left-out thing with no entry here gets no line, and the order of entries is the order of the
  // lines.
  const char16_t* what;
  const char* text;
} kLeftOut[] = {
    {u"attachment", "Attachments are left out: %1. PDF/A-3b keeps them."},
    {u"layer", "Layers become a part of the pages, as they are shown now. PDF/A-2b keeps them."},
    {u"hidden comment", "Hidden comments are left out: %1."},
    {u"hidden field", "Hidden fields are left out: %1."},
    {u"comment", "Comments of kinds that PDF/A doesn't know become a part of their page: %1."},
    {u"sound or film", "Sounds and films are left out: %1."},
    {u"signature", "Signatures are left out, since they are for this file only: %1."},
    {u"action of a field", "Calculations and other actions in fields are left out."},
    {u"action", "Links and bookmarks that run something no longer do so: %1."},
    {u"script", "Scripts are left out."},
};

}  // namespace

// Counts first and writes afterwards, so that many changes of a kind make one line: three left-out
// attachments end as "Attachments are left out: 3." Only the reasons that make a level impossible
// are written one by one, and they come first.
QStringList describeChanges(const std::vector<DKPDFAChange>& changes, DKPDFALevel level) {
  std::map<istr, int> leftOut;
  std::set<istr> fonts;
  std::set<int> pictured;
  QStringList lines;
  for (const DKPDFAChange& each : changes) {
    if (each.kind == DKPDFAChange::LeftOut) ++leftOut[each.what];
    if (each.kind == DKPDFAChange::FontReplaced) fonts.insert(each.what);
    // A set of pages, so that five objects on page 2 and one on page 7 count as 2.
    if (each.kind == DKPDFAChange::Pictured) pictured.insert(each.page);
    if (each.kind == DKPDFAChange::Impossible)
      lines << translated("This document can't become %1: %2")
                   .arg(QString::fromStdString(dkPDFALevelName(level)), QString::fromStdU16String(each.what));
  }
  if (!pictured.empty())
    lines << translated("Transparent objects become pictures on so many pages: %1. PDF/A-2b keeps them.")
                 .arg(pictured.size());
  for (const auto& [what, text] : kLeftOut) {
    if (const auto found = leftOut.find(what); found != leftOut.end()) {
      const QString line = translated(text);
      lines << (line.contains("%1") ? line.arg(found->second) : line);
    }
  }
  if (!fonts.empty()) {
    QStringList names;
    for (const istr& name : fonts) names << QString::fromStdU16String(name);
    lines
        << translated("Fonts that the file lacks are added, or others that look like them: %1.").arg(names.join(", "));
  }
  return lines;
}

// Shared by the two threads while the worker runs. Only the flag may be touched from both sides
// then; the changes belong to the worker until it has finished.
struct ArchiveDialog::Look {
  std::unique_ptr<QThread> thread;
  std::atomic<bool> stopped = false;
  std::vector<DKPDFAChange> changes;
};

ArchiveDialog::ArchiveDialog(DKPDFALevel own, std::string file, QWidget* parent)
    : CDialog("SavePDFA", parent), file_(std::move(file)) {
  constexpr int kFirst = static_cast<int>(DKPDFALevel::A1b), kLast = static_cast<int>(DKPDFALevel::A3u);
  // A level the document already has wins over the remembered one. The remembered number is
  // clamped, since the profile may hold one that is no level.
  level_ = own != DKPDFALevel::None ? static_cast<int>(own)
                                    : std::clamp(profile().value(kLastLevel, kFirst).toInt(), kFirst, kLast);
  Bind("level", level_);
  OnUser("level", [this] {
    // Has to come before look(), which takes its level from level_.
    Read();
    look();
  });
  buttons()->button(QDialogButtonBox::Ok)->setText(translated("&Save..."));
}

ArchiveDialog::~ArchiveDialog() {
  stop();
}

void ArchiveDialog::stop() {
  if (!look_) return;
  // The order matters: the flag asks the conversion to end, wait() blocks until it has, and only
  // then may the data go that the worker still refers to.
  look_->stopped = true;
  look_->thread->wait();
  look_.reset();
}

void ArchiveDialog::look() {
  stop();
  Item<QPlainTextEdit>("changes")->setPlainText(translated("Looking at the pages..."));
  look_ = std::make_unique<Look>();
  // The level is copied, as the user may change it during the run. The file is only referred to,
  // which works because it is const and the destructor waits for the thread.
  look_->thread.reset(QThread::create([&look = *look_, &file = file_, level = GetLevel()] {
    VNKProgress progress;
    progress.SetCallbacks({{}, {}, [&look] { return look.stopped.load(); }});
    std::unique_ptr<DKDoc> copy;
    if (dkDocOpenSource(VNKSource::FromMemory(file), {}, copy) == 0)
      dkDocConvertToPDFA(copy.get(), level, nullptr, look.changes, &progress, ripArchiveDraw);
  }));
  // With the dialog as context, this runs on the dialog's thread, where widgets may be touched.
  // The thread pointer is only compared here, not followed.
  connect(look_->thread.get(), &QThread::finished, this, [this, thread = look_->thread.get()] {
    if (!look_ || look_->thread.get() != thread) return;  // another level was chosen meanwhile
    QStringList lines = describeChanges(look_->changes, GetLevel());
    if (lines.isEmpty()) lines << translated("All pages stay as they are.");
    Item<QPlainTextEdit>("changes")->setPlainText(lines.join(u'\n'));
  });
  look_->thread->start(QThread::LowPriority);
}

void ArchiveDialog::OnOK() {
  profile().setValue(kLastLevel, level_);
  CDialog::OnOK();
}
