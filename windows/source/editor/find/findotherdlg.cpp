#include "editor/find/findotherdlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "utils/combohistory.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

CFindOtherDialog::CFindOtherDialog(CMainFrame& frame, std::unique_ptr<FindSource> source, int command, const char* gate)
    : CDialog("FindOther", &frame), frame_(frame), source_(std::move(source)) {
  setWindowTitle(translated(source_->title));
  LoadComboHistory(*Item<QComboBox>("text"), (std::string(source_->key) + "/Find").c_str());
  LoadComboHistory(*Item<QComboBox>("replacement"), (std::string(source_->key) + "/Replace").c_str());
  auto* next = Item<QPushButton>("next");
  next->setAutoDefault(true);
  next->setDefault(true);
  connect(next, &QPushButton::clicked, this, [this] { findNext(); });
  connect(Item<QPushButton>("replace"), &QPushButton::clicked, this, [this] { replace(); });
  connect(Item<QPushButton>("replaceAll"), &QPushButton::clicked, this, [this] { replaceAll(); });
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentGoing, this, [this] { current_ = page_ = -1; });
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
  Command(command, gate, &CFindOtherDialog::OnOpen, &CFindOtherDialog::OnUpdateOpen);
}

void CFindOtherDialog::OnUpdateOpen(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
}

void CFindOtherDialog::OnOpen() {
  if (!isVisible()) {
    say({});
    adjustSize();
    const CTalvekSevoView& view = frame_.GetSevoView();
    move(view.mapToGlobal(QPoint(view.width() - width() - 24, 8)));
    restoreGeometry(profile().value(QStringLiteral("Places/") + source_->key).toByteArray());
  }
  QDialog::show();
  activateWindow();
  Item<QComboBox>("text")->setFocus();
  Item<QComboBox>("text")->lineEdit()->selectAll();
}

void CFindOtherDialog::OnCancel() {
  profile().setValue(QStringLiteral("Places/") + source_->key, saveGeometry());
  hide();
  current_ = page_ = -1;
  frame_.GetSevoView().viewport()->update();
}

void CFindOtherDialog::say(const QString& text) {
  Item<QLabel>("status")->setText(text);
}

istr CFindOtherDialog::getText() const {
  return Item<QComboBox>("text")->currentText().toStdU16String();
}

IstrFindOptions CFindOtherDialog::getOptions() const {
  return {Item<QCheckBox>("matchCase")->isChecked(), Item<QCheckBox>("wildcards")->isChecked(),
          Item<QCheckBox>("wholeWords")->isChecked()};
}

// From the entry behind the one that is shown, once round the list.
void CFindOtherDialog::findNext() {
  const istr text = getText();
  if (!frame_.IsDocumentOpen() || text.empty()) return;
  if (current_ < 0) SaveComboHistory(*Item<QComboBox>("text"), (std::string(source_->key) + "/Find").c_str());
  const std::vector<FindEntry> entries = source_->Read(GetActiveDKDoc());
  const int count = static_cast<int>(entries.size());
  for (int i = 1; i <= count; ++i) {
    const int at = (std::max(current_, -1) + i) % count;
    const FindEntry& entry = entries[static_cast<std::size_t>(at)];
    if (!istrFind(entry.text, text, getOptions())) continue;
    current_ = at;
    page_ = entry.page;
    Rect rect;
    if (entry.page >= 0 && dkAnnotGetRect(entry.item, rect)) {
      rect = dkRectTransform(rect, dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), entry.page)));
      place_ = QRectF(rect.left, rect.bottom, rect.width(), rect.height());
      if (entry.page != frame_.GetSevoView().GetCurrentPage()) frame_.GoToPage(entry.page);
      frame_.GetSevoView().EnsureRectVisible(entry.page, place_);
    }
    source_->Show(frame_, entry);
    frame_.GetSevoView().viewport()->update();
    return say(QString::fromStdU16String(entry.text).simplified());
  }
  current_ = page_ = -1;
  say(translated("'%1' was not found.").arg(QString::fromStdU16String(text)));
}

void CFindOtherDialog::paint(QPainter& painter, int page) const {
  if (page != page_ || !isVisible()) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  painter.setPen(QPen(view.palette().highlight().color(), 1.5));
  painter.setBrush(Qt::NoBrush);
  painter.drawRect(view.PageRectToClient(page, place_).adjusted(-3, -3, 3, 3));
}

// ---- Replace

bool CFindOtherDialog::edit(const char* name, const std::function<int()>& change) {
  SaveComboHistory(*Item<QComboBox>("replacement"), (std::string(source_->key) + "/Replace").c_str());
  return frame_.GetActiveDocument().Edit(name, source_->permission, {source_->kinds}, change,
                                         "The text could not be changed.");
}

int CFindOtherDialog::replaceIn(const FindEntry& entry, int& replaced, int& left) const {
  istr text = entry.text;
  const istr replacement = Item<QComboBox>("replacement")->currentText().toStdU16String();
  if (istrReplaceAll(text, getText(), replacement, getOptions()) == 0) return 0;
  const int error = source_->Replace(GetActiveDKDoc(), entry, text);
  if (error && error != VNK_NOT_IN_SCOPE) return error;
  ++(error ? left : replaced);
  return 0;
}

// The entry that is shown, and then on to the next one; without one it only finds.
void CFindOtherDialog::replace() {
  if (current_ < 0 || getText().empty()) return findNext();
  int replaced = 0, left = 0;
  const int current = current_;
  const auto change = [&] {
    const std::vector<FindEntry> entries = source_->Read(GetActiveDKDoc());
    const auto at = static_cast<std::size_t>(current);
    return at < entries.size() ? replaceIn(entries[at], replaced, left) : 0;
  };
  if (!edit("Replace", change)) return;
  current_ = current;
  findNext();
  if (left) say(translated("Left unchanged, for they are drawn on the page: %1").arg(left));
}

void CFindOtherDialog::replaceAll() {
  if (!frame_.IsDocumentOpen() || getText().empty()) return;
  int replaced = 0, left = 0;
  const auto change = [&] {
    for (const FindEntry& entry : source_->Read(GetActiveDKDoc())) {
      if (const int error = replaceIn(entry, replaced, left)) return error;
    }
    return 0;
  };
  if (!edit("Replace All", change)) return;
  current_ = page_ = -1;
  QString text = translated(source_->replaced).arg(replaced);
  if (left) text += u'\n' + translated("Left unchanged, for they are drawn on the page: %1").arg(left);
  say(text);
}
