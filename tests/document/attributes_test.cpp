// Attributes that an edition defines for pages and areas.
#include <gtest/gtest.h>

#include "dkd/document/dkdictattributes.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocpages.h"
#include "global/ezxml.h"
#include "global/vnkerror.h"

TEST(Attributes, AreReadByTheirTypesAndGoRound) {
  const auto definition = ezxml_parse_str(
      "<Attributes><Page name='Cover'><String key='S' name='Text'>żółć</String><Boolean key='B' name='Yes'>1</Boolean>"
      "<Float key='F' name='Number'>1.5</Float><Date key='D' name='Unknown'>1</Date></Page>"
      "<Page name='Inside'><Name key='N' name='Name'>Left</Name></Page></Attributes>");
  const std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  DKDict* page = dkDocGetPage(doc.get(), 0)->dict;
  // Each call reads the page anew, so the later lists show what the page itself holds, not the
  // vector that was changed.
  const auto values = [&] {
    std::string all;
    for (const DKDictAttrib& each : dkDictGetAttribsArray(page, definition.get(), "Page"))
      all += each.label + '=' + each.value + ' ';
    return all;
  };
  EXPECT_EQ(values(), "Text=żółć Yes=True Number=1.5 ") << "what is of no known type is left out";
  std::vector<DKDictAttrib> changed = dkDictGetAttribsArray(page, definition.get(), "Page");
  // The indexes follow the order of the definition: 1 is Yes and 2 is Number. Text goes back as it
  // was read, so its letters beyond ASCII must survive the writing.
  changed[1].value = "False";
  changed[2].value = "-0.25";
  ASSERT_EQ(dkDictAttribsApply(page, "Page", changed), 0);
  EXPECT_EQ(values(), "Text=żółć Yes=False Number=-0.25 ");

  // Before this, the values were those of Cover, the first variant defined. Naming Inside makes
  // that one count, and Left is the default from its definition.
  dkDictPut(dkDictMakeDict(page, dkNameCreate("Page")), dkNameCreate("VelnoTypeName"), DKObj(dkNameCreate("Inside")));
  EXPECT_EQ(values(), "Name=Left ") << "the variant that the page has";
  EXPECT_TRUE(dkDictGetAttribsArray(page, definition.get(), "Area").empty());
  EXPECT_EQ(vnkErrorCode(), VNK_INVALID_DATA);
}
