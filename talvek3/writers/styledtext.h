// What texts with markup have in common, whether they flow or keep their places: a style, its macros, the markup of
// letters, and pictures.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "talvek3/macros/lookup.h"
#include "talvek3/macros/outputmap.h"
#include "talvek3/macros/srep.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/writers/exportencodings.h"
#include "talvek3/writers/exportscene.h"
#include "talvek3/writers/styledwriter.h"

class VNKProgress;

/// Markup for pictures that have their captions with them; without it these are paragraphs below.
constexpr std::string_view kCaptionedPicture = "CAPTIONED PIC";

class StyledText {
 public:
  StyledText(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
             VNKProgress& progress, const ExportSavePicture& save);
  StyledText(const StyledText&) = delete;
  StyledText& operator=(const StyledText&) = delete;
  virtual ~StyledText() = default;

  /// Makes the whole text in a style. Returns 0 or an error code.
  int Run(std::string_view name, std::string& text);

 protected:
  virtual void writeBody() = 0;
  virtual void writeRunningHeads() {}             ///< for the head of the document
  virtual void writeReference(const TextRun&) {}  ///< to a note
  /// Items of a kind ("Headline", "Byline", "Text" ...) that were not written yet: one, or all.
  virtual int writeEntity(std::string_view, bool, std::string&) { return 0; }
  /// Lets schemes name a kind; macros that have this name already stay what they are.
  void addEntityMacros(const std::string& entity);

  // ---- Markup. A fault in a style ends the export.
  std::string expanded(const std::string& text);
  void put(const std::string& text, bool forced = false) {
    const std::string full = expanded(text);
    if (scene_.writesSections || forced) out_ += full;
  }
  void putStart(const VNKMarkup& markup) { put(markup.start, markup.forced); }
  void putEnd(const VNKMarkup& markup) { put(markup.end, markup.forced); }
  void putLineBreak() { out_ += expanded(*lineBreak_); }
  void putText(istrview text) { map_.Append(out_, text, scene_.form); }
  void putTargets(const DItem& item, const char* kind = "Dest");

  // ---- Letters
  /// The markup of the last ones stays open until the section ends that they stand in.
  void writeRuns(const ParaInfo& para);
  /// Those from `first` to before `end`, counted over all runs.
  void writeLetters(const ParaInfo& para, std::size_t first, std::size_t end);

  /// Ends all but the outermost `depth` markups of letters.
  void closeMarkup(std::size_t depth);
  /// A section ends here, and the markup of letters with it, unless "RESET ON" of the style says that it goes on.
  void endLetters(std::string_view section) {
    if (style_.IsOn("RESET ON", section, true)) closeMarkup(0);
  }

  // ---- Pictures
  void writePicture(const DItem& item, const char* section);
  /// For markup that holds them, between its start and its end.
  virtual void writeCaptions(const DItem& /*picture*/) {}
  /// Writes a section around a picture that is there already.
  void putPicture(const DItem& item, const char* section, const ExportPicture& picture);
  void fail(int error) {
    if (error && !error_) error_ = error;
  }

  const VNKContent& content_;
  const ExportSettings& settings_;
  VNKProgress& progress_;
  VNKStyle style_;
  ExportScene scene_;
  std::string out_;
  std::string pageHead_, pageFoot_;  ///< files that people chose to stand at the head and the foot of each web page
  const std::string* lineBreak_ = nullptr;
  bool allLooks_ = false;  ///< letters tell all of their look, not only what differs from their paragraph
  int error_ = 0;

 private:
  /// Markup that is open around letters.
  struct OpenMarkup {
    const char* section;
    int value;  ///< a link or a look: another one begins anew
    int nesting;
    std::string start, end;
  };

  /// What the head of the document sets, what it says, and what ends it, with all between in their order.
  void writeDocument();
  std::string readPageFile(bool wanted, const std::string& file);
  const ExportEncoding* encoding() const;
  void encode();
  int writeInfoTable(const std::string& kind, std::string& out);
  int writeBodyTag(std::string& out) const;
  void writeText(istrview text);
  bool isNote(const TextRun& run) const;
  void beginField(const TextRun& run);
  void endField(const TextRun& run);
  const VNKMarkup& fieldMarkup(const TextRun& run) const;
  std::size_t countHighlighted(istrview text) const;
  void changeMarkup(const TextRun& run);
  std::vector<OpenMarkup> markupOf(const TextRun& run);
  void addLink(std::vector<OpenMarkup>& markup, int link);
  void addBand(std::vector<OpenMarkup>& markup, double size, double usual);
  std::size_t beginPart(const TextRun& run, istrview text);
  int bandOf(double size) const;
  int savePicture(const DItem& item, const ExportPicture& picture);
  void appendHexadecimal(std::string_view bytes);

  void writeStyleSheet();
  int writeInfoRows(const std::string& kind, const std::string& row, std::string& out);

  const ExportSavePicture& save_;
  const std::string path_;  ///< of the file that is written
  Srep macros_;
  OutputMap map_;
  Lookup bylines_;
  std::vector<OpenMarkup> open_;
  double bandSize_ = 0;  ///< by which letters belong to a band
  bool inWord_ = false;  ///< the last letter was no blank
};
