// Lists as office programs count them: each has a number of its own, by which its items name it, and a form.
#pragma once

#include <string>
#include <vector>

#include "corvan2/doc/items/ditem.h"

class DocxNumbering {
 public:
  /// The list of an item, in the order of the text. It goes on with the one before when its label does; clauses such as
  /// "2.1" belong to the list that has "2.". `tight`: its label leaves no room before its text, in the font that it
  /// gets.
  int Add(const ParaInfo& item, bool tight = false);
  /// Where the texts of its items begin, which this one of them needn't say.
  double GetStart(int list, const ParaInfo& item) const;
  bool empty() const { return lists_.empty(); }
  /// word/numbering.xml
  std::string Write() const;
  /// The same for Rich Text: its table of lists, and the one by whose numbers items name them.
  std::string WriteRichText() const;

 private:
  struct Form {
    int level = 0;
    std::string kind, text;      ///< "decimal" and "%1)"
    int start = 0, hanging = 0;  ///< in points: where lines begin, and how far before that the label
    bool tight = false;          ///< a tab behind a label would push its text to any stop
    bool operator==(const Form&) const = default;
  };
  struct Clauses {  ///< below the items of a list
    Form form;
    std::vector<int> last = {};  ///< the parts of the last one below this item
  };
  struct List {
    std::size_t form;
    int start;
    istr label;                       ///< of its last item
    std::vector<Clauses> below = {};  ///< by level
  };
  static Form formOf(const ParaInfo& item, istrview before, bool tight = false);
  static std::string writeLevel(const Form& form);
  int addClause(const ParaInfo& item, const std::vector<int>& parts, bool tight);
  int addList(const Form& form, int start, istrview label);

  std::vector<Form> forms_;
  std::vector<List> lists_;
  std::vector<int> open_;  ///< into lists_, by level; -1 for none
};
