/*
 * Compiles a calculator function into a flat list of steps and runs it on a small stack of
 * doubles. Parse has to succeed first; it fills steps_, which IsPlain and Run only read. Nested
 * blocks become jumps to absolute places in that list, so Run needs no recursion. IsPlain follows
 * the height of the stack without computing, while Run does the arithmetic and gives up at a step
 * that the stack cannot serve. Truth values are the numbers 1 and 0, as the stack has no types.
 */
#include "dkd/content/dkcalculator.h"

#include <algorithm>
#include <cmath>

#include "dkd/file/dkscan.h"

namespace {
constexpr std::size_t kStack = 100, kMostSteps = 100000;
// Each inner block is a recursive call of block, so this bounds the call stack: levels 0 to 63 are
// read, and a block at level 64 fails.
constexpr int kDeepest = 64;
constexpr double kDegrees = 57.29577951308232;

// Operators on whole numbers go through here. The limit keeps the cast within a 32-bit long,
// beyond which it would be undefined; larger values become 0, and so does NaN, which fails the
// comparison. 3.9 gives 3 and -3.9 gives -3.
long toInt(double value) {
  return std::fabs(value) < 2e9 ? static_cast<long>(value) : 0;
}
}  // namespace

const std::pair<std::string_view, DKCalculator::Op> DKCalculator::kWords[] = {{"abs", Abs},
                                                                              {"add", Add},
                                                                              {"and", And},
                                                                              {"atan", Atan},
                                                                              {"bitshift", Bitshift},
                                                                              {"ceiling", Ceiling},
                                                                              {"copy", Copy},
                                                                              {"cos", Cos},
                                                                              {"cvi", Cvi},
                                                                              {"cvr", Cvr},
                                                                              {"div", Div},
                                                                              {"dup", Dup},
                                                                              {"eq", Eq},
                                                                              {"exch", Exch},
                                                                              {"exp", Exp},
                                                                              {"false", False},
                                                                              {"floor", Floor},
                                                                              {"ge", Ge},
                                                                              {"gt", Gt},
                                                                              {"idiv", Idiv},
                                                                              {"index", Index},
                                                                              {"le", Le},
                                                                              {"ln", Ln},
                                                                              {"log", Log},
                                                                              {"lt", Lt},
                                                                              {"mod", Mod},
                                                                              {"mul", Mul},
                                                                              {"ne", Ne},
                                                                              {"neg", Neg},
                                                                              {"not", Not},
                                                                              {"or", Or},
                                                                              {"pop", Pop},
                                                                              {"roll", Roll},
                                                                              {"round", Round},
                                                                              {"sin", Sin},
                                                                              {"sqrt", Sqrt},
                                                                              {"sub", Sub},
                                                                              {"true", True},
                                                                              {"truncate", Truncate},
                                                                              {"xor", Xor}};

// What follows the closing brace is not looked at. On failure steps_ keeps what was read so far,
// so the result has to be checked before running.
bool DKCalculator::Parse(std::string_view program) {
  DKScanner scanner(program);
  return scanner.Accept("{") && block(scanner, 0);
}

// Reads up to the closing brace. A block in braces stands before the `if` or `ifelse` that runs it, so its steps are
// written with a jump in front, whose meaning is known only then.
bool DKCalculator::block(DKScanner& scanner, int depth) {
  DKObj token;
  std::size_t first = 0, second = 0;  // the jumps in front of the last two inner blocks
  int blocks = 0;
  while (depth < kDeepest && steps_.size() < kMostSteps && scanner.Value(token, false)) {
    if (token.isNumber()) {
      steps_.push_back({Push, token.asReal()});
      continue;
    }
    if (token.type == DKType::Bool) {
      steps_.push_back({token.boolean ? True : False, 0});
      continue;
    }
    if (token.type != DKType::Word) return false;
    const std::string_view word = token.name->view();
    if (word == "}") return true;
    if (word == "{") {
      first = second;
      second = steps_.size();
      ++blocks;
      steps_.push_back({JumpIfNot, 0});
      if (!block(scanner, depth + 1)) return false;
    } else if (word == "if") {
      if (blocks != 1) return false;
      // steps_.size() is the place of the step that comes next, so a 0 on the stack skips the
      // whole block.
      steps_[second].value = static_cast<double>(steps_.size());
      blocks = 0;
    } else if (word == "ifelse") {
      if (blocks != 2) return false;
      // For {1 {2} {3} ifelse} the steps are Push 1, JumpIfNot, Push 2, JumpIfNot, Push 3, with
      // first at 1 and second at 3. The first jump is sent to 4, where the other block begins; the
      // second becomes a plain Jump to 5, by which the first block skips the other.
      steps_[first].value = static_cast<double>(second + 1);
      steps_[second] = {Jump, static_cast<double>(steps_.size())};
      blocks = 0;
    } else {
      const auto found =
          std::find_if(std::begin(kWords), std::end(kWords), [&](const auto& each) { return each.first == word; });
      if (found == std::end(kWords)) return false;
      steps_.push_back({found->second, 0});
    }
  }
  return false;
}

// Programs differ in what they make of whole numbers, of angles and roots, and of all that has no result. A count or a
// place has to stand right before the operator that takes it, so that the stack is known at each step.
bool DKCalculator::IsPlain(std::size_t inputs, std::size_t outputs) const {
  constexpr double kLargest = 1e4;
  std::size_t top = inputs;
  std::vector<double> counts;  // the numbers that were pushed last
  for (const Step& step : steps_) {
    // needed is the height a step asks for, left is what it puts in place of those values. With
    // one input, dup goes from 1 to 2 and mul back to 1, so {dup mul} is plain for one output.
    std::size_t needed = 0, left = 0;
    const auto count = [&](std::size_t fromTop) {
      // A count that is not among the numbers just pushed is taken as kStack, so copy would ask
      // for 101 values and normally fails the test of the height below.
      return fromTop < counts.size() ? static_cast<std::size_t>(std::max(counts[counts.size() - 1 - fromTop], 0.0))
                                     : kStack;
    };
    switch (step.op) {
      case Push:
        if (std::fabs(step.value) > kLargest) return false;
        left = 1;
        break;
      case Abs:
      case Cvr:
      case Neg:
        needed = left = 1;
        break;
      case Add:
      case Mul:
      case Sub:
        needed = 2;
        left = 1;
        break;
      case Dup:
        needed = 1;
        left = 2;
        break;
      case Exch:
        needed = left = 2;
        break;
      case Pop:
        needed = 1;
        break;
      case Copy:
        needed = count(0) + 1;
        left = 2 * count(0);
        break;
      case Index:
        needed = left = count(0) + 2;
        break;
      case Roll:
        // The count stands below the distance, hence count(1): 3 1 roll needs 5 values and leaves
        // 3.
        needed = count(1) + 2;
        left = count(1);
        break;
      default:
        // Jumps end up here as well, since the height behind them could depend on the values.
        return false;
    }
    if (needed > top) return false;
    top = top - needed + left;
    // After any other operator the numbers pushed before may have moved or been used, so they no
    // longer tell a count.
    if (step.op == Push)
      counts.push_back(step.value);
    else
      counts.clear();
  }
  return top == outputs;
}

void DKCalculator::Run(const double* in, std::size_t inputs, double* out, std::size_t outputs) const {
  double stack[kStack + 2] = {};
  std::size_t top = std::min(inputs, kStack);
  std::copy_n(in, top, stack);
  // Zeros are written first, so each early return below leaves them as the result.
  std::fill_n(out, outputs, 0.0);
  for (std::size_t at = 0; at < steps_.size();) {
    const Step step = steps_[at++];
    const auto need = [&](std::size_t count) { return top >= count; };
    const auto a = [&]() -> double& { return stack[top - 1]; };  // the topmost value
    const auto b = [&]() -> double& { return stack[top - 2]; };  // the one below
    // The caller works out the value before top drops, so both operands are still in place.
    const auto binary = [&](double value) {
      --top;
      a() = value;
    };
    if (step.op == Push || step.op == True || step.op == False) {
      if (top >= kStack) return;
      stack[top++] = step.op == Push ? step.value : step.op == True;
      continue;
    }
    if (step.op == Jump) {
      at = static_cast<std::size_t>(step.value);
      continue;
    }
    if (!need(1)) return;
    switch (step.op) {
      case JumpIfNot:
        if (stack[--top] == 0) at = static_cast<std::size_t>(step.value);
        continue;
      case Abs:
        a() = std::fabs(a());
        continue;
      case Ceiling:
        a() = std::ceil(a());
        continue;
      case Cos:
        a() = std::cos(a() / kDegrees);
        continue;
      case Cvi:
      case Truncate:
        a() = std::trunc(a());
        continue;
      case Cvr:
        continue;
      case Floor:
        a() = std::floor(a());
        continue;
      case Ln:
        a() = a() > 0 ? std::log(a()) : 0;
        continue;
      case Log:
        a() = a() > 0 ? std::log10(a()) : 0;
        continue;
      case Neg:
        a() = -a();
        continue;
      case Not:
        // 0 and 1 are taken as truth values and swapped; other numbers have their bits turned, so
        // 5 becomes -6.
        a() = a() == 0 || a() == 1 ? a() == 0 : static_cast<double>(~toInt(a()));
        continue;
      case Pop:
        --top;
        continue;
      case Round:
        // Halves go up, also below zero: -2.5 becomes -2, where std::round would give -3.
        a() = std::floor(a() + 0.5);
        continue;
      case Sin:
        a() = std::sin(a() / kDegrees);
        continue;
      case Sqrt:
        a() = a() > 0 ? std::sqrt(a()) : 0;
        continue;
      case Dup:
        if (top >= kStack) return;
        stack[top] = a();
        ++top;
        continue;
      case Copy: {
        const long count = toInt(stack[--top]);
        if (count < 0 || static_cast<std::size_t>(count) > top || top + static_cast<std::size_t>(count) > kStack)
          return;
        std::copy_n(stack + top - count, count, stack + top);
        top += static_cast<std::size_t>(count);
        continue;
      }
      case Index: {
        const long place = toInt(a());
        // The place counts from the value under it: with 5 7 1 on the stack top is 3, and
        // stack[0], the 5, replaces the 1.
        if (place < 0 || static_cast<std::size_t>(place) + 2 > top) return;
        a() = stack[top - 2 - static_cast<std::size_t>(place)];
        continue;
      }
      default:
        break;
    }
    if (!need(2)) return;
    switch (step.op) {
      case Add:
        binary(b() + a());
        break;
      case Sub:
        binary(b() - a());
        break;
      case Mul:
        binary(b() * a());
        break;
      case Div:
        binary(a() == 0 ? 0 : b() / a());
        break;
      case Idiv:
        // The divisor is tested as a whole number, for 0.5 would become 0 and divide by zero.
        binary(toInt(a()) == 0 ? 0 : static_cast<double>(toInt(b()) / toInt(a())));
        break;
      case Mod:
        binary(toInt(a()) == 0 ? 0 : static_cast<double>(toInt(b()) % toInt(a())));
        break;
      case Exp:
        binary(std::pow(b(), a()));
        break;
      case Atan: {
        // atan2 gives -180 to 180 degrees; negative angles are moved up by a full turn, so -1 0
        // atan gives 270.
        const double angle = std::atan2(b(), a()) * kDegrees;
        binary(angle < 0 ? angle + 360 : angle);
        break;
      }
      case And:
        binary(static_cast<double>(toInt(b()) & toInt(a())));
        break;
      case Or:
        binary(static_cast<double>(toInt(b()) | toInt(a())));
        break;
      case Xor:
        binary(static_cast<double>(toInt(b()) ^ toInt(a())));
        break;
      case Bitshift: {
        const long shift = toInt(a());
        // The sign tells the direction: 7 3 bitshift gives 56 and 142 -3 bitshift gives 17. Shifts
        // by more than 31 places give 0.
        binary(std::abs(shift) > 31
                   ? 0
                   : static_cast<double>(shift >= 0 ? toInt(b()) * (1L << shift) : toInt(b()) >> -shift));
        break;
      }
      case Eq:
        binary(b() == a());
        break;
      case Ne:
        binary(b() != a());
        break;
      case Gt:
        binary(b() > a());
        break;
      case Ge:
        binary(b() >= a());
        break;
      case Lt:
        binary(b() < a());
        break;
      case Le:
        binary(b() <= a());
        break;
      case Exch:
        std::swap(a(), b());
        break;
      case Roll: {
        const long by = toInt(stack[--top]), count = toInt(stack[--top]);
        if (count < 0 || static_cast<std::size_t>(count) > top) return;
        // The distance is brought into 0 to count - 1, also when negative: with a b c, 3 1 roll
        // gives c a b, while 3 -1 roll is taken as 2 and gives b c a. One value needs no turning,
        // and a count of 0 must not reach the remainder.
        if (count > 1) std::rotate(stack + top - count, stack + top - ((by % count + count) % count), stack + top);
        break;
      }
      default:
        return;
    }
  }
  // A program that leaves too few values fills the last places: two values for three outputs go to
  // out[1] and out[2], and out[0] stays 0.
  const std::size_t taken = std::min(top, outputs);
  std::copy_n(stack + top - taken, taken, out + outputs - taken);
}
