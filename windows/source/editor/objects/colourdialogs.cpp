/*
 * Asks which colour is to be exchanged for which, on what pages and in what kinds of content, and
 * turns the answer into a request for a page. Both lists hold the document's swatches in order,
 * followed by one entry for a free colour. That order is a rule of the code: an index below the
 * number of swatches is a swatch, and the one after them means the other colour.
 */
#include "editor/objects/colourdialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QPushButton>
#include <algorithm>
#include <utility>

#include "platform/resource.h"

FindRepColourDlg::FindRepColourDlg(const ColourValue& find, const ColourValue& replacement, int pageCount,
                                   const PageSelection& selection, QWidget* parent)
    : PageRangeDialog("FindReplaceColour", pageCount, selection, parent),
      swatches_(ReadSwatches(parent)),
      find_{Item<QComboBox>("find"), {}},
      replacement_{Item<QComboBox>("replacement"), {}} {
  Item<QPushButton>("ok")->setText(translated("&Replace All"));
  if (selection.pages.size() < 2) range_.ChooseAll();
  Bind("fills", fills_);
  Bind("lines", lines_);
  Bind("texts", texts_);
  Bind("shapes", shapes_);
  // In each pair at least one box stays ticked: taking the tick from fills sets it for lines, and
  // the reverse.
  const std::pair<const char*, const char*> pairs[] = {{"fills", "lines"}, {"texts", "shapes"}};
  for (const auto& [one, other] : pairs) {
    OnUser(one, [=, this] { keepOne(one, other); });
    OnUser(other, [=, this] { keepOne(other, one); });
  }
  begin(find_, find);
  // Without a colour of its own the replacement starts as the colour to be found.
  begin(replacement_, replacement.HasColour() ? replacement : find);
}

// The document's colours, and one more that can be any.
void FindRepColourDlg::begin(Choice& choice, const ColourValue& value) {
  QComboBox* box = choice.box;
  box->setIconSize({32, 16});
  for (const DKSwatch& each : swatches_) box->addItem(GetColourIcon(makeColourValue(each.colour)), GetSwatchName(each));
  box->addItem(translated("Other Colour..."));
  choice.other = value.HasColour() ? value : ColourValue(ColourModel::Grey, {100, 0, 0, 0});
  const auto known = std::find_if(swatches_.begin(), swatches_.end(),
                                  [&](const DKSwatch& each) { return makeColourValue(each.colour) == choice.other; });
  // A colour that is no swatch gives the end of the list: with 5 swatches that is index 5, the
  // entry for the other colour.
  box->setCurrentIndex(static_cast<int>(known - swatches_.begin()));
  if (known == swatches_.end()) box->setItemIcon(box->currentIndex(), GetColourIcon(choice.other));
  // The choice is held by reference, so it has to be a member that lives as long as the dialog.
  // The signal comes only when the user picks an entry, not from setCurrentIndex above.
  connect(box, &QComboBox::activated, box, [this, &choice](int index) {
    if (index == static_cast<int>(swatches_.size())) chooseOther(choice);
  });
}

void FindRepColourDlg::chooseOther(Choice& choice) {
  // If the choice is cancelled, the former colour and its icon stay.
  if (ChooseColour(choice.other, this))
    choice.box->setItemIcon(choice.box->currentIndex(), GetColourIcon(choice.other));
}

ChosenColour FindRepColourDlg::get(const Choice& choice) const {
  const auto index = static_cast<std::size_t>(choice.box->currentIndex());
  // Fills just one half of the result: the swatch's own colour, or the value that was mixed
  // freely.
  return index < swatches_.size() ? ChosenColour{{}, swatches_[index].colour} : ChosenColour{choice.other, {}};
}

DKReplaceColours FindRepColourDlg::GetRequest(DKPage* page) const {
  const ChosenColour to = get(replacement_);
  // Whether colours are converted depends on the replacement alone.
  return {get(find_).Get(page), to.Get(page), fills_, lines_, texts_, shapes_, to.converts()};
}

// Without either there would be nothing to do.
void FindRepColourDlg::keepOne(const char* changed, const char* other) {
  if (!Item<QCheckBox>(changed)->isChecked()) Item<QCheckBox>(other)->setChecked(true);
}
