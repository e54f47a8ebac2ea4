// PDF functions: sampled, exponential, stitched and calculated. They are read once and then only evaluated.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "dkd/object/dkobj.h"

class DKFunction {
 public:
  virtual ~DKFunction() = default;

  /// Reads a function, or an array of functions with one output each. nullptr for anything else or damaged data.
  static std::unique_ptr<DKFunction> Load(const DKObj& value);

  /// Fills `out` (outputs() values). Inputs are clipped to the domain, outputs to the range.
  void Evaluate(std::span<const double> in, double* out) const;

  std::size_t inputs() const { return domain_.size() / 2; }
  virtual std::size_t outputs() const = 0;

 protected:
  virtual void evaluate(const double* in, double* out) const = 0;
  std::vector<double> domain_, range_;

 private:
  /// `budget` is how many functions may still be read: each may name others many times.
  static std::unique_ptr<DKFunction> load(const DKObj& value, int depth, int& budget);
  friend class DKStitchedFunction;
};

constexpr std::size_t kMostFunctionOutputs = 32;
