/*
 * Writes objects one after another to an output, notes their places in places_, and closes the
 * file with the list of these places and a trailer. Objects go through Write, or through
 * BeginStream, the caller's bytes and EndStream; those packed into a container are only noted.
 * Finish comes last and once, and writes the list as a table or as a compressed stream. With a
 * previous list it makes an update, which leaves out the numbers not used here. Offsets count from
 * header_.
 */
#include "dkd/file/dkfileform.h"

#include <algorithm>
#include <span>

#include "dkd/file/dkfilters.h"
#include "dkd/file/dkserialiser.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"

namespace {

constexpr std::uint64_t kLargestTableOffset = 9'999'999'999;  // ten digits
constexpr std::uint32_t kFirstFree = 65535;                   // the generation of number 0

void appendDigits(std::string& text, std::uint64_t value, std::size_t count) {
  const std::string plain = std::to_string(value);
  // 1234 with a count of 10 becomes 0000001234; a longer number is not cut.
  text.append(count - std::min(count, plain.size()), '0');
  text += plain;
}

}  // namespace

DKFileForm::DKFileForm(VNKOutput& out, std::uint64_t header, std::uint32_t firstFree)
    : out_(out), header_(header), size_(std::max(firstFree, 1u)) {}

void DKFileForm::begin(DKRef ref) {
  // Noted before the head is written, so that the offset points to the object's number.
  places_.push_back({dkRefNumber(ref), 1, out_.position() - header_, dkRefGeneration(ref)});
  std::string head;
  vnkAppendInteger(head, dkRefNumber(ref));
  head += ' ';
  vnkAppendInteger(head, dkRefGeneration(ref));
  out_.Write(head += " obj\n");
}

void DKFileForm::Write(DKRef ref, std::string_view value) {
  begin(ref);
  out_.Write(value);
  out_.Write("\nendobj\n");
}

// `dict` must end with its closing brackets, which are cut off to add the length. The caller then
// writes exactly `length` bytes before EndStream.
void DKFileForm::BeginStream(DKRef ref, std::string_view dict, std::uint64_t length) {
  begin(ref);
  dict.remove_suffix(2);  // ">>"
  out_.Write(dict);
  out_.Write("/Length " + std::to_string(length) + ">>\nstream\n");
}

void DKFileForm::EndStream() {
  out_.Write("\nendstream\nendobj\n");
}

void DKFileForm::NotePacked(std::uint32_t number, std::uint32_t container, std::uint32_t index) {
  // For kind 2 the offset field holds the container's number. Such places need end.inStream, as
  // the table would print that number as an offset.
  places_.push_back({number, 2, container, index});
}

// A new file lists every number, also those that no object has.
void DKFileForm::sortPlaces(const DKFileEnd& end) {
  std::ranges::sort(places_, {}, &Place::number);
  if (end.previous) {
    if (!end.inStream) places_.insert(places_.begin(), {0, 0, 0, kFirstFree});
    return;
  }
  std::vector<Place> all;
  all.reserve(size_);
  // Places 1, 2 and 5 with a size of 7 get free ones for 0, 3, 4 and 6.
  for (const Place& place : places_) {
    while (all.size() < place.number) all.push_back({static_cast<std::uint32_t>(all.size()), 0, 0, 0});
    all.push_back(place);
  }
  while (all.size() < size_) all.push_back({static_cast<std::uint32_t>(all.size()), 0, 0, 0});
  places_ = std::move(all);
}

// Calls `visit` with the places of each run of numbers.
template <class Visit>
void DKFileForm::forEachRun(Visit visit) const {
  // The places must be sorted: 1, 2 and 5 then make two runs, 1 to 2 and 5 alone.
  for (auto first = places_.begin(); first != places_.end();) {
    auto last = first + 1;
    while (last != places_.end() && last->number == last[-1].number + 1) ++last;
    visit(std::span(first, last));
    first = last;
  }
}

// A free number names the next one.
std::string DKFileForm::listAsTable() const {
  std::vector<std::uint32_t> nextFree(places_.size());
  // Going backwards, each place learns the next free number behind it: free 0, 3 and 4 name 3, 4
  // and 0.
  for (std::size_t i = places_.size(), next = 0; i-- > 0;) {
    nextFree[i] = static_cast<std::uint32_t>(next);
    if (places_[i].kind == 0) next = places_[i].number;
  }
  std::string text = "xref\n";
  forEachRun([&](std::span<const Place> run) {
    text += std::to_string(run[0].number) + " " + std::to_string(run.size()) + "\n";
    for (const Place& place : run) {
      const bool used = place.kind != 0;
      appendDigits(text, used ? place.offset : nextFree[static_cast<std::size_t>(&place - places_.data())], 10);
      text += ' ';
      appendDigits(text, used ? place.index : place.number == 0 ? kFirstFree : 1, 5);
      text += used ? " n \n" : " f \n";
    }
  });
  return text;
}

std::string DKFileForm::listAsRows(int width) const {
  std::string rows;
  for (const Place& place : places_) {
    rows += static_cast<char>(place.kind);
    // The highest byte comes first: with a width of 4, 0x1234 becomes 00 00 12 34. The fields must
    // agree with /W in Finish.
    for (int byte = width; byte-- > 0;) rows += static_cast<char>(place.offset >> (8 * byte));
    rows += static_cast<char>(place.index >> 8);
    rows += static_cast<char>(place.index);
  }
  return rows;
}

std::string DKFileForm::trailerOf(const DKFileEnd& end) const {
  std::string text = "/Size " + std::to_string(size_) + end.keys;
  if (end.previous) text += "/Prev " + std::to_string(end.previous);
  if (end.id.empty()) return text;
  std::string now(16, '\0');
  vnkRandomBytes(now.data(), now.size());
  text += "/ID[";
  dkAppendString(text, end.id, true);
  dkAppendString(text, now, true);
  return text += ']';
}

int DKFileForm::Finish(const DKFileEnd& end) {
  const std::uint64_t start = out_.position() - header_;
  if (!end.inStream) {
    if (start > kLargestTableOffset) return vnkErrorSet(VNK_LIMIT, "The file is too large for a cross-reference table");
    sortPlaces(end);
    out_.Write(listAsTable() + "trailer\n<<" + trailerOf(end) + ">>\n");
  } else {
    const std::uint32_t number = NewNumber();
    // The stream lists itself, so its place must be there before the rows are made. BeginStream
    // notes it once more, but by then the rows are done.
    places_.push_back({number, 1, start, 0});
    sortPlaces(end);
    // `start` lies behind all objects written and so is the largest offset; container numbers have
    // 32 bits and fit into 4 bytes.
    const int width = start > 0xFFFFFFFF ? 8 : 4;
    std::string dict = "<</Type/XRef/W[1 " + std::to_string(width) + " 2]";
    // A new file lists all numbers from 0 on and needs no /Index.
    if (end.previous) {
      dict += "/Index[";
      forEachRun([&](std::span<const Place> run) {
        dict += std::to_string(run[0].number) + " " + std::to_string(run.size()) + " ";
      });
      dict += ']';
    }
    const std::string rows = dkFlateEncode(listAsRows(width));
    BeginStream(dkRefMake(number, 0), dict + trailerOf(end) + "/Filter/FlateDecode>>", rows.size());
    out_.Write(rows);
    EndStream();
  }
  out_.Write("startxref\n" + std::to_string(start) + "\n%%EOF\n");
  return out_.error();
}
