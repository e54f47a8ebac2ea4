// Turns the lines of a form into controls and layouts.
#pragma once

#include "platform/form.h"
#include "platform/resource.h"

class QBoxLayout;
class QGridLayout;
class QTabWidget;

class FormBuilder {
 public:
  FormBuilder(Form& form, QWidget& window) : form_(form), window_(window) {}
  void build(const QString& name);

 private:
  struct Level {
    int indent;
    QGridLayout* grid;  ///< where rows go, or nullptr
    QBoxLayout* columns = nullptr;
    QTabWidget* tabs = nullptr;
    QString title = {};  ///< of the group or page; that of the form in all others
  };
  using TokenIterator = QVector<ResToken>::const_iterator;

  void line(const ResLine& line);
  void nameFields(const QWidgetList& row) const;
  void row(QGridLayout& grid, const ResLine& line);
  void group(QGridLayout& grid, const ResLine& line);
  void buttons(const ResLine& line);
  QWidget* control(TokenIterator& at, TokenIterator end);
  QWidget* makeControl(const QString& kind, const QString& name, const QStringList& texts,
                       const QHash<QString, QString>& options);
  QWidget* makeRadio(const QString& name, const QString& caption);
  void applyOptions(QWidget& widget, const QHash<QString, QString>& options);
  void remember(const QString& name, QWidget* widget);

  Form& form_;
  QWidget& window_;
  QVector<Level> open_;
};

/// The kinds that were added with Form::RegisterKind.
QHash<QString, std::function<QWidget*()>>& registeredKinds();
