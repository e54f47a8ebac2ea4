// The Font Report goes from problem to problem.
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

#include "commandnames.h"
#include "tests/windows/typingwindow.h"

namespace {
class FontReport : public TypingWindow {};
}  // namespace

TEST_F(FontReport, NamesWhatIsMissingAndLeadsToTheText) {
  open(kText);
  ASSERT_TRUE(run(Cmd::FontReport));
  QDialog* report = nullptr;
  // The report stays open after the command returns, so it is looked up among the top-level
  // windows.
  for (QWidget* window : QApplication::topLevelWidgets())
    if (window->objectName() == u"FontReport") report = dynamic_cast<QDialog*>(window);
  ASSERT_TRUE(report);
  // Next has nowhere to go until the check has listed a problem.
  EXPECT_FALSE(report->findChild<QPushButton*>("next")->isEnabled());
  report->findChild<QPushButton*>("check")->click();
  const auto& table = *report->findChild<QTreeWidget*>("fonts");
  ASSERT_EQ(table.topLevelItemCount(), 1);
  EXPECT_EQ(table.topLevelItem(0)->text(0), "Helvetica");
  EXPECT_TRUE(table.topLevelItem(0)->text(1).contains("not embedded"));
  EXPECT_FALSE(table.topLevelItem(0)->text(2).contains("A")) << "any program has these letters for it";
  report->findChild<QPushButton*>("next")->click();
  EXPECT_EQ(report->findChild<QLabel*>("status")->text(), "Text 1 of 2 in this font");
  // Next has put the caret at the start of the text it found, so typing goes there while the
  // report is still open: "One" becomes "!One".
  type("!");
  EXPECT_EQ(text().substr(0, 4), "!One") << text();
  // A picture is saved if the variable names a folder.
  if (const char* pictures = std::getenv("DOVRA_PICTURES")) report->grab().save(QString(pictures) + "/fontreport.png");
}
