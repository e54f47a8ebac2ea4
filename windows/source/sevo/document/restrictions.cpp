/*
 * Loads the product configuration and answers questions about it. A load joins the file and its
 * includes into one text, parses that, and fills the sets of names from the tree. The tree is
 * kept, because single values are looked up in it on demand and each change of the work mode reads
 * its list of greyed names from it again.
 */
#include "sevo/document/restrictions.h"

#include <QRegularExpression>
#include <algorithm>

#include "global/ezxml.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

// The first file has depth 0, so a chain of nine files is read and a tenth fails. Only nesting
// counts: one file may be included several times side by side.
constexpr int kIncludeDepth = 8;

// The text of a file with its "#include" lines resolved. Included files lie in the same folder, and nowhere else.
int readWithIncludes(const std::string& path, std::string& text, int depth = 0) {
  if (depth > kIncludeDepth) return vnkErrorSet(VNK_LIMIT, "'%s' includes itself", path.c_str());
  std::string content, folder, name;
  if (const int error = vnkReadFile(path, content)) return error;
  splitPath(path, folder, name);
  for (std::size_t at = 0; at < content.size();) {
    // The last line may lack a newline; `find` then gives npos, which becomes the end of the text.
    const std::size_t end = std::min(content.find('\n', at), content.size());
    const QString line = QString::fromUtf8(content.data() + at, static_cast<qsizetype>(end - at)).trimmed();
    if (line.startsWith(u"#include ")) {
      std::string elsewhere, included;
      // Only the name survives: `#include "sub\more.xml"` reads more.xml beside the including
      // file, as `elsewhere` is dropped.
      splitPath(line.mid(9).trimmed().remove(u'"').replace(u'\\', u'/').toStdString(), elsewhere, included);
      if (const int error = readWithIncludes(vnkPathJoin(folder, included), text, depth + 1)) return error;
    } else {
      text.append(content, at, end - at);
    }
    text += '\n';
    at = end + 1;
  }
  return 0;
}

}  // namespace

DovraRestrictions::DovraRestrictions() = default;
DovraRestrictions::~DovraRestrictions() = default;

int DovraRestrictions::LoadRestrictions(const std::string& path) {
  if (!vnkFileExists(path)) return vnkErrorSet(VNK_OPEN_FAILED, "'%s' does not exist", path.c_str());
  std::string text;
  if (const int error = readWithIncludes(path, text)) return error;
  auto root = ezxml_parse_str(text);
  // Checked before any member changes, so a failed load leaves the former configuration in force.
  if (!root || !root->error.empty() || root->name != "DovraSetup")
    return vnkErrorSet(VNK_SYNTAX, "'%s': %s", path.c_str(), root ? root->error.c_str() : "");
  root_ = std::move(root);
  disabled_ = words("Disabled");
  greyed_ = words("Greyed");
  enabled_ = words("Enabled");
  // The mode stays the same, but its greyed names must come from the new tree, and the revision
  // has to rise.
  SetWorkMode(mode_);
  return 0;
}

QString DovraRestrictions::GetText(const char* element) const {
  const ezxml* found = ezxml_child(root_.get(), element);
  return found ? QString::fromStdString(found->text).trimmed() : QString();
}

bool DovraRestrictions::IsSet(const char* element) const {
  const QString text = GetText(element);
  // `toInt` gives 0 for what is no number: "1", "-1" and "TRUE" are set, "yes" is not.
  return text.toInt() != 0 || text.compare(u"true", Qt::CaseInsensitive) == 0;
}

bool DovraRestrictions::HasFeatureLevel(int level) const {
  const QString named = GetText("FeatureLevel");
  // With "2", levels 1 and 2 are offered and 3 is not. An empty element counts as a missing one.
  return named.isEmpty() || named.toInt() >= level;
}

const ezxml* DovraRestrictions::GetAttributesDefinition() const {
  return ezxml_child(root_.get(), "Attributes");
}

QSet<QString> DovraRestrictions::words(const char* element) const {
  static const QRegularExpression separators("[\\s,;]+");
  // "Open, Save;Print" gives three names; runs of separators leave no empty ones.
  const QStringList list = GetText(element).split(separators, Qt::SkipEmptyParts);
  return {list.cbegin(), list.cend()};
}

void DovraRestrictions::SetWorkMode(WorkMode mode) {
  mode_ = mode;
  ++revision_;
  modeGreyed_ = words(mode == WorkMode::Viewing      ? "ViewMode"
                      : mode == WorkMode::Commenting ? "CommentMode"
                                                     : "EditMode");
}

DovraRestrictions& GetRestrictions() {
  static DovraRestrictions restrictions;
  return restrictions;
}
