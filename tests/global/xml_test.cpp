/*
 * Reads and writes small XML documents and compares the trees, the decoded text and the error
 * messages. A parse hands back a root even when it fails: the message then stands in root->error,
 * and an empty error means that the tree may be used. One test builds a tree, writes it to a
 * temporary folder, has xmllint judge it and reads it back, so writer and reader are held against
 * each other. The others parse strings held in tables or built in loops, the last of them made to
 * grow far beyond their own size.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "global/ezxml.h"
#include "global/ichar.h"
#include "tests/support/tempfolder.h"

namespace {

// Gives the message in place of the text when parsing failed, so a comparison that goes wrong
// shows the reason and not just an empty string.
std::string textOf(std::string_view xml) {
  const auto root = ezxml_parse_str(xml);
  return root->error.empty() ? root->text : root->error;
}

}  // namespace

TEST(Xml, TreesReadBackAsTheyWereWritten) {
  const TempFolder folder;
  // Holds markup characters, both kinds of line end and characters of two, three and four UTF-8
  // bytes. The reader turns "\r\n" into "\n", so this text comes back unchanged only if the writer
  // puts its carriage returns down in another form than the bare character.
  const std::string text = istrtoUTF8(u"<a> & \"b\"\r\n\tc\r \u00e9\u4e2d\U0001F600\U0010FFFD");
  const auto root = ezxml_new("top");
  // "second" is added before "first" but at offset 1, so the order in the written file has to come
  // from the offsets and not from the order of the calls.
  ezxml_add_child(root.get(), "second", 1)->text = text;
  ezxml* first = ezxml_add_child(root.get(), "first");
  first->attributes.push_back({"name", text});
  ezxml_add_child(first, "second")->text = "inner";
  const std::string written = ezxml_toxml(*root), path = folder.write("a.xml", written);
  // Needs xmllint on the path; without it the shell's own failure makes the result non-zero too.
  EXPECT_EQ(std::system(("xmllint --noout '" + path + "'").c_str()), 0) << written;

  const auto read = ezxml_parse_file(path);
  ASSERT_TRUE(read);
  EXPECT_EQ(read->error, "");
  ASSERT_EQ(read->children.size(), 2u);
  EXPECT_EQ(read->children[0]->name, "first") << "children stand by their offsets";
  EXPECT_EQ(read->children[1]->text, text);
  ASSERT_TRUE(ezxml_attr(ezxml_child(read.get(), "first"), "name"));
  EXPECT_EQ(*ezxml_attr(ezxml_child(read.get(), "first"), "name"), text);
  EXPECT_EQ(ezxml_toxml(*read), written) << "layout does not grow";
}

TEST(Xml, ElementsAreFoundByNameAndNumber) {
  const auto root = ezxml_parse_str("<t><r><c>1</c></r><x/><r><c>2</c><d/><c>3</c></r></t>");
  // Numbers count from 0 among elements of the same name: r 1 is the second <r>, and c 1 in it is
  // the <c> behind <d/>, which is not counted.
  EXPECT_EQ(ezxml_get(root.get(), {{"r", 1}, {"c", 1}})->text, "3");
  EXPECT_EQ(ezxml_get(root.get(), {{"r", 2}, {"c", 0}}), nullptr);
  // An <r> still follows <x/>, but the next element is sought under the same name, so there is
  // none.
  EXPECT_EQ(ezxml_next(ezxml_child(root.get(), "x")), nullptr);
  EXPECT_EQ(ezxml_attr(nullptr, "a"), nullptr);
}

TEST(Xml, TextsAndAttributesAreDecoded) {
  // References that name no valid character or lack their semicolon stay as they were written. In
  // the last case &#38; is resolved when n is declared, which leaves "[&m;]"; m is looked up when
  // n is used, so it may be declared later.
  const struct {
    const char *xml, *text;
  } cases[] = {
      {"<?xml version='1.0'?><!-- c --><a>&#65;&#x42;&#0;&#67</a>", "AB&#0;&#67"},
      {"<a>1\r\n\r\n2\r3</a>", "1\n\n2\r3"},
      {"<a>&lt;&eacute;&amp;eacute;&nothing;</a>", "<\u00e9\u00e9&nothing;"},
      {"<a>x<![CDATA[<&amp;>]]>y<b/>z</a>", "x<&amp;>yz"},
      {"<!DOCTYPE a [<!ENTITY n \"[&#38;m;]\"><!ENTITY m 'in'>]><a>&n;</a>", "[in]"},
  };
  for (const auto& c : cases) EXPECT_EQ(textOf(c.xml), c.text) << c.xml;
  // UTF-16 with its low byte first. The length, 2 bytes of mark and 8 units of 2, is given because
  // the zero bytes would end a C string early.
  EXPECT_EQ(textOf(std::string_view("\xFF\xFE<\0a\0>\0\x2d\x4e<\0/\0a\0>\0", 18)), "\u4e2d");

  // A list type such as NMTOKENS has its blanks trimmed and joined, while in other values a line
  // break becomes one blank and &#10; stays a real line break. An unquoted value reads as empty,
  // and of two attributes with one name the first counts, also before the declared default.
  const auto root = ezxml_parse_str(
      "<!DOCTYPE a [<!ATTLIST a t NMTOKENS #IMPLIED d CDATA 'by &lt;default' e (x|y) \"x\">]>"
      "<a t='  one \n two ' c='a\nb&#10;' u=plain e=\"y\" e=\"z\"/>");
  ASSERT_EQ(root->error, "");
  const std::pair<const char*, const char*> attributes[] = {
      {"t", "one two"}, {"c", "a b\n"}, {"u", ""}, {"e", "y"}, {"d", "by <default"}};
  for (const auto& [name, value] : attributes) {
    ASSERT_TRUE(ezxml_attr(root.get(), name)) << name;
    EXPECT_EQ(*ezxml_attr(root.get(), name), value) << name;
  }
  // Only ezxml_attr and its caseless sister fall back on defaults from the ATTLIST.
  EXPECT_EQ(ezxml_own_attr(root.get(), "d"), nullptr);
  EXPECT_TRUE(ezxml_attr_nocase(root.get(), "D"));
}

TEST(Xml, FaultsAreToldWithTheirLine) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "[error near line 1]: root tag missing"},
      {"<a>\n</b>", "[error near line 2]: unexpected closing tag </b>"},
      {"<a><b></b>", "[error near line 1]: unclosed tag <a>"},
      {"<a/><b/>", "[error near line 1]: markup outside of root element"},
      {"<a b='c>", "[error near line 1]: missing '"},
      {"<a b", "[error near line 1]: missing >"},
      {"<a><!-- </a>", "[error near line 1]: unclosed <!--"},
      {"<a><", "[error near line 1]: unexpected <"},
      {"<!DOCTYPE a [<!ENTITY x '&#38;y;'><!ENTITY y '&#38;x;'>]><a>&x;</a>",
       "[error near line 1]: circular entity declaration &y"},
      {"<!DOCTYPE a [<!ATTLIST a b>]><a/>", "[error near line 1]: malformed <!ATTLIST"},
      {"<!DOCTYPE a [<!ATTLIST a </b CDATA 'x'>]><a/>", "[error near line 1]: malformed <!ATTLIST"},
  };
  for (const auto& [xml, error] : cases) EXPECT_EQ(ezxml_parse_str(xml)->error, error) << xml;
}

TEST(Xml, BombsAreRefused) {
  // Each entity holds the one before it three times, so e29 would unfold to 2 * 3^29 bytes, about
  // 137 terabytes, from a document of a few kilobytes. &#38; keeps the references unresolved until
  // &e29; is used.
  std::string laughs = "<!DOCTYPE a [<!ENTITY e0 'ha'>";
  for (int i = 1; i < 30; ++i) {
    const std::string inner = "&#38;e" + std::to_string(i - 1) + ";";
    laughs += "<!ENTITY e" + std::to_string(i) + " '" + inner + inner + inner + "'>";
  }
  const auto bomb = ezxml_parse_str(laughs + "]><a>&e29;</a>");
  EXPECT_NE(bomb->error, "");
  EXPECT_LT(bomb->text.size(), 64u << 20);

  // Half a megabyte of input would ask for 100000 copies of a value of 100000 bytes, ten
  // gigabytes, if each <b/> got its own.
  std::string defaults = "<!DOCTYPE a [<!ATTLIST b x CDATA '" + std::string(100000, 'x') + "'>]><a>";
  for (int i = 0; i < 100000; ++i) defaults += "<b/>";
  EXPECT_NE(ezxml_parse_str(defaults + "</a>")->error, "");

  // The elements are not closed either, which is a fault of its own; looking for the words makes
  // sure that the depth was what stopped the parser.
  std::string deep;
  for (int i = 0; i < 1000000; ++i) deep += "<a>";
  EXPECT_NE(ezxml_parse_str(deep)->error.find("nested too deeply"), std::string::npos);
}
