#include "platform/accesskeys.h"

#include <QAbstractButton>
#include <QAction>
#include <QGroupBox>
#include <QHash>
#include <QLabel>
#include <QSet>
#include <QTabWidget>
#include <algorithm>
#include <functional>
#include <vector>

namespace {

struct Caption {
  QString text;
  std::function<void(const QString&)> set;
};

// The place of the sign before the underlined letter, -1 when there is none: "&&" is a sign that is shown.
qsizetype markOf(const QString& text) {
  for (qsizetype at = text.indexOf(u'&'); at >= 0; at = text.indexOf(u'&', at + 2)) {
    if (at + 1 < text.size() && text[at + 1] != u'&') return at;
  }
  return -1;
}

// Beginnings of words are found first, then any letter. Letters with accents are hard to reach on other keyboards.
qsizetype findFreeLetter(const QString& text, const std::function<bool(QChar)>& taken) {
  for (const bool begins : {true, false}) {
    for (qsizetype at = 0; at < text.size(); ++at) {
      const QChar letter = text[at].toLower();
      const bool fits = (letter >= u'a' && letter <= u'z') || letter.isDigit();
      if (fits && (!begins || at == 0 || text[at - 1].isSpace()) && !taken(letter)) return at;
    }
  }
  return -1;
}

/// `meet` says whether two captions, by their places, can be seen together. The first of them keeps its letter. `all`:
/// those without a letter get one, too, when there is any left.
void separate(std::vector<Caption>& captions, const std::function<bool(std::size_t, std::size_t)>& meet,
              bool all = false) {
  QHash<QChar, std::vector<std::size_t>> users;  // of each letter; few have the same one
  const auto takenFor = [&](std::size_t one) {
    return [&, one](QChar letter) {
      const auto& others = users[letter];
      return std::ranges::any_of(others, [&](std::size_t other) { return meet(one, other); });
    };
  };
  std::vector<std::size_t> late, without;
  for (std::size_t i = 0; i < captions.size(); ++i) {
    const qsizetype mark = markOf(captions[i].text);
    if (mark < 0) {
      if (all) without.push_back(i);
      continue;
    }
    const QChar key = captions[i].text[mark + 1].toLower();
    takenFor(i)(key) ? late.push_back(i) : users[key].push_back(i);
  }
  late.insert(late.end(), without.begin(), without.end());
  for (const std::size_t i : late) {
    Caption& caption = captions[i];
    if (const qsizetype mark = markOf(caption.text); mark >= 0) caption.text.remove(mark, 1);
    if (const qsizetype at = findFreeLetter(caption.text, takenFor(i)); at >= 0) {
      users[caption.text[at].toLower()].push_back(i);
      caption.text.insert(at, u'&');
    }
    caption.set(caption.text);
  }
}

// Whether one of them lies on a page of tabs that hides the other.
bool hideEachOther(const QWidget* one, const QWidget* other) {
  for (const QWidget* page = one; page && page->parentWidget(); page = page->parentWidget()) {
    const QWidget* stack = page->parentWidget();
    if (!qobject_cast<const QTabWidget*>(stack->parentWidget()) || !stack->isAncestorOf(other)) continue;
    return !page->isAncestorOf(other) && page != other;
  }
  return false;
}

}  // namespace

QString PlainCaption(QString caption) {
  for (qsizetype at = caption.indexOf(u'&'); at >= 0; at = caption.indexOf(u'&', at + 1)) caption.remove(at, 1);
  return caption;
}

void SeparateAccessKeys(QWidget& form) {
  std::vector<Caption> captions;
  std::vector<const QWidget*> owners;
  const auto add = [&](const QWidget* owner, const QString& text, std::function<void(const QString&)> set) {
    owners.push_back(owner);
    captions.push_back({text, std::move(set)});
  };
  QWidgetList widgets = form.findChildren<QWidget*>();
  // What is hidden now may take the place of something else later, and gives way to what is seen.
  std::ranges::stable_sort(widgets, std::greater(), [&](const QWidget* each) { return !each->isHidden(); });
  for (QWidget* each : widgets) {
    if (auto* button = qobject_cast<QAbstractButton*>(each))
      add(each, button->text(), [button](const QString& text) { button->setText(text); });
    else if (auto* label = qobject_cast<QLabel*>(each); label && label->buddy())
      add(each, label->text(), [label](const QString& text) { label->setText(text); });
    else if (auto* group = qobject_cast<QGroupBox*>(each))
      add(each, group->title(), [group](const QString& text) { group->setTitle(text); });
    auto* tabs = qobject_cast<QTabWidget*>(each);
    for (int i = 0; tabs && i < tabs->count(); ++i)
      add(each, tabs->tabText(i), [tabs, i](const QString& text) { tabs->setTabText(i, text); });
  }
  separate(captions, [&](std::size_t a, std::size_t b) { return !hideEachOther(owners[a], owners[b]); });
}

// Numbers of entries are their keys.
QString KeepAccessKey(const QString& before, QString caption) {
  const qsizetype had = markOf(before), has = markOf(caption);
  if (has < 0 || caption[has + 1].isDigit()) return caption;
  if (had >= 0 && caption[has + 1].toLower() == before[had + 1].toLower()) return caption;
  QString plain = caption;
  plain.remove(has, 1);
  if (had < 0) return plain;
  const qsizetype at = plain.indexOf(before[had + 1], 0, Qt::CaseInsensitive);
  return at < 0 ? caption : plain.insert(at, u'&');
}

void SeparateAccessKeys(const QList<QWidget*>& menus) {
  QHash<QAction*, QSet<const QWidget*>> places;
  std::vector<Caption> captions;
  std::vector<QAction*> actions;
  for (const QWidget* menu : menus) {
    for (QAction* action : menu->actions()) {
      if (action->isSeparator()) continue;
      if (!places.contains(action)) {
        actions.push_back(action);
        captions.push_back({action->text(), [action](const QString& text) { action->setText(text); }});
      }
      places[action] << menu;
    }
  }
  separate(
      captions, [&](std::size_t a, std::size_t b) { return places[actions[a]].intersects(places[actions[b]]); }, true);
}
