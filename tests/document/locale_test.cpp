// The toolkit sets the user's locale. A decimal comma must reach no file and confuse no reader.
#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>

#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/prefs.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Reads numbers from a file, makes new ones, and gives the bytes that are written; of the ID a part is random.
std::string writeNumbers() {
  PdfBuilder pdf = PdfBuilder::Page("0.5 0 0 .25 1234567.5 0 cm", "/Properties<</X 5 0 R>>");
  pdf.Add("[0.125 1234.5 -.75]");
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0) << vnkErrorMessage();
  DKPage* page = dkDocGetPage(doc.get(), 0);
  const double read = dkDictGetArray(dkDictGetDict(page->resources, DKN.Properties), DKN.X)->items[1].asReal();
  EXPECT_EQ(read, 1234.5);
  dkDictPut(page->dict, DKN.UserUnit, DKObj(read / 1000));
  VNKMemoryOutput out;
  DKSaveOptions options;
  options.touchInfo = false;
  options.form = DKSaveOptions::Form::Table;  // whose objects can be read here
  EXPECT_EQ(dkDocWrite(doc.get(), out, nullptr, options), 0);
  std::string bytes = out.Take();
  const std::size_t id = bytes.find("/ID[");
  bytes.erase(id, bytes.find(']', id) - id);

  Prefs prefs("TEST", 1);
  EXPECT_EQ(prefsSetUTF8(prefs, "S", "k", vnkFtoa(1234.5)), 0);
  return bytes + prefsToText(prefs);
}

}  // namespace

TEST(Locale, ADecimalCommaChangesNoByte) {
  const TempFolder folder;
  const std::string plain = writeNumbers();
  EXPECT_NE(plain.find("/UserUnit 1.2345"), std::string::npos);
  ASSERT_EQ(std::system(("localedef -i de_DE -f UTF-8 '" + folder.file("de_DE.UTF-8") + "'").c_str()), 0);
  ASSERT_EQ(setenv("LOCPATH", folder.path().c_str(), 1), 0);
  ASSERT_TRUE(std::setlocale(LC_ALL, "de_DE.UTF-8"));
  ASSERT_STREQ(std::localeconv()->decimal_point, ",");
  const std::string withComma = writeNumbers();
  std::setlocale(LC_ALL, "C");
  unsetenv("LOCPATH");
  EXPECT_EQ(withComma, plain);
}
