// Writes page objects as content operators.
//
// The writer knows which state the operators written so far have set, and only writes what an object needs otherwise.
// All points are in page space, so the matrix changes only around images, forms and lines with a flattened pen.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "dkd/content/dkmarks.h"

class DKContentWriter {
 public:
  /// Resources that the objects name go into `resources`, under the names that they have in `old` when they stand
  /// there. `decimals` is for points.
  DKContentWriter(DKDoc* doc, const DKDict* old, DKDict* resources, int decimals);

  /// The layout of the texts is written too, for the page of this number, which counts from 1.
  void KeepLayout(int pageNumber) { pageNumber_ = pageNumber; }

  void Write(const DKGroup* page);
  /// The content of a form; `toForm` leads from page space to the form's own.
  void WriteForm(const DKGroup* form, const DKMatrix& toForm);
  std::string Take() { return std::move(out_); }

 private:
  /// What the operators have set. Widths and dashes are those that were written.
  struct State {
    DKColour fill, stroke;
    double lineWidth = 1, miterLimit = 10, flatness = 0;
    int lineCap = 0, lineJoin = 0;
    std::vector<double> dash;  ///< the phase stands last
    DKName intent = nullptr;
    const DKDict* ext = nullptr;
    DKName extName = nullptr;  ///< the last one written

    DKName font = nullptr;
    double fontSize = 0, charSpace = 0, wordSpace = 0, scale = 100, leading = 0, rise = 0;
    int mode = 0;
  };

  void children(const DKGroup* group);
  void write(const DKPathObject* object);
  void write(const DKText* object);
  std::string textPoints(const DKText* text);
  void write(const DKImage* object);
  void inlineImage(const DKImage* object);
  void write(const DKShadingObject* object);
  void write(const DKMark* object);
  void markProperties(DKName tag, const DKObj& properties);
  void selectGroup(const DKGroup* group);
  void write(const DKGroup* group);
  void clipGroup(const DKGroup* group);
  void form(const DKGroup* group);

  void appendPath(const DKPath& path, const DKMatrix* toPen = nullptr);
  void syncCommon(const DKGState& wanted);
  void syncFill(const DKGState& wanted) { colour(state_.fill, wanted.fill, false); }
  /// `scale` brings the line's width from its own space to the one that holds.
  void syncStroke(const DKGState& wanted, double scale);
  /// Of a DKText or a DKTextState, which have the same fields.
  template <class Text>
  void syncText(const Text& wanted);
  void syncExt(const DKGState& wanted);
  void colour(DKColour& current, const DKColour& wanted, bool stroke);
  const DKDict* movedMask(const DKGState& wanted);
  void save();
  void restore();
  void endText();

  void number(double value, int decimals);
  void setting(double& current, double value, int decimals, std::string_view operation);
  void setting(int& current, int value, std::string_view operation);
  void point(Point p);
  void matrix(const DKMatrix& m);
  void word(std::string_view text);
  void name(DKName name);

  /// The name of an object in the new resources, where it is put when it does not stand there yet.
  DKName resource(DKName category, const DKObj& object, std::string_view prefix);
  DKName addResource(DKName category, DKName usual, const DKObj& object, std::string_view prefix);

  DKDoc* doc_;
  const DKDict* old_;
  DKDict* resources_;
  int decimals_;
  std::string out_;
  State state_;
  std::vector<State> saved_;
  bool inText_ = false, inForm_ = false;
  int openMarks_ = 0;
  int pageNumber_ = 0;
  DKMarked said_;

  struct Known {
    DKName name = nullptr;
    bool used = false;
  };
  std::unordered_map<DKName, std::unordered_map<std::uint64_t, Known>> known_;  ///< by category and identity
  std::map<std::string, Known> knownStates_;                                    ///< ExtGStates by their text
};
