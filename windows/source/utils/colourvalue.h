// Colours as dialogs and controls hold them: in the model in which they were chosen, with the conversions between the
// models, and the way to the engine's colours.
//
// Grey is percent of black. HSL is degrees and two percentages, RGB goes to 255, CMYK is percent, Lab has its three
// values in a byte each.
#pragma once

#include <array>
#include <string>

struct DKColour;
struct DKPage;
struct DKRGB;

enum class ColourModel { Grey, HSL, RGB, CMYK, Lab };

/// Values that the model does not use are 0.
using ColourChannels = std::array<float, 4>;

ColourChannels convertColour(ColourModel from, const ColourChannels& channels, ColourModel to);

class ColourValue {
 public:
  enum class State {
    Colour,
    None,     ///< not filled, or not stroked
    NoValue,  ///< nothing is known, or nothing to be applied
  };

  ColourValue() = default;
  ColourValue(ColourModel model, const ColourChannels& channels) : model_(model), channels_(channels) {}
  explicit ColourValue(State state, ColourModel model = ColourModel::Grey) : model_(model), state_(state) {}

  ColourModel model() const { return model_; }
  State state() const { return state_; }
  bool HasColour() const { return state_ == State::Colour; }
  bool operator==(const ColourValue& other) const {
    return model_ == other.model_ && state_ == other.state_ && channels_ == other.channels_;
  }

  /// Takes a colour over in the value's own model; grey and RGB values become what the colour is.
  void Set(ColourModel model, State state, const ColourChannels& channels);
  /// The channels in another model; zeros without a colour.
  ColourChannels Get(ColourModel model) const;

 private:
  ColourModel model_ = ColourModel::Grey;
  State state_ = State::Colour;
  ColourChannels channels_{};
};

/// The engine's colour in the nearest device model. Its values lie in the page's pool. An empty colour for None.
DKColour toDKColour(DKPage* page, const ColourValue& value);
/// The value of an engine's colour; patterns have none.
ColourValue makeColourValue(const DKColour& colour);

/// The same for what is shown as it is, without a space of its own.
DKRGB toDKRGB(const ColourValue& value);
ColourValue makeColourValue(const DKRGB& colour);
