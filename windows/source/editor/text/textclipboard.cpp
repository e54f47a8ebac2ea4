#include "editor/text/textclipboard.h"

#include <QApplication>
#include <QClipboard>
#include <QMimeData>

#include "dkd/edit/dkcopybytes.h"
#include "dkd/edit/dktledit.h"
#include "editor/text/richtext.h"
#include "global/vnkerror.h"
#include "utils/appservices.h"
#include "utils/clipboardformats.h"

namespace {

const QString kCopiedText = QStringLiteral("application/x-dovra-text");  // see dkcopybytes.h

}  // namespace

void TextClipboard::Copy(DKTLSelection& selection, const QString& plain) {
  auto* data = new QMimeData;
  data->setText(plain);
  data->setHtml(QString::fromStdU16String(dkTLSelectionGetRichText(selection)));
  copied_ = dkTLCopy(selection);
  copiedBytes_.clear();
  if (std::string bytes; dkTLCopyWrite(copied_, bytes) == 0) {
    copiedBytes_ = QByteArray::fromStdString(bytes);
    data->setData(kCopiedText, copiedBytes_);
  }
  QApplication::clipboard()->setMimeData(data);
}

bool TextClipboard::HasText() {
  return ClipboardOffers(QStringLiteral("text/plain")) || ClipboardOffers(QStringLiteral("text/uri-list"));
}

// Other systems end lines with two signs.
std::optional<TextClipboard::Content> TextClipboard::Read(bool formatted) {
  const QMimeData* data = QApplication::clipboard()->mimeData();
  QString text = data ? data->text().remove(QChar(u'\0')) : QString();
  text.replace(QStringLiteral("\r\n"), QStringLiteral("\n")).replace(u'\r', u'\n');
  if (text.isEmpty()) return {};
  const QString html = data->html();
  return Content{text.toStdU16String(), formatted && !html.isEmpty(), html, data->data(kCopiedText)};
}

int TextClipboard::Paste(DKTLSelection& at, const Content& content) const {
  if (!content.formatted) return dkTLInsertText(at, content.plain);
  DKDoc* doc = GetActiveDKDoc();
  const bool own = !content.bytes.isEmpty() && content.bytes == copiedBytes_;
  if (own && dkTLCopyHolds(copied_, doc)) return dkTLPaste(at, copied_);
  DKTLCopy copy;
  {
    const VNKErrorGuard guard;
    if (content.bytes.isEmpty() || dkTLCopyRead(doc, content.bytes.toStdString(), copy))
      copy = dkTLCopyRich(at, ReadRichText(content.html));
  }
  // A picture out of a web page has no text there, but an address.
  return copy.text.empty() ? dkTLInsertText(at, content.plain) : dkTLPaste(at, copy);
}
