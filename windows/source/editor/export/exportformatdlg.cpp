/*
 * Edits the detailed settings of one export format, and puts such settings into a line of text for
 * the dialogs that lead here. The dialog loads its members from the preferences, builds new
 * ExportSettings from them in settings(), and writes these back only in OnOK. One table ties each
 * check box to its field, so that loading, saving and finding a flag by name all go by it.
 * showWhatItKnows hides once what the format has no notion of, while allowWhatFits greys what the
 * present choices rule out. The summary and part of the greying go by exportGetEffective, which
 * says what a format makes of the wishes.
 */
#include "editor/export/exportformatdlg.h"

#include <QComboBox>
#include <QLabel>
#include <QTabWidget>
#include <algorithm>
#include <iterator>
#include <string_view>
#include <tuple>
#include <variant>

#include "platform/profile.h"
#include "platform/resource.h"
#include "talvek3/writers/exportencodings.h"
#include "talvek3/writers/exportpicture.h"
#include "utils/filedialogs.h"
#include "utils/prefs.h"

namespace {

using E = ExportSettings;

// Some of the preferences are bool and others int. The variant holds a pointer to either kind of
// member, and std::visit reads or writes it with the right type.
struct Check {
  const char* control;
  std::variant<bool E::*, int E::*> field;
};
// The place in this table is also the place in flags_, so a new check box needs a line here and
// one more element there. The names must be those of the controls in the form.
constexpr Check kChecks[] = {{"text", &E::outputText},
                             {"rightToLeft", &E::rightToLeft},
                             {"images", &E::outputImages},
                             {"renderPage", &E::renderPage},
                             {"subfolder", &E::imageSubfolder},
                             {"layout", &E::retainLayout},
                             {"captions", &E::includeCaptions},
                             {"ignoreText", &E::ignoreText},
                             {"speech", &E::interpretAsBook},
                             {"lines", &E::preserveLineBreaks},
                             {"hyphens", &E::dehyphenation},
                             {"hyperlinks", &E::hyperlinks},
                             {"bookmarks", &E::bookmarks},
                             {"pageBreaks", &E::pageBreaks},
                             {"illustrations", &E::illustrations},
                             {"opi", &E::opiNames},
                             {"header", &E::pageHeader},
                             {"footer", &E::pageFooter},
                             {"pageLinks", &E::pageLinks},
                             {"borders", &E::imageBorders},
                             {"frames", &E::useFrames}};
// Values of preferences.
constexpr int kMostSizeMode = 2, kPercentMode = 3, kResolutionMode = 4;
// The preference counts depths from 1 and the list from 0; the difference is taken off when
// loading and added again in settings().
constexpr int kFirstDepth = 1;
constexpr char kLastPage[] = "TalvekPrefs/LastPane";

QString fromText(const std::string& text) {
  return QString::fromStdString(text);
}
QString fromText(const istr& text) {
  return QString::fromStdU16String(text);
}

// "150,*" where the height follows from the width.
QString sizeOf(const ExportSettings& s, const char* unit) {
  // Zero means that a side isn't given and shows as a star without a unit: 150 and 0 in percent
  // give "150%,*".
  const auto side = [unit](int value) { return value ? QString::number(value) + unit : QString("*"); };
  return side(s.scaleX) + ',' + side(s.scaleY);
}

QString describeScale(const ExportSettings& s) {
  const auto last = static_cast<int>(std::size(kExportResolutions)) - 1;
  // Comes before the test of the sides, because a resolution needs neither of them. The clamp
  // keeps a stored value that is out of range inside the table.
  if (s.scaleMode == kResolutionMode)
    return translated("resampled to %1 dpi").arg(kExportResolutions[std::clamp(s.renderResolution, 0, last)]);
  // Empty for no scaling, for an unknown mode, and when neither side is given; the caller then
  // leaves the part out.
  if (s.scaleMode <= 0 || s.scaleMode > kResolutionMode || (!s.scaleX && !s.scaleY)) return {};
  if (s.scaleMode == kPercentMode) return translated("scaled by %1").arg(sizeOf(s, "%"));
  return (s.scaleMode == kMostSizeMode ? translated("max size %1 pixels") : translated("size %1 pixels"))
      .arg(sizeOf(s, ""));
}

QString describeText(const ExportKind& kind, const ExportSettings& s) {
  const ExportAbilities can = exportGetAbilities(kind);
  // Cuts the suffix off the name: "Text (.txt)" becomes "Text".
  QStringList parts{translated(kind.name).section(" (.", 0, 0) + (s.retainLayout ? translated(" with layout") : "")};
  const auto add = [&parts](bool on, const char* what) {
    if (on) parts << translated(what);
  };
  // Settings that the format can't use are left out even when they are switched on, for the user
  // may have chosen them for another format.
  add(can.text && s.preserveLineBreaks, "line-breaks");
  add(can.text && s.interpretAsBook, "speech marks");
  add(s.rightToLeft, "right-to-left");
  add(s.filePerPage, "create file for every page/article");
  add(can.links && s.hyperlinks, "hyperlinks");
  add(can.web && s.bookmarks, "bookmarks");
  add(can.web && s.useFrames, "use frames");
  // Links from page to page need more than one file.
  add(can.web && s.pageLinks && s.filePerPage, "page to page links");
  return parts.join(", ");
}

QString describePictures(const ExportKind& kind, const ExportSettings& s) {
  // In the order of the depth list. The empty text belongs to RGB, and as its first character is
  // the terminating zero, `add(*depth, depth)` leaves it out.
  constexpr const char* kDepths[] = {"bitmap rendering", "dithered rendering", "greyscale rendering", "",
                                     "cmyk rendering"};
  // Only web formats and folders name the picture format; the others just say "images".
  const bool files = exportGetAbilities(kind).web || kind.IsFolder();
  const auto* format = std::ranges::find(kExportImageFormats, s.imageFormat, &ExportImageFormat::number);
  QStringList parts{translated(files && format != std::end(kExportImageFormats) ? format->name : "images")};
  const auto add = [&parts](bool on, const char* what) {
    if (on) parts << translated(what);
  };
  add(s.illustrations, "artwork included");
  add(s.renderPage, "render pages");
  if (const QString scale = describeScale(s); !scale.isEmpty()) parts << scale;
  const char* depth = kDepths[std::clamp(s.renderDepth - kFirstDepth, 0, 4)];
  add(*depth, depth);
  add(s.imageSubfolder, "in subfolder");
  add(s.opiNames, "using opi name");
  return parts.join(", ");
}

}  // namespace

// Describes what will come out, not what was ticked, since it starts from the effective settings.
// Text and pictures are joined by " + " and closed with a full stop; if neither is exported, the
// full stop stands alone.
QString GetExportSummary(const ExportKind& kind, const ExportSettings& chosen, bool articles) {
  const ExportSettings s = exportGetEffective(kind, chosen, articles);
  QStringList parts;
  if (s.outputText && !kind.IsFolder()) parts << describeText(kind, s);
  if (s.outputImages && exportGetAbilities(kind).pictures) parts << describePictures(kind, s);
  return parts.join(" + ") + '.';
}

ExportFormatDialog::ExportFormatDialog(const ExportKind& kind, bool articles, QWidget* parent)
    : CDialog("ExportFormat", parent), kind_(kind), articles_(articles), stored_(GetTalvekPreferences()) {
  // A table and an array of different lengths would leave flags without a control, or run past the
  // end in the loop below.
  static_assert(std::size(kChecks) == std::tuple_size_v<decltype(flags_)>);
  for (std::size_t i = 0; i < flags_.size(); ++i) {
    // Integer fields count as on for any value but 0.
    std::visit([&](auto field) { flags_[i] = stored_.*field != 0; }, kChecks[i].field);
    Bind(kChecks[i].control, flags_[i]);
    OnUser(kChecks[i].control, [this, name = kChecks[i].control] {
      Read();
      // One of them stays on.
      if (name == std::string_view("text") && !flag("text")) flag("images") = true;
      if (name == std::string_view("images") && !flag("images")) flag("text") = true, flag("renderPage") = false;
      if (name == std::string_view("renderPage") && flag("renderPage")) flag("text") = false, flag("images") = true;
      if (name == std::string_view("text") && flag("text")) flag("renderPage") = false;
      if (name == std::string_view("header") && flag("header") && headerFile_.isEmpty())
        chooseFile("Select page header file", headerFile_, "header");
      if (name == std::string_view("footer") && flag("footer") && footerFile_.isEmpty())
        chooseFile("Select page footer file", footerFile_, "footer");
      allowWhatFits();
    });
  }
  const auto* format = std::ranges::find(kExportImageFormats, stored_.imageFormat, &ExportImageFormat::number);
  // A stored number that no format has selects the first one.
  imageFormat_ = format == std::end(kExportImageFormats) ? 0 : static_cast<int>(format - kExportImageFormats);
  resolution_ = std::clamp(stored_.renderResolution, 0, static_cast<int>(std::size(kExportResolutions)) - 1);
  depth_ = std::clamp(stored_.renderDepth - kFirstDepth, 0, 4);
  // One stored number is spread over three controls. Mode 3 gives scaling_ on, scale_ 1 and mode_
  // 2, which is percent; mode 4 gives scale_ 0, the resolution; 0 or an unknown number switches
  // scaling off. settings() does the reverse.
  scaling_ = stored_.scaleMode > 0 && stored_.scaleMode <= kResolutionMode;
  scale_ = stored_.scaleMode == kResolutionMode || !scaling_ ? 0 : 1;
  mode_ = scale_ == 1 ? stored_.scaleMode - 1 : 0;
  width_ = stored_.scaleX;
  height_ = stored_.scaleY;
  Bind("imageFormat", imageFormat_);
  Bind("resolution", resolution_);
  Bind("depth", depth_);
  Bind("scaling", scaling_);
  Bind("scale", scale_);
  Bind("mode", mode_);
  Bind("width", width_);
  Bind("height", height_);
  bindTexts();
  for (const char* control : {"scaling", "scale"}) OnUser(control, [this] { allowWhatFits(); });
  // Entering a value chooses its option.
  OnUser("resolution", [this] {
    Read();
    scale_ = 0;
    // Show has to come before allowWhatFits, whose first step reads the controls again and would
    // bring back the old scale_.
    Show();
    allowWhatFits();
  });
  OnUser("mode", [this] {
    Read();
    scale_ = 1;
    Show();
    allowWhatFits();
  });
  // The members go into the controls before allowWhatFits reads them back; otherwise it would
  // replace the loaded settings with the form's initial state.
  showWhatItKnows();
  Show();
  allowWhatFits();
}

void ExportFormatDialog::bindTexts() {
  auto* encodings = Item<QComboBox>("encoding");
  for (const ExportEncoding& each : exportGetEncodings()) encodings->addItem(each.name);
  // Entry 0 stands for the stored -1, and entry n for encoding n - 1. A number beyond the list
  // falls back to entry 0, so the list has to be filled first.
  encoding_ = stored_.characterEncoding + 1;
  if (encoding_ < 0 || encoding_ >= encodings->count()) encoding_ = 0;
  Bind("encoding", encoding_);
  // Copies a stored text into its member and binds that member to the control. It is generic
  // because the stored texts are of two string types, and fromText has an overload for each.
  const auto bind = [this](const char* control, QString& member, const auto& value) {
    member = fromText(value);
    Bind(control, member);
  };
  bind("pageBreakText", pageBreakText_, stored_.pageBreakText);
  bind("colour", colour_, stored_.backgroundColour);
  bind("background", background_, stored_.backgroundImage);
  bind("headerFile", headerFile_, stored_.pageHeaderFile);
  bind("footerFile", footerFile_, stored_.pageFooterFile);
  bind("previous", previous_, stored_.linkPrevious);
  bind("first", first_, stored_.linkFirst);
  bind("next", next_, stored_.linkNext);
  // Who writes a text, or names a file, wants it.
  const auto choose = [this](const char* control, const QString& text, const char* check) {
    // `text` refers to a member of the dialog, not to a copy, so the handler sees what Read has
    // just brought in. An emptied field clears its check box.
    OnUser(control, [this, &text, check] {
      Read();
      flag(check) = !text.isEmpty();
      Show();
    });
  };
  choose("pageBreakText", pageBreakText_, "pageBreaks");
  choose("headerFile", headerFile_, "header");
  choose("footerFile", footerFile_, "footer");
  OnUser("chooseHeader", [this] {
    Read();
    chooseFile("Select page header file", headerFile_, "header");
    Show();
  });
  OnUser("chooseFooter", [this] {
    Read();
    chooseFile("Select page footer file", footerFile_, "footer");
    Show();
  });
}

// The check box follows the answer: an empty one clears the file as well as the check. The
// controls aren't renewed here; the two button handlers call Show for that.
void ExportFormatDialog::chooseFile(const char* title, QString& file, const char* check) {
  file = askOpenFile(this, translated(title), translated("HTML (*.html *.htm);;All files (*)"));
  flag(check) = !file.isEmpty();
}

// The name must be one of kChecks. For any other the search ends behind the table, and so would
// the index into flags_.
bool& ExportFormatDialog::flag(const char* control) {
  const auto* found = std::ranges::find(kChecks, std::string_view(control), &Check::control);
  return flags_[static_cast<std::size_t>(found - kChecks)];
}

void ExportFormatDialog::show(std::initializer_list<const char*> controls, bool on) {
  for (const char* each : controls) item(each)->setVisible(on);
}

// In the order of the pages. The one that people saw last comes first.
void ExportFormatDialog::showPages(const std::array<bool, 4>& known) {
  auto* pages = Item<QTabWidget>("pages");
  for (int i = 0; i < pages->count(); ++i) {
    // `known` has four places, so the form may have no more pages than that.
    pages->setTabVisible(i, known[static_cast<std::size_t>(i)]);
    pages->setTabEnabled(i, known[static_cast<std::size_t>(i)]);  // keys don't reach it, either
  }
  const int last = profile().value(kLastPage).toInt();
  // A page that was seen last with another format may be hidden for this one; the current page
  // then stays as it is.
  if (last >= 0 && last < pages->count() && pages->isTabVisible(last)) pages->setCurrentIndex(last);
  // Connected last, so that hiding pages and choosing one above don't overwrite the remembered
  // page.
  connect(pages, &QTabWidget::currentChanged, this, [](int page) { profile().setValue(kLastPage, page); });
}

// What a format doesn't know isn't there.
void ExportFormatDialog::showWhatItKnows() {
  const ExportAbilities can = exportGetAbilities(kind_);
  // The second page is there for every format; the others need at least one ability that fills
  // them.
  showPages({can.text || can.pictures || can.layout, true, can.pictures, can.web});
  const bool files = can.web;  // pictures beside the text
  show({"text", "renderPage", "subfolder", "opi"}, files);
  show({"images", "imageFormatLabel", "imageFormat"}, can.pictures);
  // Articles get no choice of layout, whatever the format can do.
  show({"layout"}, can.layout && !articles_);
  show({"ignoreText", "illustrations"}, can.pictures);
  show({"captions"}, can.pictures || (can.layout && can.links));
  show({"hyperlinks"}, can.links);
  show({"bookmarks"}, can.web);
  show({"pageBreaks", "pageBreakText"}, can.text);
  show({"encodingLabel", "encoding"}, can.web || kind_.number == 0);
}

void ExportFormatDialog::allowWhatFits() {
  Read();
  // Made from the members that Read has just filled. `laid` tells whether the layout will really
  // be kept, which can differ from the check box when the format decides for itself.
  const ExportSettings now = exportGetEffective(kind_, settings(), articles_);
  const bool text = flag("text"), images = flag("images"), laid = now.retainLayout != 0;
  Enable({"rightToLeft"}, text && !laid);
  Enable({"imageFormatLabel", "imageFormat", "subfolder"}, images);
  Enable({"layout", "hyperlinks", "bookmarks", "pageBreaks", "pageBreakText", "encodingLabel", "encoding", "speech"},
         text);
  // Captions and line breaks are a choice only for running text, not where the layout is kept.
  Enable({"captions"}, text && !laid);
  Enable({"lines"}, text && !laid);
  // Joining hyphenated words makes sense only where lines aren't kept as they are.
  Enable({"hyphens"}, text && !now.preserveLineBreaks && (!laid || now.dehyphenation || kind_.number > 4));
  Enable({"ignoreText"}, !flag("renderPage") && !laid);
  // Resolution and size exclude each other: scale_ 0 opens the one and scale_ 1 the other, and
  // without scaling both stay grey.
  Enable({"resolution"}, scaling_ && scale_ == 0);
  Enable({"scale.resolution", "scale.size"}, scaling_);
  Enable({"mode", "widthLabel", "width", "widthUnit", "heightLabel", "height", "heightUnit"}, scaling_ && scale_ == 1);
  Enable({"previousLabel", "previous", "firstLabel", "first", "nextLabel", "next"}, flag("pageLinks"));
  // The mode list counts from 0, so percent is 2 here and 3 in the preference.
  constexpr int kPercent = 2;
  for (const char* unit : {"widthUnit", "heightUnit"})
    Item<QLabel>(unit)->setText(mode_ == kPercent ? QString("%") : translated("pixels"));
  Show();
}

ExportSettings ExportFormatDialog::settings() const {
  // Starts from the stored settings, so that fields without a control here, such as filePerPage,
  // keep their values.
  ExportSettings s = stored_;
  for (std::size_t i = 0; i < flags_.size(); ++i)
    std::visit([&](auto field) { s.*field = flags_[i]; }, kChecks[i].field);
  s.imageFormat = kExportImageFormats[imageFormat_].number;
  s.renderResolution = resolution_;
  s.renderDepth = depth_ + kFirstDepth;
  // No scaling gives 0, a resolution gives 4, and the size modes are one above their place in the
  // list, so entry 2 becomes 3.
  s.scaleMode = !scaling_ ? 0 : scale_ == 0 ? kResolutionMode : mode_ + 1;
  s.scaleX = width_;
  s.scaleY = height_;
  // Entry 0 becomes -1 again.
  s.characterEncoding = encoding_ - 1;
  s.pageBreakText = pageBreakText_.toStdU16String();
  s.backgroundColour = colour_.toStdString();
  s.backgroundImage = background_.toStdString();
  s.pageHeaderFile = headerFile_.toStdString();
  s.pageFooterFile = footerFile_.toStdString();
  s.linkPrevious = previous_.toStdU16String();
  s.linkFirst = first_.toStdU16String();
  s.linkNext = next_.toStdU16String();
  return s;
}

void ExportFormatDialog::OnOK() {
  Read();
  // Assigns only the ExportSettings part of the preferences; the cast keeps the other preferences
  // as they are.
  static_cast<ExportSettings&>(GetTalvekPreferences()) = settings();
  CDialog::OnOK();
}
