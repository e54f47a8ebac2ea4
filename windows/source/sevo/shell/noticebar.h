// A strip above the pages with what the user should know about the document, such as that it cannot be changed. It asks
// for nothing and stops nobody. Each notice stands in a line of its own, with buttons that help and a cross that takes
// it away.
#pragma once

#include <QFrame>
#include <map>

#include "utils/appservices.h"

class QLabel;
class QVBoxLayout;

class NoticeBar : public QFrame {
 public:
  NoticeBar();
  /// See ShowNotice and HideNotice.
  int Add(const QString& text, const std::vector<NoticeButton>& buttons = {});
  void Remove(int number);
  void Clear();

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QLabel* createLinks(const std::vector<NoticeButton>& links);

  struct Notice {
    QString text;
    QWidget* line;
  };

  QVBoxLayout* lines_;
  std::map<int, Notice> notices_;
  int last_ = 0;  ///< number
};
