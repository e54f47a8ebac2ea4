/*
 * Lets the user choose what pages or articles are exported as, and keeps the choice in the profile
 * and the preferences. In the page dialog one list index covers two lists: document kinds come
 * first and picture formats follow, so lastFormat, GetKind and pageFormat all split it at the
 * number of kinds. Read takes the controls into the bound members and Show puts them back. After
 * each change of format, allowWhatFits greys what the format has no use for and renews the
 * summary. The dialogs' own choices are stored only in OnOK.
 */
#include "editor/export/exportdlg.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>
#include <algorithm>
#include <iterator>

#include "editor/export/exportformatdlg.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "utils/prefs.h"

namespace {

constexpr char kLastFormat[] = "Export/Format";  // by its name, for lists grow
constexpr int kFirstDepth = 1;                   // what the preference calls the first entry of the list

bool hasSettings(const ExportKind& kind) {
  const ExportAbilities can = exportGetAbilities(kind);
  return can.text || can.pictures || can.layout || can.links;
}

// Takes away the user's own wish for a file per page. If exportGetEffective sets it all the same,
// the format insists on it, and the check box is greyed because it decides nothing.
ExportSettings withoutPieces(ExportSettings settings) {
  settings.filePerPage = 0;
  return settings;
}

// Also by the numbers that other versions know.
void keepFormat(const ExportKind& kind) {
  profile().setValue(kLastFormat, kind.name);
  // Kinds with a negative number leave the preference as it was; for them only the name in the
  // profile is kept.
  if (kind.number >= 0) GetTalvekPreferences().outputFormat = kind.number;
}

// What only people with old settings have in their lists.
const ExportKind* oldFormat() {
  // Such a kind is found only while its number is the stored one. Once keepFormat stores another
  // number, it no longer appears in the lists.
  for (const char* name : {"Quorvel", "Palm Doc"})
    if (const ExportKind* kind = exportFindKind(name); GetTalvekPreferences().outputFormat == kind->number) return kind;
  return nullptr;
}

// The last choice, else the first of the list: Word.
int lastFormat(const std::vector<const ExportKind*>& kinds) {
  // GetExportKinds appends the old kind at the end, hence the last index. It goes before the name
  // in the profile.
  if (oldFormat()) return static_cast<int>(kinds.size()) - 1;
  const std::string last = profile().value(kLastFormat).toString().toStdString();
  for (std::size_t i = 0; i < kinds.size(); ++i)
    if (last == kinds[i]->name) return static_cast<int>(i);
  // Picture formats are counted on from the kinds: with 12 kinds, the third picture format has
  // index 14. A name found in neither list gives 0.
  const auto* page = std::ranges::find(kExportImageFormats, std::string_view(last), &ExportImageFormat::name);
  const auto place = static_cast<std::size_t>(page - std::begin(kExportImageFormats));
  return page == std::end(kExportImageFormats) ? 0 : static_cast<int>(kinds.size() + place);
}

}  // namespace

std::vector<const ExportKind*> GetExportKinds() {
  const DovraRestrictions& allowed = GetRestrictions();
  const bool office = allowed.IsNewFeatureEnabled("ExportSolid") && !allowed.IsDisabled("OnExportSolid");
  std::vector<const ExportKind*> kinds;
  for (const ExportKind& kind : exportGetKinds()) {
    const bool book = std::string_view(kind.suffix) == "epub";
    // Kinds without a number depend on `office` alone. Numbered ones are offered unless they are
    // EPUB and that is disabled.
    if (kind.number < 0 ? office : !book || !allowed.IsDisabled("EPUBExport")) kinds.push_back(&kind);
  }
  if (const ExportKind* old = oldFormat()) kinds.push_back(old);
  return kinds;
}

ExportDialog::ExportDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : PageRangeDialog("ExportPages", pageCount, selection, parent) {
  const TalvekPreferences& preferences = GetTalvekPreferences();
  auto* formats = Item<QComboBox>("format");
  int place = 0;
  // Inserted in front of what the form's list already holds, so those entries move on to start at
  // kinds_.size(), where pageFormat looks for pictures.
  for (const ExportKind* kind : kinds_) formats->insertItem(place++, translated(kind->name));
  format_ = lastFormat(kinds_);
  resolution_ = std::clamp(preferences.renderResolution, 0, static_cast<int>(std::size(kExportResolutions)) - 1);
  // The preference counts from 1 and the list from 0, so a stored 4 selects entry 3, which is RGB
  // in GetSettings. The clamp keeps odd stored values inside that table.
  depth_ = std::clamp(preferences.renderDepth - kFirstDepth, 0, 4);
  filePerPage_ = preferences.filePerPage != 0;
  Bind("format", format_);
  Bind("filePerPage", filePerPage_);
  Bind("resolution", resolution_);
  Bind("depth", depth_);
  for (const char* choice : {"format", "depth", "filePerPage"}) OnUser(choice, [this] { allowWhatFits(); });
  OnUser("settings", [this] {
    // GetKind goes by format_, which holds the current choice only after Read. The summary is
    // renewed afterwards, since the other dialog may have stored new settings.
    Read();
    if (const ExportKind* kind = GetKind()) ExportFormatDialog(*kind, false, this).DoModal();
    allowWhatFits();
  });
  if (selection.pages.size() < 2) range_.ChooseAll();  // who marked some wants those
  buttons()->button(QDialogButtonBox::Ok)->setText(translated("E&xport"));
}

// JPEG files hold no bitmaps, and only TIFF files hold inks.
void ExportDialog::allowWhatFits() {
  Read();
  const ExportFormat format = pageFormat();
  enum { Grey = 2, RGB = 3, CMYK = 4 };
  // Entry 0, a bitmap, is raised to Grey, and CMYK is lowered to RGB. Show at the end brings the
  // new value into the list.
  if (format == ExportFormat::JPEG || format == ExportFormat::ProgressiveJPEG)
    depth_ = std::clamp<int>(depth_, Grey, RGB);
  if (format == ExportFormat::PNG) depth_ = std::min<int>(depth_, RGB);
  Enable({"resolution", "resolutionLabel", "depth", "depthLabel", "dpi"}, !GetKind());
  const ExportKind* kind = GetKind();
  // A copy, so that the summary can follow a check box that isn't stored yet.
  ExportSettings settings = GetTalvekPreferences();
  // Web pages that look as in the document are always by themselves.
  Enable({"filePerPage"}, kind && kind->inPieces && !exportGetEffective(*kind, withoutPieces(settings)).filePerPage);
  Enable({"settings"}, kind && hasSettings(*kind));
  settings.filePerPage = filePerPage_;
  Item<QLabel>("summary")->setText(kind ? GetExportSummary(*kind, settings) : QString());
  Show();
}

const ExportKind* ExportDialog::GetKind() const {
  // The cast turns a negative index into a huge one, so "nothing selected" also ends as nullptr.
  return static_cast<std::size_t>(format_) < kinds_.size() ? kinds_[static_cast<std::size_t>(format_)] : nullptr;
}

bool ExportDialog::filePerPage() const {
  const ExportKind* kind = GetKind();
  ExportSettings settings = GetTalvekPreferences();
  settings.filePerPage = filePerPage_;
  return kind && exportGetEffective(*kind, settings).filePerPage;
}

ExportFormat ExportDialog::pageFormat() const {
  // A document kind would give a negative difference; it becomes 0, so the result is always usable
  // as an index but means something only when GetKind is null.
  return static_cast<ExportFormat>(std::max(format_ - static_cast<int>(kinds_.size()), 0));
}

PageFileSettings ExportDialog::GetSettings() const {
  // In the order of the depth list, which the enum in allowWhatFits follows too.
  constexpr RipDevice kDevices[] = {RipDevice::Bitmap, RipDevice::Dithered, RipDevice::Grey, RipDevice::RGB,
                                    RipDevice::CMYK};
  return {pageFormat(), kDevices[depth_], kExportResolutions[resolution_], GetTalvekPreferences().jpegQuality};
}

void ExportDialog::OnOK() {
  // Takes the last state of the controls and fits the depth to the format before anything is
  // stored.
  allowWhatFits();
  TalvekPreferences& preferences = GetTalvekPreferences();
  const ExportImageFormat& page = kExportImageFormats[static_cast<std::size_t>(pageFormat())];
  if (!GetKind()) preferences.imageFormat = page.number;
  // Only kinds that can be split store this, so choosing another one doesn't overwrite the habit.
  if (GetKind() && GetKind()->inPieces) preferences.filePerPage = filePerPage_;
  if (GetKind())
    keepFormat(*GetKind());
  else
    profile().setValue(kLastFormat, page.name);
  preferences.renderResolution = resolution_;
  preferences.renderDepth = depth_ + kFirstDepth;
  PageRangeDialog::OnOK();
}

// ---- Articles

CExportArticlesDialog::CExportArticlesDialog(bool onPage, QWidget* parent)
    : CDialog("ExportArticles", parent), filePerArticle_(GetTalvekPreferences().filePerPage != 0) {
  for (const ExportKind* kind : GetExportKinds()) {
    // Kinds that read the layout are left out, so positions here differ from those in
    // GetExportKinds. Each entry therefore carries its name, by which GetKind finds the kind.
    if (!kind->read.layout) Item<QComboBox>("format")->addItem(translated(kind->name), kind->name);
  }
  // findData gives -1 when the last format isn't offered here, which becomes the first entry.
  format_ = std::max(Item<QComboBox>("format")->findData(profile().value(kLastFormat)), 0);
  Bind("range", choice_);
  Bind("format", format_);
  Bind("filePerPage", filePerArticle_);
  Enable({"range.page"}, onPage);
  for (const char* choice : {"format", "filePerPage"}) OnUser(choice, [this] { allowWhatFits(); });
  OnUser("settings", [this] {
    Read();
    ExportFormatDialog(GetKind(), true, this).DoModal();
    allowWhatFits();
  });
  Item<QAbstractButton>("ok")->setText(translated("E&xport"));
}

void CExportArticlesDialog::allowWhatFits() {
  // GetKind asks the list itself, not format_, and so is up to date even before Read.
  Enable({"filePerPage"}, GetKind().inPieces);
  Enable({"settings"}, hasSettings(GetKind()) && !GetRestrictions().IsDisabled("OnExportAs"));
  Read();
  ExportSettings settings = GetTalvekPreferences();
  settings.filePerPage = filePerArticle_;
  Item<QLabel>("summary")->setText(GetExportSummary(GetKind(), settings, true));
}

const ExportKind& CExportArticlesDialog::GetKind() const {
  const QString name = Item<QComboBox>("format")->currentData().toString();
  const ExportKind* kind = exportFindKind(name.toStdString());
  // Falls back to the first kind, as a reference can't stand for "none".
  return kind ? *kind : exportGetKinds()[0];
}

void CExportArticlesDialog::OnOK() {
  Read();
  keepFormat(GetKind());
  if (GetKind().inPieces) GetTalvekPreferences().filePerPage = filePerArticle_;
  CDialog::OnOK();
}
