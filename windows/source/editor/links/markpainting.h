// How marked areas and parts of articles look while their tools are chosen.
#pragma once

#include <QColor>
#include <QRect>
#include <QString>

class QPainter;

/// A frame in the window with a label on its upper or lower edge (Qt::AlignTop, Qt::AlignBottom). The short label takes
/// the place of one that is too wide; neither is shown where there is no room.
void PaintMarked(QPainter& painter, const QRect& place, const QColor& colour, const QString& label, Qt::Alignment edge,
                 const QString& shortLabel = {});

/// A name of an area as people read it: editions can have their own word for the first one of those in files.
QString ShowAreaName(const QString& name);
