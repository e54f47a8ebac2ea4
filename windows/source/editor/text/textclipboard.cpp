/*
 * Puts text on the clipboard in several formats and pastes the best one that can be read. Copying
 * a selection also keeps it in `copied_`, with its written form in `copiedBytes_`; Paste compares
 * the clipboard with those bytes to know its own copy again. Otherwise it goes from the bytes to
 * HTML and at last to plain text. Copying marked text is static and leaves both members alone.
 */
#include "editor/text/textclipboard.h"

#include <QApplication>
#include <QClipboard>
#include <QMimeData>

#include "dkd/edit/dkcopybytes.h"
#include "dkd/edit/dktledit.h"
#include "editor/text/placedtexts.h"
#include "editor/text/richtext.h"
#include "global/vnkerror.h"
#include "utils/appservices.h"
#include "utils/clipboardformats.h"

namespace {

const QString kCopiedText = QStringLiteral("application/x-dovra-text");  // see dkcopybytes.h

QString asHtml(const VNKCopiedText& text) {
  QString html;
  // Makes one element of each line that isn't empty. In a table, `a`, a tab and `b` become a row
  // of two cells. Escaping comes before the tags are added, so signs in the text can't act as
  // markup.
  const auto add = [&](std::size_t first, std::size_t end, const char* begin, const char* tab, const char* close) {
    const QString lines = QString::fromStdU16String(text.text.substr(first, end - first)).toHtmlEscaped();
    for (const QString& line : lines.split(u'\n', Qt::SkipEmptyParts))
      html += QLatin1String(begin) + QString(line).replace(u'\t', QLatin1String(tab)) + QLatin1String(close);
  };
  // `done` is the end of what is written, so the tables must come in order and must not overlap;
  // the text between them becomes paragraphs.
  std::size_t done = 0;
  for (const auto& [first, length] : text.tables) {
    add(done, first, "<p>", "\t", "</p>");
    html += QLatin1String("<table>");
    add(first, first + length, "<tr><td>", "</td><td>", "</td></tr>");
    html += QLatin1String("</table>");
    done = first + length;
  }
  add(done, text.text.size(), "<p>", "\t", "</p>");
  return html;
}

}  // namespace

void TextClipboard::Copy(const VNKCopiedText& text, const QByteArray& placed) {
  auto* data = new QMimeData;
  if (!placed.isEmpty()) data->setData(GetPlacedTextsFormat(), placed);
  data->setText(QString::fromStdU16String(text.text));
  if (!text.tables.empty()) data->setHtml(asHtml(text));
  // The clipboard takes ownership of `data`.
  QApplication::clipboard()->setMimeData(data);
}

void TextClipboard::Copy(DKTLSelection& selection, const QString& plain) {
  auto* data = new QMimeData;
  data->setText(plain);
  data->setHtml(QString::fromStdU16String(dkTLSelectionGetRichText(selection)));
  copied_ = dkTLCopy(selection);
  // If writing fails the bytes stay empty, and Paste never takes empty bytes for its own copy.
  copiedBytes_.clear();
  if (std::string bytes; dkTLCopyWrite(copied_, bytes) == 0) {
    copiedBytes_ = QByteArray::fromStdString(bytes);
    data->setData(kCopiedText, copiedBytes_);
  }
  QApplication::clipboard()->setMimeData(data);
}

bool TextClipboard::HasText() {
  // Lists of addresses count as well, because QMimeData can give them as text.
  return ClipboardOffers(QStringLiteral("text/plain")) || ClipboardOffers(QStringLiteral("text/uri-list"));
}

// Other systems end lines with two signs.
std::optional<TextClipboard::Content> TextClipboard::Read(bool formatted) {
  const QMimeData* data = QApplication::clipboard()->mimeData();
  QString text = data ? data->text().remove(QChar(u'\0')) : QString();
  // Pairs go first; the other way round each would become two line ends.
  text.replace(QStringLiteral("\r\n"), QStringLiteral("\n")).replace(u'\r', u'\n');
  if (text.isEmpty()) return {};
  const QString html = data->html();
  return Content{text.toStdU16String(), formatted && !html.isEmpty(), html, data->data(kCopiedText)};
}

int TextClipboard::Paste(DKTLSelection& at, const Content& content) const {
  if (!content.formatted) return dkTLInsertText(at, content.plain);
  DKDoc* doc = GetActiveDKDoc();
  const bool own = !content.bytes.isEmpty() && content.bytes == copiedBytes_;
  // The copy at hand is used directly only while it holds for this document; else the bytes are
  // read into it.
  if (own && dkTLCopyHolds(copied_, doc)) return dkTLPaste(at, copied_);
  DKTLCopy copy;
  {
    // Bytes that can't be read lead on to HTML and are no failure of the paste. The guard ends
    // with this block, before the insertion whose error the caller gets.
    const VNKErrorGuard guard;
    if (content.bytes.isEmpty() || dkTLCopyRead(doc, content.bytes.toStdString(), copy))
      copy = dkTLCopyRich(at, ReadRichText(content.html));
  }
  // A picture out of a web page has no text there, but an address.
  return copy.text.empty() ? dkTLInsertText(at, content.plain) : dkTLPaste(at, copy);
}
