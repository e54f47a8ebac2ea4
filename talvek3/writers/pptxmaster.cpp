#include "talvek3/writers/pptxmaster.h"

#include <string>

#include "talvek3/writers/officefile.h"
#include "talvek3/writers/xmltext.h"

namespace {

constexpr char kColours[] =
    "<p:clrMap bg1=\"lt1\" tx1=\"dk1\" bg2=\"lt2\" tx2=\"dk2\" accent1=\"accent1\" accent2=\"accent2\" "
    "accent3=\"accent3\" accent4=\"accent4\" accent5=\"accent5\" accent6=\"accent6\" hlink=\"hlink\" "
    "folHlink=\"folHlink\"/>";

std::string theme() {
  std::string xml =
      "<a:theme xmlns:a=\"http://schemas.openxmlformats.org/drawingml/2006/main\" name=\"Pages\"><a:themeElements>"
      "<a:clrScheme name=\"Pages\">";
  constexpr const char* kNamed[][2] = {{"dk1", "000000"},     {"lt1", "FFFFFF"},     {"dk2", "333333"},
                                       {"lt2", "EEEEEE"},     {"accent1", "3465A4"}, {"accent2", "C17D11"},
                                       {"accent3", "73D216"}, {"accent4", "75507B"}, {"accent5", "CC0000"},
                                       {"accent6", "555753"}, {"hlink", "0563C1"},   {"folHlink", "954F72"}};
  for (const auto& [name, colour] : kNamed)
    xml += std::string("<a:") + name + "><a:srgbClr val=\"" + colour + "\"/></a:" + name + ">";
  xml += "</a:clrScheme><a:fontScheme name=\"Pages\">";
  for (const char* font : {"majorFont", "minorFont"})
    xml += std::string("<a:") + font +
           "><a:latin typeface=\"Arial\"/><a:ea typeface=\"\"/><a:cs typeface=\"\"/></a:" + font + ">";
  xml += "</a:fontScheme><a:fmtScheme name=\"Pages\">";
  const std::string fill = "<a:solidFill><a:schemeClr val=\"phClr\"/></a:solidFill>";
  const std::string line = "<a:ln w=\"9525\">" + fill + "</a:ln>";
  const std::string effect = "<a:effectStyle><a:effectLst/></a:effectStyle>";
  const auto thrice = [](const std::string& each) { return each + each + each; };
  return xml + "<a:fillStyleLst>" + thrice(fill) + "</a:fillStyleLst><a:lnStyleLst>" + thrice(line) +
         "</a:lnStyleLst><a:effectStyleLst>" + thrice(effect) + "</a:effectStyleLst><a:bgFillStyleLst>" + thrice(fill) +
         "</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>";
}

void addTheme(OfficeFile& file, const std::string& master, const std::string& name) {
  file.Relate(master, "theme", "../theme/" + name);
  file.Add("ppt/theme/" + name, "application/vnd.openxmlformats-officedocument.theme+xml", kXMLStart + theme());
}

}  // namespace

void pptxAddMaster(OfficeFile& file) {
  const std::string master = "ppt/slideMasters/slideMaster1.xml", layout = "ppt/slideLayouts/slideLayout1.xml";
  const std::string name = file.Relate(master, "slideLayout", "../slideLayouts/slideLayout1.xml");
  file.Relate(layout, "slideMaster", "../slideMasters/slideMaster1.xml");
  addTheme(file, master, "theme1.xml");
  file.Add(master, std::string(kPptxTypes) + "slideMaster+xml",
           std::string(kXMLStart) + "<p:sldMaster" + kPptxSpaces + kPptxTree + "</p:spTree></p:cSld>" + kColours +
               "<p:sldLayoutIdLst><p:sldLayoutId id=\"2147483649\" r:id=\"" + name +
               "\"/></p:sldLayoutIdLst></p:sldMaster>");
  file.Add(layout, std::string(kPptxTypes) + "slideLayout+xml",
           std::string(kXMLStart) + "<p:sldLayout type=\"blank\"" + kPptxSpaces + kPptxTree +
               "</p:spTree></p:cSld></p:sldLayout>");
}

void pptxAddNotesMaster(OfficeFile& file) {
  const std::string master = "ppt/notesMasters/notesMaster1.xml";
  addTheme(file, master, "theme2.xml");
  file.Add(master, std::string(kPptxTypes) + "notesMaster+xml",
           std::string(kXMLStart) + "<p:notesMaster" + kPptxSpaces + kPptxTree + "</p:spTree></p:cSld>" + kColours +
               "</p:notesMaster>");
}
