// Text that is marked with the mouse, on one page or over several, to be copied.
#pragma once

#include <QByteArray>
#include <QPoint>
#include <QRectF>
#include <map>

#include "corvan2/page/markedtext.h"

class CTalvekSevoView;
class QPainter;

class TextSelection {
 public:
  explicit TextSelection(CTalvekSevoView& view) : view_(view) {}

  /// Marks from here on.
  void Begin(QPoint client);
  void ExtendTo(QPoint client);
  void SelectPage(int page);
  void Clear();
  /// Pages have changed: what is marked goes with its text, and ends when that says something else.
  void Renew();

  /// Whether there is any text within a rectangle of a page, in points of the page as it is shown.
  bool HasTextIn(int page, const QRectF& area);
  /// The line that text begins on at an empty point of a page: up to the edge of the page, or up to what stands there,
  /// if that is more than a few letters. Empty where text is.
  QRectF FindLineAt(int page, QPointF point, double size);

  bool IsEmpty() const { return !(first_ < last_); }
  /// As people copy it, page by page.
  VNKCopiedText GetCopy() const;
  istr GetText() const { return GetCopy().text; }
  /// With its looks and places, where it is on one page; see placedtexts.h.
  QByteArray GetPlaced() const;
  /// By page, in its text as vnkPageGetMarkedText gives it. Of a single one vnkPageMark tells what people mean.
  std::map<int, DKTextRange> GetRanges() const;
  /// In page space, by page.
  std::map<int, std::vector<Quad>> GetPlaces() const;
  void Paint(QPainter& painter, int page) const;

 private:
  struct Place {
    int page = -1;
    std::size_t at = 0;  ///< the character behind it
    bool operator<(const Place& other) const { return page != other.page ? page < other.page : at < other.at; }
  };
  const DKPageText& textOf(int page);
  Place placeAt(QPoint client);
  DKTextRange rangeOn(int page) const;
  void findMeant();
  /// Calls with each page's text and what is marked of it.
  template <class Function>
  void forEachPage(const Function& function) const;

  CTalvekSevoView& view_;
  std::map<int, DKPageText> texts_;
  Place from_;           ///< where the mouse was pressed
  Place first_, last_;   ///< of what is marked
  VNKMarkedText meant_;  ///< what people mean by that, where it is on one page
};
