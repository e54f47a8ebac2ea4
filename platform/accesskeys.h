// Access keys, the underlined letters of captions. One that stands twice only jumps between its controls, so whoever
// comes second gets another letter of his caption: forms and menus are written in several languages, and by many.
#pragma once

#include <QList>

class QString;
class QWidget;

/// Of the controls of a window or page, as far as they can be seen together.
void SeparateAccessKeys(QWidget& form);
/// Of the entries of menus and menu bars, many of which stand in several. Each gets a letter while there is any left.
void SeparateAccessKeys(const QList<QWidget*>& menus);
/// A caption as it is read: without the sign of its letter, and with "&" for "&&".
QString PlainCaption(QString caption);
/// A caption that takes the place of another one in a menu, with the letter that this has, if there is such a letter in
/// it. Where the other one got none, others have them all.
QString KeepAccessKey(const QString& before, QString caption);
