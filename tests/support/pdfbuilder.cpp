/*
 * Objects are kept as texts in a list, where the place plus one is the number, and File writes
 * them one after another while noting for the table where each begins.
 */
#include "tests/support/pdfbuilder.h"

#include <cstdio>

int PdfBuilder::Add(std::string_view body) {
  objects_.emplace_back(body);
  return static_cast<int>(objects_.size());
}

int PdfBuilder::AddStream(std::string_view keys, std::string_view content) {
  return Add("<<" + std::string(keys) + "/Length " + std::to_string(content.size()) + ">>\nstream\n" +
             std::string(content) + "\nendstream");
}

PdfBuilder PdfBuilder::Page(std::string_view content, std::string_view resources) {
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
  pdf.Add("<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(resources) + ">>>>");
  pdf.AddStream("", content);
  return pdf;
}

std::string PdfBuilder::File(int startShift) const {
  std::string file = "%PDF-1.4\n", table = "0000000000 65535 f \n";
  for (std::size_t i = 0; i < objects_.size(); ++i) {
    char line[32];
    // An entry has to be 20 bytes long, with the blank before the line end. The first object
    // follows the nine bytes of the header, so it gets 0000000009.
    std::snprintf(line, sizeof line, "%010zu 00000 n \n", file.size());
    table += line;
    file += std::to_string(i + 1) + " 0 obj\n" + objects_[i] + "\nendobj\n";
  }
  const long start = static_cast<long>(file.size()) + startShift;
  // Entry 0, the head of the free list, counts too: four objects give 5.
  const std::string size = std::to_string(objects_.size() + 1);
  return file + "xref\n0 " + size + "\n" + table + "trailer\n<</Size " + size + "/Root 1 0 R>>\nstartxref\n" +
         std::to_string(start) + "\n%%EOF\n";
}
