// What one part of the editor wants of another, without knowing it. Whoever can do it connects; where nobody can,
// nothing happens. What takes no more than a number is a command instead.
#pragma once

#include <QObject>
#include <QPoint>
#include <QRectF>

#include <vector>

struct DKDict;
struct DKDoc;
struct DKFontNeed;
struct DKFontReplacement;
struct DKTLAutofitSettings;
struct DKVisual;
struct ColourPair;

/// The number of the tool for notes, to which others give what is done to comments.
constexpr int kNoteTool = 22;

class Wishes : public QObject {
  Q_OBJECT
 Q_SIGNALS:
  /// Opens the text at a point of the window for typing.
  void EditTextAt(QPoint client);
  /// Takes the object tool and selects an object with it.
  void SelectObject(int page, DKVisual* object);
  /// Asks what picture a part of a page becomes, given in points of the page as it is shown. An area that is marked
  /// for that keeps the answers.
  void ExportPicture(int page, const QRectF& part, DKDict* area);
  /// Asks for a file, and writes the table there that a box marks.
  void ExportTable(DKDict* box);
  /// Selects a comment or a bookmark in the pane that lists it, and shows its place.
  void ShowComment(DKDict* annot);
  void ShowBookmark(DKDict* item);
  /// Takes the hyperlink tool and selects a link with it.
  void ShowLink(int page, DKDict* annot);
  /// Asks how text is fitted to its box. Settings that say nothing yet are those that were last chosen then.
  void AskFitting(DKTLAutofitSettings& settings, QWidget* parent);
  /// Asks what is to stand in for fonts that lack letters of texts (dkFontAuditNeeds). The edit that brings these texts
  /// has the document remember what was `chosen`. `goOn` becomes false when people would rather stop.
  void AskFonts(std::vector<DKFontNeed>& needs, QWidget* parent, std::vector<DKFontReplacement>& chosen, bool& goOn);
  /// Says what the signs of a font stand for; it is named as files name it.
  void RemapFont(const QString& name);
  /// The font of the letters that are selected or under the caret, as files name it; it stays empty for several.
  void AskTextFont(QString& name);
  /// Their size in points; it stays 0 for several.
  void AskTextSize(double& size);
  /// All of the text that the caret stands in, over all its pages; it stays empty while no text is edited.
  void AskStoryText(QString& text);
  /// The colours of the letters that are marked or under the caret; they stay as they are while no text is edited.
  void AskTextColours(ColourPair& colours);
  /// Words are parted at line ends in another way, or not any more.
  void HyphenationChanged();
  /// Shows a file beside the open document and in step with it: to the left, or above it.
  void CompareWith(const QString& path, Qt::Orientation direction);
  /// Shows what a document says of itself: the shown one, or its portfolio.
  void ShowProperties(DKDoc* doc);
};

/// Those of this program.
Wishes& GetWishes();
