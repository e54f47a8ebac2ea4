#include "dkd/content/dkfunction.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkcalculator.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"

namespace {

constexpr int kDeepest = 16;
constexpr int kMostFunctions = 10000;   // within one
constexpr std::size_t kMostInputs = 8;  // a sampled function looks at 2^inputs samples

std::vector<double> numbers(const DKArray* array) {
  std::vector<double> values(dkArrayGetCount(array));
  if (values.size() > 4096) values.resize(4096);
  values.resize(dkArrayGetReals(array, values.data(), values.size()));
  return values;
}

double interpolate(double x, double fromLow, double fromHigh, double toLow, double toHigh) {
  return fromHigh == fromLow ? toLow : toLow + (x - fromLow) * (toHigh - toLow) / (fromHigh - fromLow);
}

class SampledFunction : public DKFunction {
 public:
  bool Read(const DKStream* stream, std::size_t inputs, std::size_t outputs) {
    outputs_ = outputs;
    if (inputs == 0 || inputs > kMostInputs || outputs == 0) return false;
    std::size_t total = outputs;
    for (const double each : numbers(dkDictGetArray(stream->dict, DKN.Size))) {
      if (each < 1 || each > 1 << 24) return false;
      size_.push_back(static_cast<std::size_t>(each));
      total *= size_.back();
      if (total > std::size_t{1} << 26) return false;
    }
    const std::int64_t bits = dkDictGetInt(stream->dict, DKN.BitsPerSample);
    if (size_.size() != inputs || bits < 1 || bits > 32) return false;
    encode_ = numbers(dkDictGetArray(stream->dict, DKN.Encode));
    decode_ = numbers(dkDictGetArray(stream->dict, DKN.Decode));
    if (encode_.size() != 2 * inputs) {
      encode_.clear();
      for (const std::size_t each : size_) encode_.insert(encode_.end(), {0, static_cast<double>(each - 1)});
    }
    if (decode_.size() != 2 * outputs) decode_.clear();
    DKStreamData data;
    if (dkStreamDecode(stream, data) != 0) return false;
    samples_.resize(total);
    const double largest = std::pow(2.0, static_cast<double>(bits)) - 1;
    std::uint64_t buffer = 0;
    int held = 0;
    std::size_t at = 0;
    for (float& sample : samples_) {
      for (; held < bits; held += 8)
        buffer = buffer << 8 | (at < data.bytes.size() ? static_cast<unsigned char>(data.bytes[at++]) : 0);
      held -= static_cast<int>(bits);
      sample = static_cast<float>(static_cast<double>(buffer >> held & ((std::uint64_t{1} << bits) - 1)) / largest);
    }
    return true;
  }
  std::size_t outputs() const override { return outputs_; }

 protected:
  void evaluate(const double* in, double* out) const override {
    const std::size_t count = size_.size();
    std::size_t low[kMostInputs], step[kMostInputs];
    double part[kMostInputs];
    std::size_t stride = outputs_;
    for (std::size_t i = 0; i < count; ++i) {
      const double last = static_cast<double>(size_[i] - 1);
      double x = interpolate(in[i], domain_[2 * i], domain_[2 * i + 1], encode_[2 * i], encode_[2 * i + 1]);
      x = std::clamp(x, 0.0, last);
      const double floor = std::min(std::floor(x), std::max(last - 1, 0.0));
      low[i] = static_cast<std::size_t>(floor) * stride;
      part[i] = x - floor;
      step[i] = size_[i] > 1 ? stride : 0;
      stride *= size_[i];
    }
    std::fill_n(out, outputs_, 0.0);
    for (std::size_t corner = 0; corner < std::size_t{1} << count; ++corner) {
      double weight = 1;
      std::size_t place = 0;
      for (std::size_t i = 0; i < count && weight != 0; ++i) {
        const bool high = corner >> i & 1;
        weight *= high ? part[i] : 1 - part[i];
        place += low[i] + (high ? step[i] : 0);
      }
      if (weight == 0) continue;
      for (std::size_t output = 0; output < outputs_; ++output)
        out[output] += weight * static_cast<double>(samples_[place + output]);
    }
    const std::vector<double>& to = decode_.empty() ? range_ : decode_;
    for (std::size_t output = 0; output < outputs_; ++output)
      out[output] = interpolate(out[output], 0, 1, to[2 * output], to[2 * output + 1]);
  }

 private:
  std::vector<std::size_t> size_;
  std::vector<double> encode_, decode_;
  std::vector<float> samples_;
  std::size_t outputs_ = 0;
};

class ExponentialFunction : public DKFunction {
 public:
  explicit ExponentialFunction(const DKDict* dict)
      : from_(numbers(dkDictGetArray(dict, DKN.C0))),
        to_(numbers(dkDictGetArray(dict, DKN.C1))),
        exponent_(dkDictGetReal(dict, DKN.N, 1)) {
    if (from_.empty()) from_ = {0};
    if (to_.empty()) to_ = {1};
    from_.resize(std::min({from_.size(), to_.size(), kMostFunctionOutputs}));
  }
  std::size_t outputs() const override { return from_.size(); }

 protected:
  void evaluate(const double* in, double* out) const override {
    const double x = exponent_ == 1 ? in[0] : std::pow(in[0], exponent_);
    for (std::size_t i = 0; i < from_.size(); ++i) out[i] = from_[i] + x * (to_[i] - from_[i]);
  }

 private:
  std::vector<double> from_, to_;
  double exponent_;
};

class CalculatorFunction : public DKFunction {
 public:
  explicit CalculatorFunction(std::size_t outputs) : outputs_(outputs) {}
  bool Read(const DKStream* stream) {
    DKStreamData data;
    return dkStreamDecode(stream, data) == 0 && program_.Parse(data.bytes);
  }
  std::size_t outputs() const override { return outputs_; }

 protected:
  void evaluate(const double* in, double* out) const override { program_.Run(in, domain_.size() / 2, out, outputs_); }

 private:
  DKCalculator program_;
  std::size_t outputs_;
};

// An array of functions with one output each is one function with several.
class JoinedFunction : public DKFunction {
 public:
  explicit JoinedFunction(std::vector<std::unique_ptr<DKFunction>> parts) : parts_(std::move(parts)) {}
  std::size_t outputs() const override { return parts_.size(); }
  void SetDomain(std::vector<double> domain) { domain_ = std::move(domain); }

 protected:
  void evaluate(const double* in, double* out) const override {
    double values[kMostFunctionOutputs];
    for (const auto& part : parts_) {
      part->Evaluate({in, part->inputs()}, values);
      *out++ = values[0];
    }
  }

 private:
  std::vector<std::unique_ptr<DKFunction>> parts_;
};

}  // namespace

class DKStitchedFunction : public DKFunction {
 public:
  bool Read(const DKDict* dict, int depth, int& budget) {
    bounds_ = numbers(dkDictGetArray(dict, DKN.Bounds));
    encode_ = numbers(dkDictGetArray(dict, DKN.Encode));
    const DKArray* functions = dkDictGetArray(dict, DKN.Functions);
    for (std::uint32_t i = 0; functions && i < functions->count && i < 4096; ++i) {
      parts_.push_back(load(dkArrayGet(functions, i), depth + 1, budget));
      if (!parts_.back() || parts_.back()->inputs() != 1) return false;
    }
    if (parts_.empty() || bounds_.size() + 1 < parts_.size()) return false;
    for (std::size_t i = encode_.size() / 2; i < parts_.size(); ++i) encode_.insert(encode_.end(), {0, 1});
    return true;
  }
  std::size_t outputs() const override { return parts_[0]->outputs(); }

 protected:
  void evaluate(const double* in, double* out) const override {
    std::size_t i = 0;
    while (i + 1 < parts_.size() && in[0] >= bounds_[i]) ++i;
    const double low = i == 0 ? domain_[0] : bounds_[i - 1], high = i + 1 == parts_.size() ? domain_[1] : bounds_[i];
    const double x = interpolate(in[0], low, high, encode_[2 * i], encode_[2 * i + 1]);
    double values[kMostFunctionOutputs] = {};
    parts_[i]->Evaluate({&x, 1}, values);
    std::copy_n(values, outputs(), out);
  }

 private:
  std::vector<std::unique_ptr<DKFunction>> parts_;
  std::vector<double> bounds_, encode_;
};

void DKFunction::Evaluate(std::span<const double> in, double* out) const {
  double clipped[kMostFunctionOutputs] = {};
  for (std::size_t i = 0; i < inputs() && i < kMostFunctionOutputs; ++i) {
    const double low = domain_[2 * i], high = std::max(low, domain_[2 * i + 1]);
    clipped[i] = i < in.size() ? std::clamp(in[i], low, high) : low;
    if (std::isnan(clipped[i])) clipped[i] = low;
  }
  evaluate(clipped, out);
  for (std::size_t i = 0; i < outputs() && 2 * i + 1 < range_.size(); ++i)
    out[i] = std::clamp(std::isnan(out[i]) ? 0 : out[i], range_[2 * i], std::max(range_[2 * i], range_[2 * i + 1]));
}

std::unique_ptr<DKFunction> DKFunction::Load(const DKObj& value) {
  int budget = kMostFunctions;
  return load(value, 0, budget);
}

std::unique_ptr<DKFunction> DKFunction::load(const DKObj& value, int depth, int& budget) {
  if (depth > kDeepest || --budget < 0) return nullptr;
  if (const DKArray* array = value.asArray()) {
    std::vector<std::unique_ptr<DKFunction>> parts;
    for (std::uint32_t i = 0; i < array->count && i < kMostFunctionOutputs; ++i) {
      parts.push_back(load(dkArrayGet(array, i), depth + 1, budget));
      if (!parts.back()) return nullptr;
    }
    if (parts.empty()) return nullptr;
    std::vector<double> domain = parts[0]->domain_;
    auto joined = std::make_unique<JoinedFunction>(std::move(parts));
    joined->SetDomain(std::move(domain));
    return joined;
  }
  const DKDict* dict = value.asDict();
  if (!dict) return nullptr;
  std::vector<double> domain = numbers(dkDictGetArray(dict, DKN.Domain)),
                      range = numbers(dkDictGetArray(dict, DKN.Range));
  if (domain.size() < 2) domain = {0, 1};
  domain.resize(std::min(domain.size() / 2 * 2, 2 * kMostFunctionOutputs));
  range.resize(std::min(range.size() / 2 * 2, 2 * kMostFunctionOutputs));
  std::unique_ptr<DKFunction> made;
  switch (dkDictGetInt(dict, DKN.FunctionType, -1)) {
    case 0: {
      auto sampled = std::make_unique<SampledFunction>();
      if (value.asStream() && sampled->Read(value.stream, domain.size() / 2, range.size() / 2))
        made = std::move(sampled);
      break;
    }
    case 2:
      made = std::make_unique<ExponentialFunction>(dict);
      break;
    case 3: {
      auto stitched = std::make_unique<DKStitchedFunction>();
      if (stitched->Read(dict, depth, budget)) made = std::move(stitched);
      break;
    }
    case 4: {
      auto calculated = std::make_unique<CalculatorFunction>(range.size() / 2);
      if (value.asStream() && !range.empty() && calculated->Read(value.stream)) made = std::move(calculated);
      break;
    }
    default:
      break;
  }
  if (made) {
    made->domain_ = std::move(domain);
    made->range_ = std::move(range);
  }
  return made;
}
