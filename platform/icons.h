// Icons from resources/icons, drawn in the palette's text colour, so one set serves light and dark.
#pragma once

#include <QIcon>

/// The icon `name`, which follows later changes of the palette; `name<` is the same the other way round.
QIcon themedIcon(const QString& name);
