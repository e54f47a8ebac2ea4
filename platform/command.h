// Commands by number: one action for each, with a handler and an update handler.
//
// resources/commands.txt gives number, icon, keys, caption and tip. Targets bind handlers to numbers. A command is
// looked for in the route (focused pane, view, frame, application); the first binding wins. A gate asks the
// product configuration whether it is allowed. A command that nobody in the route binds is grey; one that nobody at all
// has ever bound is not offered anywhere, neither in menus and on bars nor for keys.
#pragma once

#include <QAction>
#include <QHash>
#include <functional>
#include <vector>

/// What an update handler says about the action of one command.
class CCmdUI {
 public:
  CCmdUI(int id, QAction& action) : m_nID(id), action_(action) {}
  void Enable(bool on = true) { enabled_ = on; }
  void SetCheck(bool on = true) {
    action_.setCheckable(true);
    action_.setChecked(on);
  }
  void SetText(const QString& text) { action_.setText(text); }
  void SetVisible(bool on) { visible_ = on; }
  bool enabled() const { return enabled_; }
  bool visible() const { return visible_; }
  const int m_nID;

 private:
  QAction& action_;
  bool enabled_ = true, visible_ = true;
};

/// What the configuration says about a command.
enum class CommandGate { Open, Greyed, Hidden };

class CCmdTarget {
 public:
  struct Binding {
    int first, last;
    std::function<void(int)> run;
    std::function<void(CCmdUI&)> update;  ///< may be empty
  };
  virtual ~CCmdTarget() = default;

  const Binding* FindCommand(int id) const;

 protected:
  /// Binds one command. Of two bindings of a number the first wins.
  template <class T>
  void Command(int id, void (T::*run)(), void (T::*update)(CCmdUI&) = nullptr) {
    auto* self = static_cast<T*>(this);
    bind({id, id, [=](int) { (self->*run)(); }, updater(self, update)});
  }
  /// With an update handler that many share.
  template <class T>
  void Command(int id, void (T::*run)(), std::function<void(CCmdUI&)> update) {
    auto* self = static_cast<T*>(this);
    bind({id, id, [=](int) { (self->*run)(); }, std::move(update)});
  }
  template <class T>
  void CommandRange(int first, int last, void (T::*run)(int), void (T::*update)(CCmdUI&) = nullptr) {
    auto* self = static_cast<T*>(this);
    bind({first, last, [=](int id) { (self->*run)(id); }, updater(self, update)});
  }
  void bind(Binding binding);

 private:
  template <class T>
  static std::function<void(CCmdUI&)> updater(T* self, void (T::*update)(CCmdUI&)) {
    if (!update) return {};
    return [=](CCmdUI& ui) { (self->*update)(ui); };
  }
  std::vector<Binding> ranges_;
  QHash<int, Binding> single_;
};

class CommandRouter : public QObject {
 public:
  static CommandRouter& get();

  /// Makes the actions that the resource lists.
  void Load(const QString& resource);

  /// The action of a command; nullptr when the resource has none of that number.
  QAction* Action(int id) const { return actions_.value(id); }

  /// Who is asked for a command, nearest first.
  void SetRoute(std::function<std::vector<CCmdTarget*>()> route) { route_ = std::move(route); }
  /// Asks the configuration about a command, by its number. `mark` gives the text that stands before the captions of
  /// greyed commands.
  void SetGate(std::function<CommandGate(int id)> gate, std::function<QString()> mark = {}) {
    gate_ = std::move(gate);
    mark_ = std::move(mark);
  }

  /// Runs a command as a click on it would; false when it is disabled or nobody has it.
  bool Run(int id);
  /// Whether the command that runs now was called by its key, and not from a menu or bar.
  bool IsCalledByKey() const { return calledByKey_; }
  /// Whether anybody can do it, though perhaps not now.
  static bool IsBuilt(int id);
  /// Whether a command could run now.
  bool IsEnabled(int id);
  void Update(QAction& action);
  void UpdateAll();

  /// Gives a command the keys that the user wants for it, and remembers them.
  void SetKeys(int id, const QList<QKeySequence>& keys);
  /// All commands have the keys of the resource again.
  void ResetKeys();

  /// Every number that has an action, for tests and for the customising of bars.
  QList<int> Ids() const { return actions_.keys(); }

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  using Route = std::vector<CCmdTarget*>;
  Route route() const { return route_ ? route_() : Route(); }
  static const CCmdTarget::Binding* find(int id, const Route& route);
  void update(QAction& action, const Route& route);
  CommandGate gateOf(int id) const { return gate_ ? gate_(id) : CommandGate::Open; }
  void applyKeys(QAction& action, const QList<QKeySequence>& keys);
  void markCaption(QAction& action, int id, bool greyed);

  QHash<int, QAction*> actions_;
  QHash<QKeySequence, QAction*> keys_;
  QHash<int, QList<QKeySequence>> standardKeys_;  ///< of the resource
  std::function<Route()> route_;
  std::function<CommandGate(int)> gate_;
  std::function<QString()> mark_;
  bool keyPressed_ = false, calledByKey_ = false;
  QHash<int, QString> marked_;  ///< captions of the commands that carry a mark now
};
