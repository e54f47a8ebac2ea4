/*
 * Builds small number trees and name trees in an empty document and checks how they are searched,
 * changed and listed. Tree holds the document, and all nodes, arrays and strings come from that
 * document's pool, so they are used only while the Tree lives. Tests make leaves with their
 * limits, hang them under a root as Kids and then ask the root, so that each search has to find
 * its way down.
 */
#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"

namespace {

struct Tree {
  // Must stay above root, whose initializer already uses the document.
  std::unique_ptr<DKDoc> doc = dkDocCreate(10, 10);
  DKDict* root = dkDictCreate(doc.get(), doc->pool);

  DKDict* Leaf(DKName key, const std::vector<DKObj>& items, const std::vector<DKObj>& limits) {
    DKDict* node = dkDictCreate(doc.get(), doc->pool);
    dkDictPut(node, key, DKObj(Array(items)));
    if (!limits.empty()) dkDictPut(node, DKN.Limits, DKObj(Array(limits)));
    return node;
  }
  DKArray* Array(const std::vector<DKObj>& items) {
    DKArray* array = dkArrayCreate(doc.get(), doc->pool);
    for (const DKObj& item : items) dkArrayAppend(array, item);
    return array;
  }
  DKObj Text(std::string_view text) { return DKObj(dkStringCreate(doc->pool, text)); }
};

}  // namespace

TEST(NumTree, FindsTheKeyOrTheNextLowerOneInEveryKid) {
  Tree t;
  DKDict* low = t.Leaf(DKN.Nums, {DKObj(0), DKObj(100), DKObj(5), DKObj(105)}, {DKObj(0), DKObj(5)});
  DKDict* middle = t.Leaf(DKN.Nums, {DKObj(10), DKObj(110)}, {DKObj(10), DKObj(10)});
  DKDict* high = t.Leaf(DKN.Nums, {DKObj(20), DKObj(120)}, {DKObj(20), DKObj(20)});
  // The root is also its own kid, so a search or a listing that followed every kid blindly would
  // not end.
  dkDictPut(t.root, DKN.Kids, DKObj(t.Array({DKObj(low), DKObj(middle), DKObj(high), DKObj(t.root)})));
  // 7 lies between the leaf that ends at 5 and the one that begins at 10, so it gets key 5 with
  // value 105. dkNumTreeGet accepts only the exact key and returns null for 7.
  for (const auto& [key, expected] : {std::pair{0, 0}, {4, 0}, {7, 5}, {10, 10}, {19, 10}, {99, 20}}) {
    DKNumTreeEntry entry;
    ASSERT_TRUE(dkNumTreeFindLower(t.root, key, entry)) << key;
    EXPECT_EQ(entry.key, expected) << key;
    EXPECT_EQ(entry.value.asInt(), expected + 100) << key;
    EXPECT_EQ(dkNumTreeGet(t.root, key).isNull(), key != expected) << key;
  }
  DKNumTreeEntry none;
  EXPECT_FALSE(dkNumTreeFindLower(t.root, -1, none));
  EXPECT_EQ(dkNumTreeRead(t.root).size(), 4u);
}

TEST(NumTree, EntriesAreSetInOrderAndLimitsFollow) {
  Tree t;
  // The second 5 replaces the first, which leaves three entries.
  for (const int key : {10, 5, 7, 5}) dkNumTreePut(t.root, key, DKObj(key * 2));
  EXPECT_EQ(dkNumTreeRead(t.root).size(), 3u);
  DKDict* leaf = t.Leaf(DKN.Nums, {DKObj(1), DKObj(2)}, {DKObj(1), DKObj(1)});
  DKDict* tree = t.Leaf(DKN.Kids, {DKObj(leaf)}, {});
  dkNumTreePut(tree, 9, DKObj(18));
  // The leaf's limits were 1 to 1; putting 9 into it must raise the upper one, or a later search
  // would pass the leaf by.
  EXPECT_EQ(dkArrayGet(dkDictGetArray(leaf, DKN.Limits), 1).asInt(), 9);
  EXPECT_FALSE(dkDictFind(tree, DKN.Limits)) << "a root has none";
  EXPECT_EQ(dkNumTreeGet(tree, 9).asInt(), 18);
  EXPECT_TRUE(dkNumTreeRemove(tree, 1));
  EXPECT_FALSE(dkNumTreeRemove(tree, 1));
  EXPECT_TRUE(dkNumTreeGet(tree, 1).isNull());
}

TEST(NumTree, NamesAreComparedWhole) {
  Tree t;
  DKDict* leaf = t.Leaf(DKN.Names, {t.Text("ab"), DKObj(1), t.Text("abc"), DKObj(2)}, {t.Text("ab"), t.Text("abc")});
  dkDictPut(t.root, DKN.Kids, DKObj(t.Array({DKObj(leaf)})));
  EXPECT_EQ(dkNameTreeGet(t.root, "ab").asInt(), 1);
  EXPECT_EQ(dkNameTreeGet(t.root, "abc").asInt(), 2);
  // "a" sorts before the leaf's limits, "abcd" and "z" after them, and "abb" between its two
  // names.
  for (const char* missing : {"a", "abb", "abcd", "z"}) EXPECT_TRUE(dkNameTreeGet(t.root, missing).isNull()) << missing;
}
