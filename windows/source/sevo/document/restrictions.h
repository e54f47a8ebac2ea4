// The product configuration: what an edition of the program offers, by the names of its commands.
//
// "product.xml" has the root DovraSetup. Disabled, Greyed and Enabled hold names; ViewMode, CommentMode and EditMode
// hold those that a work mode greys; every other element is a value. A line "#include FILE" takes in a file of the same
// folder. Without a configuration nothing is disabled.
#pragma once

#include <QSet>
#include <QString>
#include <memory>
#include <string>

struct ezxml;
struct ezxml_root;

enum class WorkMode { Viewing, Commenting, Editing };

class DovraRestrictions {
 public:
  DovraRestrictions();
  ~DovraRestrictions();

  /// Returns 0 or an error code: 5 for a missing file, 12 for one that is no sound XML.
  int LoadRestrictions(const std::string& path);

  bool IsDisabled(const QString& name) const { return disabled_.contains(name); }
  /// Greyed or disabled whatever the work mode is, which users choose themselves.
  bool IsWithheld(const QString& name) const { return greyed_.contains(name) || IsDisabled(name); }
  /// Greyed by the configuration or by the work mode; also true for what is disabled.
  bool IsGreyed(const QString& name) const { return modeGreyed_.contains(name) || IsWithheld(name); }
  bool IsNewFeatureEnabled(const QString& name) const { return enabled_.contains(name); }

  void SetWorkMode(WorkMode mode);
  WorkMode GetWorkMode() const { return mode_; }
  /// Another number after each change of what is disabled or greyed.
  int GetRevision() const { return revision_; }

  /// The text of an element, empty when there is none ("ApplicationTitle", "TopBars", ...).
  QString GetText(const char* element) const;
  /// Whether an element says "true" or a number other than 0.
  bool IsSet(const char* element) const;
  /// What an edition lets people set; without such an element all of it.
  bool HasFeatureLevel(int level) const;
  /// The attributes that people can give to pages and areas, see attributesdlg.h; nullptr when there are none.
  const ezxml* GetAttributesDefinition() const;

 private:
  QSet<QString> words(const char* element) const;

  std::unique_ptr<ezxml_root> root_;
  QSet<QString> disabled_, greyed_, enabled_, modeGreyed_;
  WorkMode mode_ = WorkMode::Editing;
  int revision_ = 0;
};

/// The configuration of this program.
DovraRestrictions& GetRestrictions();
