// The whole editor in a test, without a display: its files, and answers to its questions.
#pragma once

#include <gtest/gtest.h>

#include <QMessageBox>
#include <QSet>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "sevo/shell/app.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "tests/support/tempfolder.h"
#include "utils/appservices.h"

class EditorWindow : public testing::Test {
 public:
  /// Those that were seen in this process.
  static QSet<QString>& shownForms();

 protected:
  static void SetUpTestSuite();
  void SetUp() override { start({}); }
  void TearDown() override { stop(); }

  /// Starts the program anew; what it remembered stays.
  void start(const QStringList& arguments);
  void startEdition(const QString& product);
  void stop();

  CMainFrame& frame() { return *GetMainFrame(); }
  CTalvekSevoDoc& document() { return frame().GetActiveDocument(); }
  CTalvekSevoView& view() { return frame().GetSevoView(); }
  bool run(int command) { return CommandRouter::get().Run(command); }

  /// Answers the next dialogs that open while `action` runs, one function each. A dialog that nobody expects fails the
  /// test and is closed.
  void answering(std::vector<std::function<void(QDialog&)>> answers, const std::function<void()>& action);
  /// Runs an action during which one message is shown, and gives its texts.
  QString messageOf(const std::function<void()>& action);

  /// Marks a part of the first page with a tool that takes one.
  void mark(int tool, const QRectF& part);

  /// A file of blank pages that are 100, 200, 300, ... points wide, so that they can be told apart.
  std::string pagesFile(const char* name, int count);
  /// The widths of the open document's pages, in hundreds.
  std::vector<int> pageWidths();

  static TempFolder& folder();

 private:
  std::unique_ptr<CTalvekSevoApp> app_;
};

/// Types a path into a dialog for files or folders, and takes it.
std::function<void(QDialog&)> chooseFile(const QString& path);
/// Presses a button of a message box.
std::function<void(QDialog&)> press(QMessageBox::StandardButton button);
/// Presses the button that stands for an answer, by its number or its control's name.
std::function<void(QDialog&)> choose(int answer);
std::function<void(QDialog&)> choose(const char* control);
/// Fills in a dialog and closes it with OK.
struct FormEntry {
  const char* control;
  double value;  // of a number; a radio button or box is clicked
};
std::function<void(QDialog&)> fill(std::vector<FormEntry> entries);
