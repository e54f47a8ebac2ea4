/*
 * Turns lines of text into tokens and options, and translates quoted texts while it parses them.
 * The language table is shared by the whole program, so setResourceLanguage() has to run before
 * readResource() for its texts to appear in that language; lines read earlier keep what they have.
 * The tables go through the same parser with translation off, since their English texts serve as
 * keys.
 */
#include "platform/resource.h"

#include <QDir>
#include <QFile>
#include <QSet>
#include <algorithm>

namespace {

QHash<QString, QString>& languageTable() {
  static QHash<QString, QString> table;
  return table;
}

// Reads the rest of a quoted text; `at` stands behind the opening quote and ends behind the closing one.
QString quotedText(const QString& line, qsizetype& at) {
  QString text;
  for (; at < line.size() && line[at] != u'"'; ++at) {
    // A backslash before n gives a line break; before another character it gives that character,
    // so \" puts a quote into the text without ending it.
    if (line[at] == u'\\' && at + 1 < line.size()) {
      ++at;
      text += line[at] == u'n' ? QChar(u'\n') : line[at];
    } else {
      text += line[at];
    }
  }
  ++at;
  return text;
}

// Only spaces count as indent, and '#' opens a comment only as the first character after them.
// Blank and comment lines come back without tokens, by which readLines() drops them. A line of two
// spaces, tip="Save file" and 12 gives indent 2, the tokens "tip=Save file" and "12", and the
// option tip.
ResLine parseLine(const QString& line, int number, bool translate) {
  qsizetype at = 0;
  while (at < line.size() && line[at] == u' ') ++at;
  ResLine result{static_cast<int>(at), number, {}, {}};
  if (at == line.size() || line[at] == u'#') return result;
  while (at < line.size()) {
    if (line[at] == u' ') {
      ++at;
      continue;
    }
    ResToken token;
    if (line[at] == u'"') {
      ++at;
      token.quoted = true;
      token.text = quotedText(line, at);
      if (translate) token.text = translated(token.text);
    } else {
      for (; at < line.size() && line[at] != u' '; ++at) {
        token.text += line[at];
        // A quoted value may hold spaces, so it is read as a whole here and ends the word; only
        // the value is translated, not the name before it.
        if (line[at] == u'=' && at + 1 < line.size() && line[at + 1] == u'"') {
          at += 2;
          const QString value = quotedText(line, at);
          token.text += translate ? translated(value) : value;
          break;
        }
      }
      const qsizetype equals = token.text.indexOf(u'=');
      // The first '=' parts name and value, so a=b=c gives a the value "b=c". A word that begins
      // with '=' is no option.
      if (equals > 0) result.options.insert(token.text.left(equals), token.text.mid(equals + 1));
    }
    result.tokens << token;
  }
  return result;
}

// The numbers that a text takes in: "%1 of %2", or %L1 for one that is written as the language does it.
QSet<QChar> placeholders(const QString& text) {
  // A set, so a translation may reorder or repeat them: "%1 of %2" and "%2: %L1" both give 1 and
  // 2.
  QSet<QChar> numbers;
  for (qsizetype at = text.indexOf(u'%'); at >= 0; at = text.indexOf(u'%', at + 1)) {
    const qsizetype digit = at + (text.mid(at + 1, 1) == u"L" ? 2 : 1);
    if (digit < text.size() && text[digit].isDigit()) numbers << text[digit];
  }
  return numbers;
}

QVector<ResLine> readLines(const QString& path, bool translate) {
  QFile file(path);
  if (!file.open(QIODevice::ReadOnly)) qFatal("The resource %s is missing", qPrintable(path));
  QVector<ResLine> lines;
  int number = 0;
  for (const QString& text : QString::fromUtf8(file.readAll()).split(u'\n')) {
    // Dropped lines are counted too, so the number is the one in the file.
    ResLine line = parseLine(text, ++number, translate);
    if (!line.tokens.isEmpty()) lines << line;
  }
  return lines;
}

}  // namespace

QVector<ResLine> readResource(const QString& path) {
  return readLines(path, true);
}

void setResourceLanguage(const QString& folder) {
  languageTable().clear();
  if (folder.isEmpty()) return;
  QHash<QString, QString> table;
  for (const QFileInfo& file : QDir(folder).entryInfoList({"*.txt"}, QDir::Files | QDir::Readable)) {
    for (const ResLine& line : readLines(file.filePath(), false)) {
      if (line.tokens.size() != 2 || !line.tokens[0].quoted || !line.tokens[1].quoted) continue;
      const QString &english = line.tokens[0].text, &text = line.tokens[1].text;
      // Where an English text occurs more than once, the last one read wins.
      if (placeholders(english) == placeholders(text)) table.insert(english, text);
    }
  }
  languageTable() = table;
}

static std::function<void(const QString&)>& missingTexts() {
  static std::function<void(const QString&)> tell;
  return tell;
}

void watchMissingTexts(std::function<void(const QString& english)> tell) {
  missingTexts() = std::move(tell);
}

QString translated(const QString& english) {
  const QHash<QString, QString>& table = languageTable();
  const auto found = table.constFind(english);
  if (found != table.cend()) return *found;
  // An empty table means English, where nothing can be lacking.
  if (!missingTexts() || table.isEmpty()) return english;
  // What was translated before is none; the filters of file dialogs have a pattern behind it.
  const bool known = std::any_of(table.cbegin(), table.cend(), [&](const QString& text) {
    return english == text || english.startsWith(text + QStringLiteral(" (*."));
  });
  if (!known) missingTexts()(english);
  return english;
}
