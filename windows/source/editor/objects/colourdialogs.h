// The dialog in which colours of objects are exchanged.
#pragma once

#include <vector>

#include "dkd/visual/dkcolourarray.h"
#include "utils/objectcolour.h"
#include "utils/pagecontrols.h"

class QComboBox;

/// Exchanges one colour for another on many pages.
class FindRepColourDlg : public PageRangeDialog {
 public:
  /// Begins with these colours, as far as they are any.
  FindRepColourDlg(const ColourValue& find, const ColourValue& replacement, int pageCount,
                   const PageSelection& selection, QWidget* parent);
  /// For a page; the colours are put into its memory.
  DKReplaceColours GetRequest(DKPage* page) const;

 private:
  struct Choice {
    QComboBox* box;
    ColourValue other;  ///< one that the document does not have yet
  };
  void begin(Choice& choice, const ColourValue& value);
  void chooseOther(Choice& choice);
  ChosenColour get(const Choice& choice) const;
  void keepOne(const char* changed, const char* other);

  std::vector<DKSwatch> swatches_;
  Choice find_, replacement_;
  bool fills_ = true, lines_ = true, texts_ = true, shapes_ = true;
};
