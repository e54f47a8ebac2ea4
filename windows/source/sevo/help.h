// Help: a page for each topic, read in the web browser.
#pragma once

#include <QString>

/// Opens the page of a topic: the one that came with the program, or else the one at the address that the product
/// configuration gives.
void ShowHelpTopic(const QString& topic);
