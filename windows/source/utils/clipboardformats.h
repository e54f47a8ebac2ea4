// What the clipboard offers.
#pragma once

#include <QString>

/// Asked at each key for the sake of Paste, so the answer is kept until the clipboard changes: other programs take
/// their time to tell.
bool ClipboardOffers(const QString& format);
/// Whether it has a picture, of any kind.
bool ClipboardOffersPicture();
