// Lists as Word counts them: each has a number of its own, by which its items name it, and a form.
#pragma once

#include <string>
#include <vector>

#include "corvan2/doc/ditem.h"

class DocxNumbering {
 public:
  /// The list of an item, in the order of the text. It goes on with the one before when its label does.
  int Add(const ParaInfo& item);
  /// What the lists say of the indents of their items, so that these needn't.
  const DKTLParaProps& GetIndents(int list) const;
  bool empty() const { return lists_.empty(); }
  /// word/numbering.xml
  std::string Write() const;

 private:
  struct Form {
    int level = 0;
    std::string kind, text;  ///< "decimal" and "%1)"
    DKTLParaProps indents;
    bool operator==(const Form& other) const;
  };
  struct List {
    std::size_t form;
    int start;
    istr label;  ///< of its last item
  };
  static Form formOf(const ParaInfo& item, istrview before);

  std::vector<Form> forms_;
  std::vector<List> lists_;
  std::vector<int> open_;  ///< into lists_, by level; -1 for none
};
