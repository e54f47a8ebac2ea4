// The window in which the colours of objects and letters are chosen, with those that the document has.
#pragma once

#include <QIcon>
#include <optional>
#include <vector>

#include "dkd/visual/dkcolourarray.h"
#include "utils/appservices.h"
#include "utils/colourpair.h"
#include "utils/colourpicker.h"

/// What people call a colour space.
QString GetColourSpaceName(const DKColourSpace& space);

QIcon GetColourIcon(const ColourValue& colour);
/// The document's own colours. A copy of the list, which may be made anew while a dialog is open.
std::vector<DKSwatch> ReadSwatches(QWidget* parent);
QString GetSwatchName(const DKSwatch& swatch);

/// A colour as it is to be given to objects.
struct ChosenColour {
  ColourValue value{ColourValue::State::NoValue};
  DKColour swatch;  ///< one of the document's own, which is taken as it is, ink and all

  bool IsSwatch() const { return swatch.space; }
  DKColour Get(DKPage* page) const { return IsSwatch() ? swatch : toDKColour(page, value); }
  /// How a swatch is told, by which it is found again after an Undo.
  std::string GetInk() const { return IsSwatch() ? dkColourGetText(GetActiveDKDoc(), swatch) : std::string(); }
  /// Mixed colours go into the space of the one that they replace.
  bool converts() const { return !IsSwatch(); }
};

/// Whether people are offered the document's own colours too. Where they may take no others, they always are.
void OfferSwatches(bool offer);

/// Fill and line in one window. What nobody touches has no value afterwards, and stays as each object has it.
class ObjectColourDialog : public CDialog {
 public:
  /// Colours that differ have no value, and neither has a width. Some documents keep to their own colours.
  ObjectColourDialog(const ColourPair& colours, std::optional<double> width, bool onlySwatches, QWidget* parent);

  /// For the letters that are marked, which are all that changes.
  void ShowForText();
  /// Tells which spaces the colours have in the file, where they are known.
  void ShowSpaces(const DKColourSpace* fill, const DKColourSpace* line);
  const ChosenColour& GetFill() const { return chosen_[ColourPairCtrl::Fill]; }
  const ChosenColour& GetLine() const { return chosen_[ColourPairCtrl::Line]; }
  std::optional<double> GetWidth() const;
  /// The colours as they are shown, chosen or not.
  const ColourPair& GetColours() const { return now_; }
  /// The colour that is being edited is to be exchanged in the whole document.
  bool changesAll = false;
  ColourPairCtrl::Part GetPart() const;

 protected:
  void OnOK() override;
  void showEvent(QShowEvent* event) override;

 private:
  ColourValue& current();
  void take(const ColourValue& value, const DKColour& swatch = {});
  void swap();
  void reset();
  void showPair();
  void showColour();
  void showTab();
  void fillSwatches();

  const ColourPair before_;
  ColourPair now_;
  ChosenColour chosen_[2];
  ColourMixer mixer_;
  double width_, widthBefore_;
  std::vector<DKSwatch> swatches_;
  bool filled_ = false, keepsPage_ = false;
};
