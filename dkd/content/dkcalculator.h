// Calculator functions: a small part of PostScript, compiled to steps that cannot loop.
#pragma once

#include <string_view>
#include <vector>

class DKScanner;

class DKCalculator {
 public:
  bool Parse(std::string_view program);
  /// Whether all programs come to the same result: it only adds, multiplies and moves what is there.
  bool IsPlain(std::size_t inputs, std::size_t outputs) const;
  /// Runs with `in` on the stack and takes the topmost `outputs` values; a damaged program gives zeros.
  void Run(const double* in, std::size_t inputs, double* out, std::size_t outputs) const;

 private:
  enum Op : unsigned char {
    Push,
    JumpIfNot,
    Jump,
    Abs,
    Add,
    And,
    Atan,
    Bitshift,
    Ceiling,
    Copy,
    Cos,
    Cvi,
    Cvr,
    Div,
    Dup,
    Eq,
    Exch,
    Exp,
    False,
    Floor,
    Ge,
    Gt,
    Idiv,
    Index,
    Le,
    Ln,
    Log,
    Lt,
    Mod,
    Mul,
    Ne,
    Neg,
    Not,
    Or,
    Pop,
    Roll,
    Round,
    Sin,
    Sqrt,
    Sub,
    True,
    Truncate,
    Xor
  };
  struct Step {
    Op op;
    double value;  ///< what Push pushes, or where a jump leads
  };
  static const std::pair<std::string_view, Op> kWords[];
  bool block(DKScanner& scanner, int depth);
  std::vector<Step> steps_;
};
