// Each page reads the field when it is shown first, and has its share in the change when the user closes the sheet with
// OK. Pages that nobody looked at change nothing.
#include "editor/fields/fieldproperties.h"

#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <algorithm>
#include <cmath>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "editor/fields/fieldactions.h"
#include "editor/fields/fieldpage.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/colourbutton.h"
#include "utils/msgbox.h"

namespace {

// The remembered defaults lie in the profile under this name, as in "WidgetPrefs/FontSize". The
// sheet is given the same name.
constexpr char kSection[] = "WidgetPrefs";
constexpr std::int64_t kSort = 0x80000, kFileSelect = 0x100000, kNoSpelling = 0x400000, kNoScroll = 0x800000;
// The controls hold positions in these arrays, not the numbers themselves. kSizes has to stay in
// ascending order, because the appearance page looks for the first entry that is not below the
// field's size.
constexpr double kSizes[] = {6, 8, 9, 10, 12, 14, 18}, kWidths[] = {1, 2, 3};
constexpr const char* kFonts[] = {"Courier",     "Courier-Oblique",   "Courier-Bold",   "Courier-BoldOblique",
                                  "Helvetica",   "Helvetica-Oblique", "Helvetica-Bold", "Helvetica-BoldOblique",
                                  "Times-Roman", "Times-Italic",      "Times-Bold",     "Times-BoldItalic"};
// The position of a character is the value of the "mark" control, so another order here would give
// the lines of that control other marks.
constexpr char kMarks[] = "4l8unH";

QVariant remembered(const char* key, const QVariant& otherwise) {
  return profile().value(QLatin1String(kSection) + u'/' + QLatin1String(key), otherwise);
}

void remember(const char* key, const QVariant& value) {
  profile().setValue(QLatin1String(kSection) + u'/' + QLatin1String(key), value);
}

// ---- Colours

constexpr const char* kParts[] = {"R", "G", "B"};

// Three numbers to 255; -1 for none.
void rememberColour(const char* key, const std::optional<DKRGB>& colour) {
  const float parts[] = {colour ? colour->r : 0, colour ? colour->g : 0, colour ? colour->b : 0};
  // Each part has a key of its own: "BG" becomes "BGR", "BGG" and "BGB". Rounding matters, since
  // 192 / 255 times 255 can come out just below 192 as a float, and cutting it off would darken
  // the colour with each round.
  for (int i = 0; i < 3; ++i) remember((std::string(key) + kParts[i]).c_str(), colour ? qRound(parts[i] * 255) : -1);
}

// `otherwise` stands in for each part that was not stored: 192 gives a grey, 0 black. One negative
// part is enough for no colour at all, and parts above 255 count as 255.
std::optional<DKRGB> rememberedColour(const char* key, int otherwise) {
  float parts[3];
  for (int i = 0; i < 3; ++i) {
    const int part = remembered((std::string(key) + kParts[i]).c_str(), otherwise).toInt();
    if (part < 0) return {};
    parts[i] = static_cast<float>(std::min(part, 255)) / 255;
  }
  return DKRGB{parts[0], parts[1], parts[2]};
}

// ---- Pages

class CWidgetPrefsGeneral : public FieldPage {
 public:
  CWidgetPrefsGeneral(DKPage* page, DKDict* widget) : FieldPage("FieldGeneral", widget), page_(page) {
    // A radio button shows its on state as its name, because the field name it shares with the
    // others is its group, which has a box of its own. Other kinds show their partial name.
    radio_ = dkAcroFormGetKind(widget) == DKFieldKind::Radio;
    name_ = shownName_ =
        toQt(radio_ ? utf8toistr(dkAcroFormGetOnState(doc(), widget)->view()) : dkFieldGetPartialName(widget));
    tooltip_ = toQt(dkAcroFormGetTooltip(widget));
    const std::int64_t flags = dkDictGetInt(widget, DKN.F), field = dkFieldGetFlags(widget);
    const bool prints = flags & DK_ANNOT_PRINT;
    // Hidden wins over the other flags. A field that is neither viewed nor printed also counts as
    // Hidden, though its flags differ from those that Apply writes for Hidden; shown_ keeps what
    // was read, so that Apply can leave such a field alone.
    visibility_ = shown_ = flags & DK_ANNOT_HIDDEN    ? Hidden
                           : flags & DK_ANNOT_NO_VIEW ? (prints ? OnlyPrinted : Hidden)
                                                      : (prints ? Visible : NotPrinted);
    readOnly_ = field & DK_FIELD_READ_ONLY;
    required_ = field & DK_FIELD_REQUIRED;
    if (radio_) {
      for (const istr& group : dkPageGetAcroFormRadioGroups(page)) Item<QComboBox>("group")->addItem(toQt(group));
      group_ = toQt(dkFieldGetName(widget));
    }
    for (const char* control : {"group", "groupLabel"}) item(control)->setVisible(radio_);
    Bind("name", name_);
    Bind("tooltip", tooltip_);
    Bind("group", group_);
    Bind("visibility", visibility_);
    Bind("readOnly", readOnly_);
    Bind("required", required_);
  }

  // Names that can't be are said here, where they can be mended.
  bool OnOK() override {
    // A button that changes its group skips the check of its name, because the group it goes to
    // may give it another one. Returning false keeps the page from being accepted.
    const bool moves = radio_ && toIstr(group_) != dkFieldGetName(widget());
    if (!moves && dkAcroFormCheckName(doc(), widget(), toIstr(name_))) {
      showErrorMessage(translated("Unable to update form elements properties"));
      return false;
    }
    return FieldPage::OnOK();
  }

  int Apply() override {
    // The move comes before the new name, so that the name is set in the group where the button
    // ends up. An error returns at once, before tooltip and flags are touched.
    if (radio_) {
      if (const int error = dkAcroFormMoveToRadioGroup(page_, widget(), toIstr(group_))) return error;
    }
    // Another group can have that name already, and gives the button a free one.
    if (name_ != shownName_) {
      if (const int error = dkAcroFormSetFieldName(doc(), widget(), toIstr(name_))) return error;
    }
    dkAcroFormSetTooltip(doc(), widget(), toIstr(tooltip_));
    if (visibility_ != shown_) {
      // Indexed by Visibility, so both have to keep the same order: Visible prints, Hidden has the
      // hidden and the print flag, NotPrinted has none, OnlyPrinted has no-view and print.
      constexpr std::int64_t kBits[] = {DK_ANNOT_PRINT, DK_ANNOT_HIDDEN | DK_ANNOT_PRINT, 0,
                                        DK_ANNOT_NO_VIEW | DK_ANNOT_PRINT};
      constexpr std::int64_t kMeant = DK_ANNOT_PRINT | DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW;
      // The three flags that visibility is made of are cleared first, and the other annotation
      // flags stay. From OnlyPrinted to Visible, no-view goes, print stays, and a flag such as
      // locked would be kept.
      dkAcroFormSetAnnotFlags(doc(), widget(), (dkDictGetInt(widget(), DKN.F) & ~kMeant) | kBits[visibility_]);
    }
    SetFlags(DK_FIELD_READ_ONLY, readOnly_);
    SetFlags(DK_FIELD_REQUIRED, required_);
    remember("required", int{required_});
    return 0;
  }

 private:
  // The values are positions in kBits and in the "visibility" control.
  enum Visibility { Visible, Hidden, NotPrinted, OnlyPrinted };
  DKPage* page_;
  QString name_, shownName_, tooltip_, group_;
  int visibility_, shown_;
  bool radio_, readOnly_, required_;
};

class CWidgetPrefsAppear : public FieldPage {
 public:
  // doc() can be used in this list because the base class, which holds the widget, is initialised
  // before the members.
  explicit CWidgetPrefsAppear(DKDict* widget)
      : FieldPage("FieldAppearance", widget),
        background_(dkAcroFormGetColour(widget, DKN.BG)),
        border_(dkAcroFormGetColour(widget, DKN.BC)),
        style_(dkAcroFormGetTextStyle(doc(), widget)) {
    fill_ = background_.has_value();
    line_ = border_.has_value();
    const double width = dkAnnotGetBorderStyleWidth(widget);
    // Three widths are offered, so others are shown as a near one: 1.4 as the first, 2 as the
    // second, 5 as the third. widthBefore_ lets Apply see whether the user chose another, and a
    // width of 5 stays 5 if not.
    thickness_ = widthBefore_ = width < 1.5 ? 0 : width < 2.5 ? 1 : 2;
    // Takes the first listed size that is not smaller: 11 is shown as 12, at position 4. For 24
    // nothing is found, the position would be 7, behind the end, and is brought back to 6, which
    // is 18. The field's own size stays until another line is chosen.
    const auto* size = std::ranges::find_if(kSizes, [this](double each) { return style_.size <= each; });
    size_ = sizeBefore_ = static_cast<int>(std::min<std::ptrdiff_t>(size - kSizes, std::size(kSizes) - 1));
    Bind("fill", fill_);
    Bind("line", line_);
    Bind("thickness", thickness_);
    Bind("size", size_);
    Bind("font", font_);
    // Without a background the button starts with white, and without a border the other starts
    // with black, so there is a colour at hand when the box is ticked. Apply ignores both while
    // the box is not ticked.
    Item<CColourButton>("fillColour")->SetColour(makeColourValue(background_.value_or(DKRGB{1, 1, 1})));
    Item<CColourButton>("lineColour")->SetColour(makeColourValue(border_.value_or(DKRGB{})));
    Item<CColourButton>("textColour")->SetColour(makeColourValue(dkTextStyleGetColour(style_)));
    const auto update = [this] {
      Enable({"fillColour"}, Item<QAbstractButton>("fill")->isChecked());
      Enable({"lineColour", "thickness"}, Item<QAbstractButton>("line")->isChecked());
    };
    OnUser("fill", update);
    OnUser("line", update);
    update_ = update;
    // Check boxes and radio buttons get no text settings; Apply leaves at the same test before it
    // touches the style.
    Enable({"size", "textColour", "font"}, !dkFieldIsBox(dkAcroFormGetKind(widget)));
  }
  void OnInitDialog() override { update_(); }

  int Apply() override {
    // The colours are read from the buttons themselves, after the sheet was closed, so the sheet
    // has to exist until Apply is done.
    const auto colourOf = [this](const char* control) { return toDKRGB(Item<CColourButton>(control)->colour()); };
    const std::optional<DKRGB> fill = fill_ ? std::optional(colourOf("fillColour")) : std::nullopt;
    const std::optional<DKRGB> line = line_ ? std::optional(colourOf("lineColour")) : std::nullopt;
    Restyled(dkAcroFormSetColour(doc(), widget(), DKN.BG, fill));
    Restyled(dkAcroFormSetColour(doc(), widget(), DKN.BC, line));
    // A border that is new gets its width even if the thickness was not touched: position 0 then
    // writes 1. An existing border is written only when another thickness was chosen, so an
    // unlisted width isn't replaced by the near one.
    if (line && (thickness_ != widthBefore_ || !border_))
      Restyled(dkAcroFormSetBorderWidth(doc(), widget(), kWidths[thickness_]));
    rememberColour("BG", fill);
    rememberColour("BC", line);
    // Read back from the field, since the width may be an unlisted one that was kept. Without a
    // line -1 is stored, and loadNewFieldDefaults then sets no width.
    remember("BS", line ? qRound(dkAnnotGetBorderStyleWidth(widget())) : -1);
    // Leaving here also keeps the remembered font, size and text colour as the last field with
    // text left them.
    if (dkFieldIsBox(dkAcroFormGetKind(widget()))) return 0;

    // Starts from the style that was read, and replaces only what the user chose. A font, size or
    // colour that was not touched goes back as it was.
    DKTextStyle style = style_;
    if (size_ != sizeBefore_) style.size = kSizes[size_];
    if (font_ > 0) style.font = kFonts[font_ - 1];
    const DKRGB colour = colourOf("textColour");
    if (Item<CColourButton>("textColour")->chosen()) dkTextStyleSetColour(style, colour);
    Restyled(dkAcroFormSetTextFont(doc(), widget(), style));
    if (font_ > 0) {
      remember("FontName", Item<QComboBox>("font")->itemText(font_));
      remember("BaseFont", kFonts[font_ - 1]);
    }
    remember("FontSize", kSizes[size_]);
    rememberColour("Font", colour);
    return 0;
  }

 private:
  std::optional<DKRGB> background_, border_;
  DKTextStyle style_;
  bool fill_, line_;
  int thickness_, widthBefore_, size_, sizeBefore_, font_ = 0;
  std::function<void()> update_;
};

class CWidgetPrefsTextOptions : public FieldPage {
 public:
  explicit CWidgetPrefsTextOptions(DKDict* widget) : FieldPage("FieldTextOptions", widget) {
    const std::int64_t flags = dkFieldGetFlags(widget), limit = dkAcroFormGetMaxLen(widget);
    alignment_ = static_cast<int>(std::clamp<std::int64_t>(dkFieldGetInherited(widget, DKN.Q).asInt(), 0, 2));
    value_ = toQt(dkAcroFormGetDefaultValue(widget));
    several_ = flags & DK_FIELD_MULTILINE;
    scroll_ = !(flags & kNoScroll);
    limited_ = limit > 0;
    // 0 stands for no limit and is carried by limited_, so the number box starts at 1 then. Apply
    // writes 0 again when the box isn't ticked.
    limit_ = static_cast<int>(std::clamp<std::int64_t>(limit, 1, 100'000));
    password_ = flags & DK_FIELD_PASSWORD;
    file_ = flags & kFileSelect;
    // Spelling is shown unticked for passwords and files even if the field lacks the flag. If
    // "spelling" and "password" were both ticked, update() would disable each because of the
    // other, and the user could untick neither.
    spelling_ = !(flags & kNoSpelling) && !password_ && !file_;
    Bind("alignment", alignment_);
    Bind("value", value_);
    Bind("several", several_);
    Bind("scroll", scroll_);
    Bind("limited", limited_);
    Bind("limit", limit_);
    Bind("spelling", spelling_);
    Bind("password", password_);
    Bind("file", file_);
    for (const char* box : {"several", "scroll", "limited", "spelling", "password", "file"})
      OnUser(box, [this] { update(); });
  }
  void OnInitDialog() override { update(); }

  int Apply() override {
    Restyled(dkAcroFormSetQuadding(doc(), widget(), alignment_));
    dkAcroFormSetDefaultValue(doc(), widget(), toIstr(value_));
    Restyled(dkAcroFormSetMaxLen(doc(), widget(), limited_ ? limit_ : 0));
    // Each SetFlags reads the flags anew and changes its own bits, so these calls build on one
    // another. Those that alter how the text is drawn are reported to Restyled; file choice,
    // spelling and scrolling are not.
    Restyled(SetFlags(DK_FIELD_MULTILINE, several_));
    Restyled(SetFlags(DK_FIELD_PASSWORD, password_));
    SetFlags(kFileSelect, file_);
    SetFlags(kNoSpelling, !spelling_);
    SetFlags(kNoScroll, !scroll_);
    remember("newAlign", alignment_);
    // Has to follow the SetFlags calls, so that the new flags are remembered. Read-only, required
    // and password are in there too, and loadNewFieldDefaults takes them out.
    remember("textFf", static_cast<int>(dkFieldGetFlags(widget())));
    return 0;
  }

 private:
  // What excludes each other can't be ticked together.
  void update() {
    // Works on the boxes as they stand. A field with spelling ticked has "password" disabled until
    // that is unticked; once "password" is ticked, "several" and "spelling" are disabled in turn.
    // "file" asks for the most: all the others off, and "scroll" on.
    const auto on = [this](const char* box) { return Item<QAbstractButton>(box)->isChecked(); };
    const bool special = on("password") || on("file");
    Enable({"several", "spelling"}, !special);
    Enable({"value", "scroll", "limited"}, !on("file"));
    Enable({"limit"}, on("limited") && !on("file"));
    Enable({"password"}, !on("several") && !on("spelling") && !on("file"));
    Enable({"file"}, !on("several") && !on("spelling") && !on("password") && !on("limited") && on("scroll"));
  }

  int alignment_, limit_;
  QString value_;
  bool several_, scroll_, limited_, spelling_, password_, file_;
};

class CWidgetPrefsComboOptions : public FieldPage {
 public:
  explicit CWidgetPrefsComboOptions(DKDict* widget) : FieldPage("FieldItems", widget) {
    const std::int64_t flags = dkFieldGetFlags(widget);
    const bool combo = dkAcroFormGetKind(widget) == DKFieldKind::Combo;
    default_ = toQt(dkAcroFormGetDefaultValue(widget));
    sort_ = flags & kSort;
    // Free text belongs to combo boxes and several choices to lists. The one that doesn't fit the
    // kind is false here, and Apply clears its flag.
    free_ = combo && flags & DK_FIELD_FREE_TEXT;
    several_ = !combo && flags & DK_FIELD_SEVERAL;
    spelling_ = !(flags & kNoSpelling);
    Bind("default", default_);
    Bind("sort", sort_);
    Bind("free", free_);
    Bind("several", several_);
    Bind("spelling", spelling_);
    item("free")->setVisible(combo);
    item("several")->setVisible(!combo);
    for (const DKFieldOption& option : dkAcroFormGetOptions(widget)) append(toQt(option.text), toQt(option.value));
    auto* list = items();
    list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    // Choosing a row copies it into the two line edits, where it can be changed. update() comes
    // last, so that label_ is the label just filled in and the value can follow it from the first
    // key on.
    connect(list, &QListWidget::currentRowChanged, this, [this, list](int row) {
      if (row < 0) return update();
      Item<QLineEdit>("label")->setText(list->item(row)->text());
      Item<QLineEdit>("value")->setText(list->item(row)->data(Qt::UserRole).toString());
      update();
    });
    // What was sent as it is called goes on being so.
    OnUser("label", [this] {
      auto* value = Item<QLineEdit>("value");
      // label_ still holds the label before this key, so update(), which overwrites it, must come
      // afterwards. With "Red" for both, typing "x" makes both "Redx"; with "Red" and "1", the
      // value stays "1".
      if (!label_.isEmpty() && value->text() == label_) value->setText(Item<QLineEdit>("label")->text());
      update();
    });
    OnUser("value", [this] { update(); });
    OnUser("add", [this] { add(); });
    OnUser("up", [this] { move(-1); });
    OnUser("down", [this] { move(1); });
    OnUser("delete", [this] { remove(); });
    OnUser("set", [this] {
      Item<QLineEdit>("default")->setText(Item<QLineEdit>("label")->text());
      update();
    });
    OnUser("sort", [this] {
      // Ticking sorts the rows at once. Unticking doesn't bring the former order back, it only
      // lets rows be moved again.
      if (Item<QAbstractButton>("sort")->isChecked()) items()->sortItems();
      update();
    });
  }
  void OnInitDialog() override { update(); }

  // What is still typed was meant for the list.
  int Apply() override {
    // This also takes over a changed value of a chosen row: with "Red" in the label and "2" typed
    // over "1", add() finds "Red" and stores "2" without the button having been pressed.
    if (!Item<QLineEdit>("label")->text().isEmpty()) add();
    std::vector<DKFieldOption> options;
    for (int i = 0; i < items()->count(); ++i)
      options.push_back({toIstr(items()->item(i)->text()), toIstr(items()->item(i)->data(Qt::UserRole).toString())});
    Restyled(dkAcroFormSetOptions(doc(), widget(), options));
    SetFlags(kSort, sort_);
    SetFlags(DK_FIELD_FREE_TEXT, free_);
    SetFlags(DK_FIELD_SEVERAL, several_);
    SetFlags(kNoSpelling, !spelling_);
    remember("comboFf", static_cast<int>(dkFieldGetFlags(widget())));
    // A field that nobody has filled in shows its default, in every program.
    const istr before = dkAcroFormGetDefaultValue(widget()), value = dkAcroFormGetValue(widget());
    const bool changed = dkAcroFormSetDefaultValue(doc(), widget(), toIstr(default_));
    // With the default going from "A" to "B", a field that is empty or holds "A" gets "B", while
    // one that holds "C" keeps it. An empty new default doesn't touch the value.
    const bool untouched = value.empty() || value == before;
    return changed && untouched && !default_.isEmpty() ? dkAcroFormSetValue(doc(), widget(), toIstr(default_)) : 0;
  }

 private:
  QListWidget* items() const { return Item<QListWidget>("items"); }
  // The whole label has to match, with its case, so "Red" and "red" are two items. Gives nullptr
  // when there is none.
  QListWidgetItem* find(const QString& label) const {
    return items()->findItems(label, Qt::MatchFixedString | Qt::MatchCaseSensitive).value(0);
  }
  void append(const QString& label, const QString& value) {
    // Made with the list as its parent, the item puts itself at the end of the list, which then
    // owns it.
    auto* row = new QListWidgetItem(label, items());
    row->setData(Qt::UserRole, value);
  }
  // What is sent for an item is its label, unless something else was entered.
  void add() {
    const QString label = Item<QLineEdit>("label")->text(), value = Item<QLineEdit>("value")->text();
    // A label that is in the list gets a new value instead of a second row. Changing the label of
    // a chosen row therefore adds an item, and the old one stays until it is deleted.
    if (QListWidgetItem* known = find(label))
      known->setData(Qt::UserRole, value.isEmpty() ? label : value);
    else
      append(label, value.isEmpty() ? label : value);
    if (Item<QAbstractButton>("sort")->isChecked()) items()->sortItems();
    Item<QLineEdit>("label")->clear();
    Item<QLineEdit>("value")->clear();
    Item<QLineEdit>("label")->setFocus();
    update();
  }
  // All that are selected; the one behind them is next.
  void remove() {
    const QList<QListWidgetItem*> chosen = items()->selectedItems();
    int next = items()->currentRow();
    // The smallest row involved is worked out while the items exist. With rows 1 and 3 of five
    // chosen, that is 1, where the former row 2 stands afterwards.
    for (const QListWidgetItem* each : chosen) next = std::min(next, items()->row(each));
    qDeleteAll(chosen);
    // Deleting the end of the list would leave `next` behind the last row, so the last one is
    // taken; an empty list gives -1, which means no row.
    items()->setCurrentRow(std::min(next, items()->count() - 1));
    if (items()->count() == 0) {  // what the last one was called was not typed
      // A label left here would be added again by Apply when the user presses OK.
      Item<QLineEdit>("label")->clear();
      Item<QLineEdit>("value")->clear();
    }
    update();
  }
  // Return adds what was typed, and closes the window only when there is nothing. Delete works as in other lists.
  void keyPressEvent(QKeyEvent* event) override {
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    const bool erase = event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace;
    const auto* field = qobject_cast<QLineEdit*>(focusWidget());
    const bool types = field && (field == item("label") || field == item("value"));
    // add() empties the label, so a second Return finds nothing typed and goes on to the base
    // class.
    if (enter && types && !Item<QLineEdit>("label")->text().isEmpty()) return add();
    if (erase && items()->hasFocus() && items()->currentRow() >= 0) return remove();
    FieldPage::keyPressEvent(event);
  }
  // row + by has to be a row of the list. update() sees to that by disabling "up" in the first row
  // and "down" in the last, and both while the list is sorted, since the next sorting would undo
  // the move.
  void move(int by) {
    const int row = items()->currentRow();
    // The position counts after the item was taken out: moving row 2 of A B C D down inserts C at
    // 3, which gives A B D C. Taking it changes the current row, so the moved item is made current
    // again.
    items()->insertItem(row + by, items()->takeItem(row));
    items()->setCurrentRow(row + by);
  }
  void update() {
    const QString label = Item<QLineEdit>("label")->text();
    label_ = label;
    const bool known = find(label), sorted = Item<QAbstractButton>("sort")->isChecked();
    const int row = items()->currentRow();
    Item<QPushButton>("add")->setText(translated(known ? "Change" : "&Add"));
    Enable({"add"}, !label.isEmpty());
    // Only a label that is in the list can become the default, and only if it isn't that already.
    Enable({"set"}, known && label != Item<QLineEdit>("default")->text());
    Enable({"up"}, row > 0 && !sorted);
    Enable({"down"}, row >= 0 && row + 1 < items()->count() && !sorted);
    Enable({"delete"}, row >= 0);
  }

  QString default_, label_;  ///< label_: as it was before the last key
  bool sort_, free_, several_, spelling_;
};

class CWidgetPrefsRadioOptions : public FieldPage {
 public:
  explicit CWidgetPrefsRadioOptions(DKDict* widget) : FieldPage("FieldMark", widget) {
    const QString caption = toQt(dkAcroFormGetCaption(widget));
    const auto known =
        caption.size() == 1 ? std::string_view(kMarks).find(caption[0].toLatin1()) : std::string_view::npos;
    mark_ = before_ = known != std::string_view::npos                   ? static_cast<int>(known)
                      : dkAcroFormGetKind(widget) == DKFieldKind::Radio ? 1
                                                                        : 0;
    Bind("mark", mark_);
  }
  int Apply() override {
    // An unlisted caption was shown as one of the marks, so writing without a choice would replace
    // it.
    if (mark_ == before_) return 0;
    const char16_t mark[] = {static_cast<char16_t>(kMarks[mark_]), 0};
    Restyled(dkAcroFormSetCaption(doc(), widget(), mark));
    remember("caStr", QString(QLatin1Char(kMarks[mark_])));
    return 0;
  }

 private:
  int mark_, before_;
};

class CWidgetPrefsButtonOptions : public FieldPage {
 public:
  explicit CWidgetPrefsButtonOptions(DKDict* widget)
      : FieldPage("FieldLabel", widget), label_(toQt(dkAcroFormGetCaption(widget))) {
    Bind("label", label_);
  }
  int Apply() override {
    Restyled(dkAcroFormSetCaption(doc(), widget(), toIstr(label_)));
    return 0;
  }

 private:
  QString label_;
};

// ---- The sheet

const char* titleOf(DKFieldKind kind) {
  switch (kind) {
    case DKFieldKind::Radio:
      return "Radio Field Properties";
    case DKFieldKind::Button:
      return "Button Field Properties";
    case DKFieldKind::CheckBox:
      return "Checkbox Field Properties";
    case DKFieldKind::Combo:
      return "Combo box Field Properties";
    case DKFieldKind::List:
      return "List box Field Properties";
    default:
      return "Text Field Properties";
  }
}

class CWidgetPrefsSheet : public CPropertySheet {
 public:
  CWidgetPrefsSheet(DKPage* page, DKDict* widget, QWidget* parent)
      : CPropertySheet(translated(titleOf(dkAcroFormGetKind(widget))), kSection, parent) {
    // The kind decides which pages there are. Apply goes through them in the order of these calls,
    // so group and name are settled before the other pages change the field.
    const DKFieldKind kind = dkAcroFormGetKind(widget);
    add(new CWidgetPrefsGeneral(page, widget));
    add(new CWidgetPrefsAppear(widget));
    if (dkFieldIsBox(kind)) add(new CWidgetPrefsRadioOptions(widget));
    if (kind == DKFieldKind::Text) add(new CWidgetPrefsTextOptions(widget));
    if (kind == DKFieldKind::Combo || kind == DKFieldKind::List) add(new CWidgetPrefsComboOptions(widget));
    if (kind == DKFieldKind::Button) {
      add(new CWidgetPrefsButtonOptions(widget));
      add(new CWidgetPrefsAction(widget));
    }
  }

  // The field is drawn anew when one of the pages says that it looks otherwise now.
  int Apply(DKDoc* doc, DKDict* widget) {
    int result = 0;
    bool restyled = false;
    for (FieldPage* page : pages_) {
      const int error = page->IsAccepted() ? page->Apply() : 0;
      // The first error is the one returned, but the pages after it are still applied. Drawing
      // anew waits until all are done, happens once, and is left out after an error.
      result = result ? result : error;
      restyled |= page->IsRestyled();
    }
    return restyled && !result ? dkAcroFormRestyle(doc, widget) : result;
  }

 private:
  void add(FieldPage* page) {
    AddPage(page);
    pages_.push_back(page);
  }
  std::vector<FieldPage*> pages_;
};

}  // namespace

// New fields look and work like those before them. What hides or locks a field, or limits its text, was meant for that
// one: whoever gets a form couldn't fill in the others.
NewFieldProps loadNewFieldDefaults(DKFieldKind kind) {
  constexpr float kGrey = 192 / 255.0F;
  // A negative number would have nearly all flags set once it is widened, so it counts as none.
  const auto flagsOf = [](const char* key) { return std::max(remembered(key, 0).toInt(), 0); };
  NewFieldProps props;
  props.background = rememberedColour("BG", 192);
  props.borderColour = rememberedColour("BC", 0);
  if (!props.background && !props.borderColour) {  // nobody would find such a field again
    props.background = DKRGB{kGrey, kGrey, kGrey};
    props.borderColour = DKRGB{};
  }
  // -1 and 0 leave the width that NewFieldProps starts with.
  if (const int width = remembered("BS", -1).toInt(); width > 0) props.borderWidth = width;
  const std::string font = remembered("BaseFont", "Helvetica").toString().toStdString();
  // Helvetica, and names that are not in kFonts, leave the font as NewFieldProps has it. Black
  // text is treated the same way below.
  if (font != "Helvetica" && std::ranges::find(kFonts, font) != std::end(kFonts)) props.text.font = font;
  props.text.size = std::clamp(remembered("FontSize", 12).toDouble(), 1.0, 100.0);
  if (const auto colour = rememberedColour("Font", 0); colour && *colour != DKRGB{})
    dkTextStyleSetColour(props.text, *colour);
  constexpr std::int64_t kCommon = DK_FIELD_READ_ONLY | DK_FIELD_REQUIRED | DK_FIELD_PASSWORD;
  // Whether a field is required comes from its own key, which the general page writes for every
  // kind, and not from the remembered flags, where kCommon removes it.
  if (remembered("required", 0).toInt() > 0) props.fieldFlags |= DK_FIELD_REQUIRED;
  if (kind == DKFieldKind::Text) {
    props.fieldFlags |= flagsOf("textFf") & ~kCommon;
    props.quadding = std::clamp(remembered("newAlign", 0).toInt(), 0, 2);
  }
  if (kind == DKFieldKind::Combo || kind == DKFieldKind::List) {
    // Combo boxes and lists share "comboFf", so what belongs to the other kind must go. After
    // editing a combo box its combo flag is in there, and would turn a new list into a combo box.
    const std::int64_t own = kind == DKFieldKind::Combo ? DK_FIELD_SEVERAL : DK_FIELD_FREE_TEXT | DK_FIELD_COMBO;
    props.fieldFlags |= flagsOf("comboFf") & ~kCommon & ~own;
  }
  const QString mark = remembered("caStr", "").toString();
  if (dkFieldIsBox(kind) && mark.size() == 1 &&
      std::string_view(kMarks).find(mark[0].toLatin1()) != std::string_view::npos)
    props.checkChar = mark[0].toLatin1();
  return props;
}

void EditFieldProperties(CMainFrame& frame, int index, DKDict* widget, bool isNew) {
  DKPage* page = frame.GetSevoView().GetDKPage(index);
  if (!page) return;
  CWidgetPrefsSheet sheet(page, widget, &frame);
  if (sheet.DoModal(isNew ? QStringLiteral("FieldGeneral") : QString()) != QDialog::Accepted) return;
  DKDoc* doc = GetActiveDKDoc();
  // The change is announced for all pages, first to last, because a field can have widgets on
  // other pages than this one. The sheet is closed by now, but its controls are still read by
  // Apply.
  frame.GetActiveDocument().Edit(
      "Field Properties", DK_PERM_MODIFY, {DocChange::Annots | DocChange::Values, 0, dkDocGetPageCount(doc) - 1},
      [&] { return sheet.Apply(doc, widget); }, "Unable to update form elements properties");
}
