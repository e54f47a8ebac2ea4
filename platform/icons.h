// Icons from resources/icons, drawn in the palette's text colour, so one set serves light and dark.
#pragma once

#include <QIcon>

/// The icon `name`; it follows later changes of the palette.
QIcon themedIcon(const QString& name);
