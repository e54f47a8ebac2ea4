#include "talvek3/writers/styledtext.h"

#include <algorithm>
#include <cstdlib>
#include <tuple>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "global/icharencode.h"
#include "global/prefs.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "talvek3/writers/exportlink.h"
#include "talvek3/writers/raiseddigits.h"

static constexpr ichar kPageNumber = u'\uFFFC';

StyledText::StyledText(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                       VNKProgress& progress, const ExportSavePicture& save)
    : content_(content), settings_(settings), progress_(progress), save_(save), path_(path) {
  scene_.doc = doc;
  scene_.content = &content;
  scene_.path = doc && !doc->path.empty() ? doc->path : path;
  scene_.usual = docxFindStyles(content);
  scene_.sections = exportFindSections(content);
  scene_.looks.resize(content.styles.size());
  exportAddMacros(macros_, scene_);
  macros_.Push("INFOTABLE", [this](const Srep::Arguments& arguments, std::string& out) {
    return arguments.empty() ? vnkErrorSet(VNK_MISSING_ARGUMENTS, "INFOTABLE") : writeInfoTable(arguments[0], out);
  });
  // "[Text*]" stands for all texts, "[Headline]" for the first headline.
  for (const char* entity : {"Headline", "SubHead", "Byline", "BreakOut", "Caption", "Text", "Photo"})
    addEntityMacros(entity);
  macros_.Push("BODYTAG", [this](const Srep::Arguments&, std::string& out) { return writeBodyTag(out); });
  macros_.Push("FRAMETARGET", [this](const Srep::Arguments&, std::string& out) {
    if (!settings_.frame.empty()) out += "<BASE TARGET=\"" + settings_.frame + "\">\n";
    return 0;
  });
  macros_.Push("IMAGEBORDER", [this](const Srep::Arguments&, std::string& out) {
    out += settings_.imageBorders ? '1' : '0';
    return 0;
  });
  macros_.Push("CHARSET", [this](const Srep::Arguments&, std::string& out) {
    out += encoding() ? encoding()->charset : "utf-8";
    return 0;
  });
}

void StyledText::addEntityMacros(const std::string& entity) {
  for (const char* mark : {"", "?", "*", "+"})
    macros_.Push(entity + mark, [this, entity, mark](const Srep::Arguments&, std::string& out) {
      return writeEntity(entity, *mark == '*' || *mark == '+', out);
    });
}

int StyledText::Run(std::string_view name, std::string& text) {
  const auto isOn = [this](std::string_view setting) {
    return (setting == "images" && settings_.outputImages) || (setting == "links" && settings_.hyperlinks) ||
           (setting == "breaks" && settings_.pageBreaks);
  };
  if (const int error = style_.Load(vnkStyleFind(name), isOn)) return error;
  scene_.form = markupFindForm(style_.GetText("CHAR MAP", "Form"));
  if (const int error = map_.Load(style_.GetEntries("CHAR MAP"))) return error;
  scene_.map = &map_;
  scene_.values = style_.GetEntries("VALUES");
  if (!settings_.bylinesFile.empty() && vnkFileExists(settings_.bylinesFile))
    if (const int error = bylines_.Load(settings_.bylinesFile)) return error;
  scene_.bylines = &bylines_;
  // Without rules for paragraphs nothing else names their font.
  allLooks_ |= style_.GetText("CSS STYLE", "TextDef").empty();
  scene_.letters = &scene_.usual[0].letters;
  pageHead_ = readPageFile(settings_.pageHeader, settings_.pageHeaderFile);
  pageFoot_ = readPageFile(settings_.pageFooter, settings_.pageFooterFile);
  writeDocument();
  writeStyleSheet();
  encode();
  text = std::move(out_);
  return error_;
}

// What the head sets, such as "[MARKUP off]", holds for all that follows. But its tables name fonts and looks that were
// used, so it is expanded once for what it sets, and again for what it says when all else is written.
void StyledText::writeDocument() {
  const VNKMarkup& document = style_.GetMarkup("DOCUMENT");
  const auto get = [this] { return std::pair<ExportSwitches, int>(scene_, map_.GetCase()); };
  const auto set = [this](const std::pair<ExportSwitches, int>& switches) {
    static_cast<ExportSwitches&>(scene_) = switches.first;
    fail(map_.SetCase(switches.second));
  };
  const auto first = get();
  expanded(document.start);
  const auto behindHead = get();
  writeBody();
  closeMarkup(0);
  const std::string body = std::exchange(out_, {});
  const auto last = get();
  set(behindHead);
  writeRunningHeads();
  closeMarkup(0);
  const std::string running = std::exchange(out_, {});
  scene_.section = 0;
  // What stands behind its tables may use other fonts.
  set(first);
  expanded(document.start);
  set(first);
  putStart(document);
  out_ += running;
  out_ += body;
  set(last);
  putEnd(document);
}

// Only web pages have them.
std::string StyledText::readPageFile(bool wanted, const std::string& file) {
  if (!wanted || file.empty() || scene_.form != MarkupForm::HTML) return {};
  std::string text;
  if (const int error = vnkReadFile(file, text); error && !error_) error_ = error;
  return text + "\n";
}

// nullptr for UTF-8. Rich Text is in ASCII.
const ExportEncoding* StyledText::encoding() const {
  const auto encodings = exportGetEncodings();
  const int number = settings_.characterEncoding;
  if (scene_.form == MarkupForm::RTF) return nullptr;
  if (number < 0 || static_cast<std::size_t>(number) >= encodings.size()) {
    const auto own = std::ranges::find_if(encodings, [this](const ExportEncoding& each) {
      return !vnkStricmp(each.converter, map_.encoding()) || !vnkStricmp(each.charset, map_.encoding());
    });
    return own == encodings.end() ? nullptr : &*own;
  }
  return &encodings[static_cast<std::size_t>(number)];
}

void StyledText::encode() {
  if (!encoding() || error_) return;
  const auto lacking = [this](char32_t c) {
    if (std::string own = map_.Escape(c); !own.empty()) return own;
    char text[16];
    std::snprintf(text, sizeof text, scene_.form == MarkupForm::HTML ? "&#x%04x;" : "[%04x]", static_cast<unsigned>(c));
    return std::string(text);
  };
  std::string bytes;
  error_ = istrToEncoding(out_, encoding()->converter, lacking, bytes);
  out_ = std::move(bytes);
}

// ---- Markup

std::string StyledText::expanded(const std::string& text) {
  if (text.find('[') == std::string::npos) return text;
  std::string out;
  if (const int error = macros_.Expand(text, out); error && !error_) error_ = error;
  return out;
}

// One row for each look of letters, or for each kind of paragraph.
int StyledText::writeInfoTable(const std::string& kind, std::string& out) {
  const std::string& row = style_.GetText("CSS STYLE", kind);
  if (row.empty()) return vnkErrorSet(VNK_INVALID_ARGUMENT, "INFOTABLE");
  const auto [letters, look, number] = std::tuple(scene_.letters, scene_.look, scene_.kind);
  int error = 0;
  constexpr std::string_view kOwn[] = {"TextDef", "HeadDef", "ItemDef"};
  if (std::ranges::find(kOwn, kind) == std::end(kOwn)) {
    error = writeInfoRows(kind, row, out);
  } else {
    constexpr int kHeadings = 6;
    const int first = kind == "HeadDef" ? 1 : kind == "ItemDef" ? kHeadings + 1 : 0;
    const int last = kind == "HeadDef" ? kHeadings : first;
    for (int i = first; i <= last && !error; ++i) {
      scene_.letters = &scene_.usual[static_cast<std::size_t>(i)].letters;
      scene_.kind = i;
      error = macros_.Expand(row, out);
    }
  }
  std::tie(scene_.letters, scene_.look, scene_.kind) = std::tuple(letters, look, number);
  return error;
}

// Rows for what the document or the current page has.
int StyledText::writeInfoRows(const std::string& kind, const std::string& row, std::string& out) {
  int error = 0;
  scene_.infoRow = 0;
  const auto add = [&] {
    std::string text;
    error = macros_.Expand(row, text);
    ++scene_.infoRow;
    return text;
  };
  const auto put = [&out](const std::string& text) {
    out += text;
    if (!text.ends_with('\n')) out += '\n';
  };
  if (kind == "GenSetDef" || kind == "FontDef" || kind == "ColorDef") {
    std::vector<const CharStyle*> known;
    for (std::size_t i = 0; i < content_.styles.size() && !error; ++i) {
      const CharStyle& style = content_.styles[i];
      const auto isLike = [&](const CharStyle* other) {
        return kind == "FontDef" ? other->family == style.family : other->colour == style.colour;
      };
      if (kind == "GenSetDef" ? !scene_.looks[i] : std::ranges::any_of(known, isLike)) continue;
      known.push_back(&style);
      scene_.letters = &style;
      scene_.look = static_cast<int>(i);
      put(add());
    }
    return error;
  }
  if (kind != "GalleyDef" && kind != "PictureDef" && kind != "ParaDef")
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "INFOTABLE");
  if (!scene_.item) return vnkErrorSet(VNK_NOT_IN_SCOPE, "INFOTABLE out of Scope, No pages");
  const DItem* current = scene_.item;
  const ParaInfo* para = scene_.para;
  std::vector<std::string> known;
  const std::vector<const DItem*> frames = exportFindFrames(content_, current->page);
  for (const DItem& item : content_.items) {
    scene_.para = std::get_if<ParaInfo>(&item.what);
    const bool wanted = kind == "GalleyDef"    ? std::ranges::find(frames, &item) != frames.end()
                        : kind == "PictureDef" ? std::holds_alternative<PictureInfo>(item.what)
                                               : scene_.para != nullptr;
    if (error || item.page != current->page || !wanted) continue;
    scene_.item = &item;
    const std::string text = add();
    if (text.empty() || (kind == "ParaDef" && std::ranges::find(known, text) != known.end())) continue;
    known.push_back(text);
    put(text);
  }
  scene_.item = current;
  scene_.para = para;
  return error;
}

// A file of its own, beside the text, when the style names one.
void StyledText::writeStyleSheet() {
  const std::string path = expanded(style_.GetText("CSS STYLE", "Path"));
  if (path.empty() || !vnkStricmp(path, "NONE") || error_) return;
  ExportPicture file;
  file.bytes = expanded(style_.GetText("CSS STYLE", "Format"));
  fail(save_(exportCleanName(path), file));
}

int StyledText::writeBodyTag(std::string& out) const {
  const auto add = [&out](const char* name, const std::string& value) {
    if (!value.empty() && value != "(null)")
      out += std::string(" ") + name + "=\"" + markupText(utf8toistr(value), MarkupForm::HTML) + "\"";
  };
  out += "<BODY";
  add("bgcolor", settings_.backgroundColour);
  add("background", settings_.backgroundImage);
  out += ">";
  return 0;
}

// Between paragraphs some styles want another markup than within them.
void StyledText::putTargets(const DItem& item, const char* kind) {
  if (!settings_.hyperlinks) return;
  const std::string own = style_.GetText("HYPERLINKS", std::string(kind) + " Start").empty() ? "Dest" : kind;
  for (const int target : item.targets) {
    scene_.target = target;
    put(style_.GetText("HYPERLINKS", own + " Start"));
    put(style_.GetText("HYPERLINKS", own + " End"));
  }
}

// ---- Letters

void StyledText::writeRuns(const ParaInfo& para) {
  inWord_ = false;
  writeLetters(para, 0, istr::npos);
}

void StyledText::writeLetters(const ParaInfo& para, std::size_t first, std::size_t end) {
  std::size_t at = 0;  // letters before the run
  std::vector<TextRun> runs = para.runs;
  if (style_.GetMarkup("SUPER SCRIPT MARKUP").start.empty()) exportRaiseDigits(runs, content_.styles);
  for (const TextRun& run : runs) {
    const std::size_t start = std::max(first, at), behind = std::min(end, at + run.text.size());
    const istrview text = start < behind ? istrview(run.text).substr(start - at, behind - start) : istrview();
    at += run.text.size();
    if (run.picture >= 0) {
      closeMarkup(0);
      writePicture(content_.signs[static_cast<std::size_t>(run.picture)], "SIGN");
    } else if (isNote(run)) {
      closeMarkup(0);
      writeReference(run);
    }
    if (run.markup) {
      changeMarkup(run);
      put(istrtoUTF8(text));
      continue;
    }
    if (!text.empty()) beginField(run);
    for (istrview rest = run.picture < 0 && !isNote(run) ? text : istrview(); !rest.empty();) {
      const istrview part = rest.substr(0, beginPart(run, rest));
      rest.remove_prefix(part.size());
      // Blanks look the same in all fonts, but don't belong to a link beside them.
      const bool blank = part.find_first_not_of(u" \u00A0") == istr::npos;
      const bool linked = run.link >= 0 || (!open_.empty() && open_[0].section == std::string_view("HYPERLINKS"));
      if (!blank || linked) changeMarkup(run);
      writeText(part);
      if (!blank) scene_.highlighted = std::max(scene_.highlighted - static_cast<int>(part.size()), 0);
    }
    if (!text.empty()) endField(run);
  }
}

// What people have filled in stands within "WIDGET" and the section of its kind: "WIDGET:TEXT".
void StyledText::beginField(const TextRun& run) {
  if (run.field.empty()) return;
  const VNKMarkup &any = style_.GetMarkup("WIDGET"), &own = fieldMarkup(run);
  if (any.start.empty() && own.start.empty()) return;
  closeMarkup(0);
  putStart(any);
  putStart(own);
}
void StyledText::endField(const TextRun& run) {
  if (run.field.empty()) return;
  const VNKMarkup &any = style_.GetMarkup("WIDGET"), &own = fieldMarkup(run);
  if (any.end.empty() && own.end.empty()) return;
  closeMarkup(0);
  putEnd(own);
  putEnd(any);
}
const VNKMarkup& StyledText::fieldMarkup(const TextRun& run) const {
  return style_.GetMarkup("WIDGET:" + std::string(run.field));
}

bool StyledText::isNote(const TextRun& run) const {
  return run.note >= 0 && static_cast<std::size_t>(run.note) < content_.notes.size();
}

// How many letters have the same markup. With "One Size Per Word" the first letter of a word chooses its band.
std::size_t StyledText::beginPart(const TextRun& run, istrview text) {
  const auto isBlank = [](ichar c) { return c == u' ' || c == u'\u2028' || c == u'\t'; };
  const auto end = static_cast<std::size_t>(std::ranges::find_if(text, isBlank) - text.begin());
  const bool goesOn = inWord_ && end > 0 && style_.IsOn("FONT BANDS", "One Size Per Word", false);
  if (!goesOn) bandSize_ = content_.styles[static_cast<std::size_t>(run.style)].size;
  const std::size_t count = std::min(countHighlighted(text), goesOn ? end : text.size());
  inWord_ = !isBlank(text[count - 1]);
  return count;
}

// As far as highlighting goes.
std::size_t StyledText::countHighlighted(istrview text) const {
  return scene_.highlighted > 0 ? std::min(text.size(), static_cast<std::size_t>(scene_.highlighted)) : text.size();
}

void StyledText::writeText(istrview text) {
  while (!text.empty()) {
    const std::size_t end = std::min(text.find_first_of(u"\u2028\uFFFC\u001F\n"), text.size());
    putText(text.substr(0, end));
    if (end == text.size()) return;
    if (text[end] == kPageNumber)
      out_ += expanded(style_.GetText("PAGE", "Number"));
    else if (text[end] == kPartedWord)
      out_ += expanded(style_.GetText("PARA", "Parted Word"));
    else
      putLineBreak();
    text.remove_prefix(end + 1);
  }
}

void StyledText::closeMarkup(std::size_t depth) {
  while (open_.size() > depth) {
    out_ += open_.back().end;
    open_.pop_back();
  }
}

// Markup that goes on stays open, but for what stands within markup that ends.
void StyledText::changeMarkup(const TextRun& run) {
  const std::vector<OpenMarkup> wanted = markupOf(run);
  std::size_t same = 0;
  while (same < wanted.size() && same < open_.size() && wanted[same].section == open_[same].section &&
         wanted[same].value == open_[same].value)
    ++same;
  closeMarkup(same);
  for (std::size_t i = same; i < wanted.size(); ++i) {
    out_ += wanted[i].start;
    open_.push_back(wanted[i]);
  }
}

// What letters have, and those of their kind of paragraph haven't. The outermost comes first.
std::vector<StyledText::OpenMarkup> StyledText::markupOf(const TextRun& run) {
  if (!scene_.writesMarkup) return {};
  const CharStyle& letters = content_.styles[static_cast<std::size_t>(run.style)];
  const CharStyle& usual = scene_.usual[static_cast<std::size_t>(scene_.kind)].letters;
  const auto [outerLetters, outerLook] = std::tuple(scene_.letters, scene_.look);
  scene_.letters = &letters;
  scene_.look = run.style;
  std::vector<OpenMarkup> markup;
  addLink(markup, run.link);
  const auto add = [&](const char* section, bool has, int value = 0) {
    const VNKMarkup& each = style_.GetMarkup(section);
    if (!has || each.start.empty()) return false;
    markup.push_back({section, value, each.nesting, expanded(each.start), expanded(each.end)});
    return true;
  };
  const bool coloured = letters.colour != usual.colour;
  const bool other = allLooks_ || letters.family != usual.family || letters.size != usual.size || coloured ||
                     (usual.bold && !letters.bold) || (usual.italic && !letters.italic);
  if (add("CLASS SPAN", other, run.style)) scene_.looks[static_cast<std::size_t>(run.style)] = true;
  add("COLOUR", coloured, run.style);
  addBand(markup, bandSize_, usual.size);
  add("BOLD MARKUP", letters.bold && !usual.bold);
  add("ITALIC MARKUP", letters.italic && !usual.italic);
  add("MONO SPACED MARKUP", letters.fixed && !usual.fixed);
  add("SERIF MARKUP", letters.serif && !letters.fixed && (!usual.serif || usual.fixed));
  add("SANS SERIF MARKUP", !letters.serif && !letters.fixed && (usual.serif || usual.fixed));
  add("UNDERLINE MARKUP", letters.underline && (run.link < 0 || scene_.form == MarkupForm::RTF));
  add("STRIKE MARKUP", letters.strike);
  add("UNSEEN MARKUP", letters.unseen);
  add("HIGHLIGHT", scene_.highlighted > 0);
  add("SUPER SCRIPT MARKUP", letters.script > 0);
  add("SUB SCRIPT MARKUP", letters.script < 0);
  std::ranges::stable_sort(markup, {}, &OpenMarkup::nesting);
  std::tie(scene_.letters, scene_.look) = std::tuple(outerLetters, outerLook);
  return markup;
}

// Styles may part sizes into bands, from the largest letters of the document to the smallest, each with its markup:
//
//   [FONT BANDS]
//   Number of Bands =3;
//   Normal Band =2;                the one of most text
//   Font Band1 Start =<BIG>;
int StyledText::bandOf(double size) const {
  constexpr double kSame = 0.5;  // points
  const int count = std::atoi(style_.GetText("FONT BANDS", "Number of Bands").c_str());
  const int normal = std::atoi(style_.GetText("FONT BANDS", "Normal Band").c_str());
  if (normal < 1 || normal > count) return 0;
  const double usual = scene_.usual[0].letters.size;
  double largest = usual, smallest = usual;
  for (const CharStyle& each : content_.styles) {
    if (each.size <= 0) continue;
    largest = std::max(largest, each.size);
    smallest = std::min(smallest, each.size);
  }
  int band = normal;
  if (size - usual > kSame) band -= static_cast<int>((size - usual) / ((largest - usual) / normal));
  if (usual - size > kSame) band += static_cast<int>((usual - size) / ((usual - smallest) / (count - normal + 1)));
  return std::clamp(band, 1, count);
}

void StyledText::addBand(std::vector<OpenMarkup>& markup, double size, double usual) {
  const int band = bandOf(size);
  if (band == 0 || band == bandOf(usual)) return;
  const std::string name = "Font Band" + std::to_string(band);
  const std::string& start = style_.GetText("FONT BANDS", name + " Start");
  if (start.empty()) return;
  markup.push_back({"FONT BANDS", band, std::atoi(style_.GetText("FONT BANDS", name + " Nesting").c_str()),
                    expanded(start), expanded(style_.GetText("FONT BANDS", name + " End"))});
}

void StyledText::addLink(std::vector<OpenMarkup>& markup, int link) {
  if (link < 0 || !settings_.hyperlinks) return;
  const VNKContentLink& to = content_.links[static_cast<std::size_t>(link)];
  scene_.target = to.target;
  scene_.address = to.target < 0 ? exportGetAddress(to.link) : "";
  if (to.target < 0 && scene_.address.empty()) return;
  if (to.link.kind == DKLink::File && !style_.GetText("HYPERLINKS", "Without Files").empty()) return;
  const auto has = [this](const char* key) { return !style_.GetText("HYPERLINKS", key).empty(); };
  const bool listed = scene_.para && scene_.para->entity == "Bookmark" && has("Bookmark Src Start");
  const std::string kind = to.target >= 0                                      ? listed ? "Bookmark Src" : "Src"
                           : to.link.kind == DKLink::File && has("File Start") ? "File"
                                                                               : "Web";
  const std::string& start = style_.GetText("HYPERLINKS", kind + " Start");
  if (start.empty()) return;
  markup.push_back({"HYPERLINKS", link, 0, expanded(start), expanded(style_.GetText("HYPERLINKS", kind + " End"))});
}

// ---- Pictures

void StyledText::writePicture(const DItem& item, const char* section) {
  if (style_.GetMarkup(section).start.empty()) return;
  ExportPicture picture;
  const int error =
      progress_.CheckCancel() ? VNK_CANCEL : exportLoadPicture(scene_.doc, item, settings_, progress_, picture);
  fail(error);
  if (!error) putPicture(item, section, picture);
}

void StyledText::putPicture(const DItem& item, const char* section, const ExportPicture& picture) {
  const VNKMarkup& markup = style_.GetMarkup(section);
  scene_.pictureSuffix = picture.suffix;
  scene_.pictureWidth = picture.width;
  scene_.pictureHeight = picture.height;
  if (markup.start.find("[PIC_DATA]") == std::string::npos)
    fail(savePicture(item, picture));
  else
    appendHexadecimal(picture.bytes);
  const DItem* outer = std::exchange(scene_.item, &item);
  putStart(markup);
  if (section == kCaptionedPicture) {
    const std::string file = scene_.pictureFile;
    writeCaptions(item);  // they may have signs of their own
    scene_.pictureFile = file;
  }
  putEnd(markup);
  scene_.item = outer;
  scene_.pictureFile.clear();
  scene_.pictureData.clear();
}

int StyledText::savePicture(const DItem& item, const ExportPicture& picture) {
  const DItem* outer = std::exchange(scene_.item, &item);
  ++scene_.pictures;
  // It lies beside the file that is written, and two of these may be of one document.
  const std::string document = std::exchange(scene_.path, path_);
  const std::string name = (settings_.imageSubfolder ? "images/" : "") +
                           expanded(settings_.opiNames ? "[CLEAN_FILENAME '[OPINAME [FILENAME][PAGENUM]-[PIC_NUM]].']"
                                                       : "[CLEAN_FILENAME][PAGENUM]-[PIC_NUM]") +
                           '.' + picture.suffix;
  scene_.path = document;
  scene_.item = outer;
  DKLink link;
  link.kind = DKLink::File;
  link.target = name;
  scene_.pictureFile = markupText(utf8toistr(exportGetAddress(link)), scene_.form);
  return save_(name, picture);
}

void StyledText::appendHexadecimal(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  constexpr std::size_t kLine = 64;
  scene_.pictureData.reserve(bytes.size() * 2 + bytes.size() / kLine);
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const auto byte = static_cast<unsigned char>(bytes[i]);
    scene_.pictureData += kDigits[byte >> 4];
    scene_.pictureData += kDigits[byte & 15];
    if (i % kLine == kLine - 1) scene_.pictureData += '\n';
  }
}
