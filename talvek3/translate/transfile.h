// Files for translators: XML, or text with marks, as a style in resources/translation or one of the user's says.
#pragma once

#include "talvek3/translate/transtext.h"

/// Whose names stand in resources/translation.
constexpr char kTransXML[] = "transXML", kTransText[] = "transText";

struct TransFile {
  std::string name;  ///< of the document, without folder
  int pageCount = 0;
  std::vector<std::string> fonts = {};  ///< families, for the text form
  // Few styles ask for these.
  std::function<Rect(int page)> getSheet = {};       ///< the medium, as the page is shown
  std::function<std::string(int page)> getUid = {};  ///< the document keeps one for the page from then on
  std::function<std::vector<std::pair<int, DKRGB>>()> getColours = {};  ///< all that the document uses, by number
};
/// Writes what dkTranslateExport has read. Returns 0 or an error code.
int transWrite(std::string_view style, const TransFile& file, const std::vector<TransStory>& stories, std::string& out);

/// Reads a file in either form; `textStyle` is that of the text form. `path` is for messages. VNK_CANCEL when
/// `progress` stops it.
int transRead(std::string_view content, std::string_view textStyle, const std::string& path,
              std::vector<TransStory>& stories, VNKProgress* progress = nullptr);

/// Both with files, and with the document's facts.
int dkTranslateWriteFile(DKDoc* doc, const std::string& documentName, std::string_view style, const TransWhat& what,
                         const std::string& path, VNKProgress& progress, int& paragraphs);
int dkTranslateReadFile(const std::string& path, std::string_view textStyle, std::vector<TransStory>& stories,
                        VNKProgress* progress = nullptr);
