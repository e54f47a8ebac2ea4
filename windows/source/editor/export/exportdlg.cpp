#include "editor/export/exportdlg.h"

#include <algorithm>
#include <iterator>

#include "utils/prefs.h"

namespace {

constexpr int kImageFormats[] = {0, 1, 2, 3, 5};  // values of the preference, in the order of the list behind the text
constexpr int kFirstDepth = 1;                    // what the preference calls the first entry of the list

}  // namespace

ExportDialog::ExportDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : PageRangeDialog("ExportPages", pageCount, selection, parent) {
  const TalvekPreferences& preferences = GetTalvekPreferences();
  const int* image = std::find(std::begin(kImageFormats), std::end(kImageFormats), preferences.imageFormat);
  format_ = !preferences.outputImages          ? 0
            : image == std::end(kImageFormats) ? 1
                                               : 1 + static_cast<int>(image - kImageFormats);
  resolution_ = std::clamp(preferences.renderResolution, 0, static_cast<int>(std::size(kResolutions)) - 1);
  depth_ = std::clamp(preferences.renderDepth - kFirstDepth, 0, 4);
  Bind("format", format_);
  Bind("resolution", resolution_);
  Bind("depth", depth_);
  for (const char* choice : {"format", "depth"}) OnUser(choice, [this] { allowWhatFits(); });
  range_.ChooseAll();
}

// JPEG files hold no bitmaps, and only TIFF files hold inks.
void ExportDialog::allowWhatFits() {
  Read();
  const auto format = static_cast<ExportFormat>(format_);
  enum { Grey = 2, RGB = 3, CMYK = 4 };
  if (format == ExportFormat::JPEG || format == ExportFormat::ProgressiveJPEG)
    depth_ = std::clamp<int>(depth_, Grey, RGB);
  if (format == ExportFormat::PNG) depth_ = std::min<int>(depth_, RGB);
  Enable({"resolution", "resolutionLabel", "depth", "depthLabel", "dpi"}, format != ExportFormat::Text);
  Show();
}

PageFileSettings ExportDialog::GetSettings() const {
  constexpr RipDevice kDevices[] = {RipDevice::Bitmap, RipDevice::Dithered, RipDevice::Grey, RipDevice::RGB,
                                    RipDevice::CMYK};
  return {static_cast<ExportFormat>(format_), kDevices[depth_], kResolutions[resolution_],
          GetTalvekPreferences().jpegQuality};
}

void ExportDialog::OnOK() {
  allowWhatFits();
  TalvekPreferences& preferences = GetTalvekPreferences();
  preferences.outputImages = format_ > 0;
  if (format_ > 0) preferences.imageFormat = kImageFormats[format_ - 1];
  preferences.renderResolution = resolution_;
  preferences.renderDepth = depth_ + kFirstDepth;
  PageRangeDialog::OnOK();
}
