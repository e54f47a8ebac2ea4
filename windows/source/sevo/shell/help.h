// Help: a page for each topic, read in the web browser.
#pragma once

#include <QString>
#include <QUrl>

/// Opens the page of a topic: the one that came with the program, or else the one at the address that the product
/// configuration gives.
void ShowHelpTopic(const QString& topic);

/// The web page that the configuration names for a command of the Help menu; empty without one.
QUrl GetServicePage(int command);
