// The line format that all resource files share.
//
// A line holds words, "quoted texts" and options such as width=40 or tip="Shown below the pointer"; its indent says
// what it belongs to, and a '#' opens a comment line. Quoted texts are shown to people: each one is looked up in the
// table of the interface language, which maps the English text to the translated one.
#pragma once

#include <QHash>
#include <QString>
#include <QVector>
#include <functional>

struct ResToken {
  QString text;
  bool quoted = false;
};

struct ResLine {
  int indent = 0;
  int number = 0;  ///< in the file, from 1; for messages
  QVector<ResToken> tokens;
  QHash<QString, QString> options;  ///< of a line that is read without controls of its own (menus, commands)
};

/// The lines of ":/NAME" (the resources that are built into the program) or of a file. A missing or malformed
/// resource is a fault of the program and ends it with a message.
QVector<ResLine> readResource(const QString& path);

/// Takes the tables of the interface language, all text files of a folder: lines of the English text and the translated
/// one, both quoted. A text that they lack, or whose placeholders differ, stays English. An empty path gives English.
void setResourceLanguage(const QString& folder);

/// The text in the interface language.
QString translated(const QString& english);
/// Calls `tell` for each text that the tables lack, unless the language is English. For tests.
void watchMissingTexts(std::function<void(const QString& english)> tell);
