/*
 * Asks for the language to translate into and, for a whole document, for the one it is in. The
 * base dialog fills languages_ from the translator and proposes a target, and
 * TranslateDocumentDialog builds its second list from the same vector. Places in the lists stand
 * for places in that vector, so its order must not change while a dialog is open. Each OnOK keeps
 * the choice by name in the profile for the next time.
 */
#include "editor/translate/autotranslatedlg.h"

#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/languages.h"
#include "talvek3/translate/webtranslator.h"
#include "utils/msgbox.h"

static const char kLast[] = "GeneralInfo/TargetLang_Auto";

bool IsLanguage(const TransLanguage& language, const std::string& code) {
  // "pt-BR" fits "pt", and a code without a hyphen is compared whole. `code` itself must come
  // without a region, or nothing fits it.
  return language.code.substr(0, language.code.find('-')) == code;
}

// The last one, else that of the interface, else the first: but no text is translated into its own language. One that
// is too short to tell it is most often in that of the interface.
int ChooseTargetLanguage(const std::vector<TransLanguage>& languages, const std::string& textIn,
                         const std::string& last) {
  const std::string own = GetUILanguage().shortCode;
  const auto fits = [&](const TransLanguage& each) {
    // With German text, an English interface and French as the last choice, German gets 0, French
    // 3, English 2 and the rest 1. Among equals the first wins, and an empty list gives 0.
    return IsLanguage(each, textIn.empty() ? own : textIn) ? 0 : each.name == last ? 3 : IsLanguage(each, own) ? 2 : 1;
  };
  return static_cast<int>(std::ranges::max_element(languages, {}, fits) - languages.begin());
}

AutoTranslateDialog::AutoTranslateDialog(const ChosenTranslator& chosen, const std::string& textIn, QWidget* parent,
                                         const char* form)
    : CDialog(form, parent) {
  auto* list = Item<QComboBox>("language");
  const bool known = chosen.translator->GetLanguages(languages_) == 0;
  for (const TransLanguage& each : languages_)
    list->addItem(QString::fromStdString(each.name + " - " + each.nativeName));
  if (known)
    list->setCurrentIndex(ChooseTargetLanguage(languages_, textIn, profile().value(kLast).toString().toStdString()));
  Item<QLabel>("who")->setText(chosen.who);
  auto* missing = Item<QLabel>("missing");
  missing->setWordWrap(true);
  missing->setVisible(!known);
  if (!known) missing->setText(lastErrorText());
  Enable({"language", "ok"}, known);
  // The rest is only for forms that have this item.
  if (!Has("flip")) return;
  Bind("flip", flip, "AutoTrans/FlipHoz");
  // Another language is read from another side, or not.
  OnUser("language", [this] {
    // Read() saves what the other controls hold before Show() writes all of them again; flip is
    // reset in between, or Read() would bring the old value back.
    Read();
    flip = false;
    Show();
  });
  auto* web = dynamic_cast<const WebTranslator*>(chosen.translator.get());
  const QString usage = web && known ? QString::fromStdString(web->GetUsage()) : QString();
  item("usage")->setVisible(!usage.isEmpty());
  // The text is copied into the handler, which runs long after this constructor.
  OnUser("usage", [usage] { showMessage(usage); });
}

void AutoTranslateDialog::OnOK() {
  const int chosen = Item<QComboBox>("language")->currentIndex();
  // An empty list has -1 as its index; the dialog then stays open.
  if (chosen < 0) return;
  language = languages_[static_cast<std::size_t>(chosen)];
  profile().setValue(kLast, QString::fromStdString(language.name));
  End(Accepted);
}

static const char kOriginal[] = "GeneralInfo/SourceLang";

TranslateDocumentDialog::TranslateDocumentDialog(const ChosenTranslator& chosen, const std::string& textIn,
                                                 QWidget* parent)
    : AutoTranslateDialog(chosen, textIn, parent, "TranslateDocument") {
  auto* list = Item<QComboBox>("from");
  // Has no code attached, so OnOK gets an empty `from` for it. It also moves the languages on by
  // one: entry 3 is languages_[2].
  list->addItem(translated("Find out"));
  const QString last = profile().value(kOriginal).toString();
  for (const TransLanguage& each : languages_) {
    const QString name = QString::fromStdString(each.name);
    list->addItem(name + " - " + QString::fromStdString(each.nativeName), QString::fromStdString(each.code));
    if (name == last) list->setCurrentIndex(list->count() - 1);
  }
  Bind("preview", preview);
  Bind("beside", sideBySide, "beside");
}

void TranslateDocumentDialog::OnOK() {
  const int chosen = Item<QComboBox>("from")->currentIndex();
  from = Item<QComboBox>("from")->currentData().toString().toStdString();
  profile().setValue(kOriginal, chosen > 0
                                    ? QString::fromStdString(languages_[static_cast<std::size_t>(chosen) - 1].name)
                                    : QString());
  // Comes last because it ends the dialog, and `from` must be filled by then.
  AutoTranslateDialog::OnOK();
}
