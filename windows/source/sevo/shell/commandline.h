// The program's arguments: files, by path or "file://" address, and switches written "/name=value".
//
// Paths begin with a slash too: only a known name with "=" that is no existing file is a switch. "file.pdf*page=3*Crop"
// opens a file at a page and begins a command there.
#pragma once

#include <QStringList>

/// What the program says to "--help" and "--version", without any window; empty when neither was asked.
QString AnswerCommandLine(int count, const char* const* arguments);

struct CSevoCommandLineInfo {
  QStringList files;
  int page = -1;                        ///< to show first, from 1; -1: none
  int command = -1;                     ///< to run on the first document; -1: none
  QString topic;                        ///< the title of a bookmark to show; empty: none
  QString target;                       ///< what the topic is: "bookmark", or empty for the same
  int view = -1;                        ///< the zoom command to begin with; -1: none
  int windowLeft = -1, windowTop = -1;  ///< of the window that started this one
  bool newDocument = false;
  double width = 0, height = 0;
  int newPages = 1;

  void ParseCommandLine(const QStringList& arguments);
  /// One file is to be opened, and nothing done with it.
  bool IsPlainFile() const {
    return files.size() == 1 && page < 0 && command < 0 && view < 0 && topic.isEmpty() && !newDocument;
  }
};
