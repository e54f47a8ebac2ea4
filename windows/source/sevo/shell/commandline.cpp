#include "sevo/shell/commandline.h"

#include <QFileInfo>
#include <QUrl>
#include <algorithm>
#include <string_view>

#include "commandnames.h"
#include "utils/appservices.h"

namespace {

struct Name {
  const char* text;
  int command;
};
constexpr Name kActions[] = {
    {"insert picture", Cmd::InsertImage},   {"add link", Cmd::HyperlinkTool},  {"crop", Cmd::CropTool},
    {"insert page", Cmd::InsertBlankPages}, {"delete page", Cmd::DeletePages}, {"clockwise rotate", 856},
    {"counterclockwise rotation", 855}};
constexpr Name kCommands[] = {{"findreplace", Cmd::FindAndReplace}, {"findredact", Cmd::Redact}};
constexpr Name kViews[] = {
    {"Actual", Cmd::ActualSize},  {"Fit", Cmd::FitPageInWindow},          {"Width", Cmd::FitPageWidth},
    {"Visible", Cmd::FitVisible}, {"CompareHoz", Cmd::CompareHorizontal}, {"CompareVert", Cmd::CompareVertical}};

// Switches that other versions pass along; they say nothing to this one.
constexpr const char* kIgnored[] = {"action", "encrypt",  "left", "right", "top", "bottom",
                                    "linkid", "nofpages", "mode", "look",  "fapp"};

template <std::size_t size>
int find(const Name (&names)[size], const QString& text) {
  for (const Name& name : names) {
    if (text.compare(QLatin1String(name.text), Qt::CaseInsensitive) == 0) return name.command;
  }
  return -1;
}

// False when the name is none of the switches.
bool setSwitch(CSevoCommandLineInfo& info, const QString& name, const QString& value) {
  if (name == u"page")
    info.page = value.toInt();
  else if (name == u"topic")
    info.topic = value;
  else if (name == u"target")
    info.target = value;
  else if (name == u"command")
    info.command = find(kCommands, value);
  else if (name == u"view")
    info.view = find(kViews, value);
  else if (name == u"wleft")
    info.windowLeft = value.toInt();
  else if (name == u"wtop")
    info.windowTop = value.toInt();
  else if (name == u"newdoc")
    info.newDocument = value.toInt() != 0;
  else if (name == u"width")
    info.width = value.toDouble();
  else if (name == u"height")
    info.height = value.toDouble();
  else if (name == u"numnewpages")
    info.newPages = std::max(1, value.toInt());
  else
    return std::any_of(std::begin(kIgnored), std::end(kIgnored), [&](const char* each) { return name == each; });
  return true;
}

constexpr char kUsage[] =
    "Usage: dovra [FILE.pdf ...]\n"
    "Opens PDF files to edit them.\n\n"
    "  /page=N            shows page N first\n"
    "  /view=VIEW         Actual, Fit, Width, Visible; for two files CompareHoz, CompareVert\n"
    "  /topic=TITLE       shows what a bookmark leads to\n"
    "  -h, --help         this text\n"
    "  -v, --version      the program's version\n";

}  // namespace

QString AnswerCommandLine(int count, const char* const* arguments) {
  for (int i = 1; i < count; ++i) {
    const std::string_view argument = arguments[i];
    if (argument == "--help" || argument == "-h") return QString::fromLatin1(kUsage);
    if (argument == "--version" || argument == "-v")
      return QStringLiteral("%1 %2\n").arg(QLatin1String(kProductName), QLatin1String(kProductVersion));
  }
  return {};
}

void CSevoCommandLineInfo::ParseCommandLine(const QStringList& arguments) {
  for (const QString& each : arguments) {
    const QUrl address(each);
    const QString argument = address.isLocalFile() ? address.toLocalFile() : each;
    const qsizetype equals = argument.indexOf(u'=');
    if (QFileInfo::exists(argument)) {
      files << argument;
    } else if (argument.startsWith(u'/') && equals > 1 &&
               setSwitch(*this, argument.mid(1, equals - 1).toLower(), argument.mid(equals + 1))) {
      continue;
    } else if (const qsizetype star = argument.indexOf(QStringLiteral("*page=")); star > 0) {
      const QStringList rest = argument.mid(star + 6).split(u'*');
      files << argument.left(star);
      page = rest[0].toInt();
      command = find(kActions, rest.value(1));
    } else {
      files << argument;  // a file that is not there: the user is told
    }
  }
}
