#include "dkd/save/dkappend.h"

#include <algorithm>
#include <map>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnknumbers.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr std::uint64_t kPiece = std::uint64_t{1} << 20;

class Addition {
 public:
  Addition(DKDoc* doc, VNKOutput& out, VNKProgress* progress) : doc_(doc), out_(out), progress_(progress) {
    writer_.security = doc->security.get();
  }

  int Run(const std::vector<DKRef>& changed) {
    if (const int error = CopyFile()) return error;
    for (const DKRef ref : changed) Add(ref);
    AddParts(DKObj(doc_->xref.trailer));  // the document information may be new
    while (!open_.empty()) {
      const DKRef ref = open_.back();
      open_.pop_back();
      if (progress_ && progress_->Poll()) return VNK_CANCEL;
      if (const int error = WriteObject(ref)) return error;
    }
    doc_->xref.inStream ? WriteXRefStream() : WriteXRefTable();
    return out_.error();
  }

 private:
  int CopyFile() {
    const std::uint64_t size = doc_->source->size();
    for (std::uint64_t at = 0; at < size; at += kPiece) {
      const std::uint64_t length = std::min(kPiece, size - at);
      const unsigned char* data = doc_->source->Data(at, length);
      if (!data) return vnkErrorSet(VNK_READ_FAILED, "Cannot read '%s'", doc_->path.c_str());
      out_.Write(data, length);
      if (progress_ && progress_->Poll()) return VNK_CANCEL;
    }
    out_.Put('\n');
    return out_.error();
  }

  std::uint64_t Place() const { return out_.position() - doc_->headerOffset; }

  void Add(DKRef ref) {
    if (dkRefNumber(ref) != 0 && places_.emplace(dkRefNumber(ref), 0).second) open_.push_back(ref);
  }

  // Objects that the file has stay there, unless they are among the changed ones.
  void AddNew(const DKObj& value) {
    DKRef ref = value.type == DKType::Ref ? value.ref : 0;
    if (const DKArray* array = value.asArray()) ref = array->ref;
    if (const DKDict* dict = value.asDict()) ref = dict->ref;
    if (ref == 0) return AddParts(value);
    const std::uint32_t number = dkRefNumber(ref);
    if (number < doc_->xref.entries.size() && doc_->xref.entries[number].kind == DKXRefEntry::Made) Add(ref);
  }

  void AddParts(const DKObj& value) {
    if (const DKArray* array = value.asArray()) {
      for (const DKObj& item : *array) AddNew(item);
    } else if (const DKDict* dict = value.asDict()) {
      for (const DKDictEntry& entry : *dict) AddNew(entry.value);
    }
  }

  int WriteObject(DKRef ref) {
    const DKObj value = dkDocGetObj(doc_, ref);
    AddParts(value);
    places_[dkRefNumber(ref)] = Place();
    writer_.ref = ref;
    std::string text;
    AppendHead(text, dkRefNumber(ref));
    if (const DKStream* stream = value.asStream()) {
      std::string bytes;
      if (const int error = dkStreamGetRaw(stream, bytes)) return error;
      if (doc_->security) dkSecurityEncryptStream(*doc_->security, ref, stream->dict, bytes);
      writer_.AppendDict(text, stream->dict, DKN.Length);
      text.resize(text.size() - 2);
      AppendStream(text, bytes);
    } else {
      writer_.Append(text, value);
    }
    out_.Write(text + "\nendobj\n");
    return out_.error();
  }

  void AppendHead(std::string& text, std::uint32_t number) const {
    vnkAppendInteger(text, number);
    text += ' ';
    vnkAppendInteger(text, Generation(number));
    text += " obj\n";
  }

  // What follows the other entries of the dictionary.
  static void AppendStream(std::string& text, std::string_view bytes) {
    text += "/Length ";
    vnkAppendInteger(text, static_cast<std::int64_t>(bytes.size()));
    text.append(">>\nstream\n").append(bytes).append("\nendstream");
  }

  std::uint32_t Generation(std::uint32_t number) const {
    return number < doc_->xref.entries.size() ? doc_->xref.entries[number].generation : 0;
  }

  void AppendTrailerKeys(std::string& text, std::size_t size) const {
    text += "/Size " + std::to_string(size) + "/Prev " + std::to_string(doc_->xref.start);
    DKValueWriter plain;
    for (const DKName key : {DKN.Root, DKN.Info, DKN.Encrypt}) {
      const DKObj* value = dkDictFind(doc_->xref.trailer, key);
      if (!value) continue;
      dkAppendName(text, key);
      plain.Append(text, *value);
    }
    if (doc_->id[0].empty()) return;
    std::string id(16, '\0');
    vnkRandomBytes(id.data(), id.size());
    text += "/ID[";
    dkAppendString(text, doc_->id[0], true);
    dkAppendString(text, id, true);
    text += ']';
  }

  // Calls `visit` with the first number and the count of each run of numbers.
  template <class Visit>
  void ForEachRun(Visit visit) const {
    for (auto first = places_.begin(); first != places_.end();) {
      std::uint32_t count = 0;
      auto last = first;
      while (last != places_.end() && last->first == first->first + count) ++last, ++count;
      visit(first, count);
      first = last;
    }
  }

  void WriteXRefTable() {
    const std::uint64_t start = Place();
    std::string text = "xref\n0 1\n0000000000 65535 f \n";
    ForEachRun([&](auto entry, std::uint32_t count) {
      text += std::to_string(entry->first) + " " + std::to_string(count) + "\n";
      for (; count > 0; --count, ++entry) {
        char line[32];
        std::snprintf(line, sizeof line, "%010llu %05u n \n", static_cast<unsigned long long>(entry->second),
                      Generation(entry->first));
        text += line;
      }
    });
    text += "trailer\n<<";
    AppendTrailerKeys(text, doc_->xref.entries.size());
    Finish(text + ">>", start);
  }

  void WriteXRefStream() {
    const std::uint64_t start = Place();
    const auto number = static_cast<std::uint32_t>(doc_->xref.entries.size());
    places_[number] = start;
    std::string rows, text;
    AppendHead(text, number);
    text += "<</Type/XRef/W[1 8 2]/Index[";
    ForEachRun([&](auto entry, std::uint32_t count) {
      text += std::to_string(entry->first) + " " + std::to_string(count) + " ";
      for (; count > 0; --count, ++entry) {
        rows += '\1';
        for (int byte = 8; byte-- > 0;) rows += static_cast<char>(entry->second >> (8 * byte));
        rows += static_cast<char>(Generation(entry->first) >> 8);
        rows += static_cast<char>(Generation(entry->first));
      }
    });
    text += ']';
    AppendTrailerKeys(text, number + std::size_t{1});
    text += "/Filter/FlateDecode";
    AppendStream(text, dkFlateEncode(rows));
    Finish(text + "\nendobj", start);
  }

  void Finish(const std::string& text, std::uint64_t start) {
    out_.Write(text + "\nstartxref\n" + std::to_string(start) + "\n%%EOF\n");
  }

  DKDoc* doc_;
  VNKOutput& out_;
  VNKProgress* progress_;
  DKValueWriter writer_;
  std::map<std::uint32_t, std::uint64_t> places_;  // where each object lies, by number
  std::vector<DKRef> open_;
};

}  // namespace

int dkDocAppend(DKDoc* doc, VNKOutput& out, const std::vector<DKRef>& changed, VNKProgress* progress) {
  if (doc->xref.repaired || doc->xref.start == 0)
    return vnkErrorSet(VNK_NOT_AVAILABLE, "Only a sound file can be added to");
  if (doc->saveSecurity) return vnkErrorSet(VNK_NOT_AVAILABLE, "New protection needs a new file");
  if (dkDocHasRedactions(doc))
    return vnkErrorSet(VNK_NOT_AVAILABLE, "The file would keep what was redacted. Save and open it anew first");
  return Addition(doc, out, progress).Run(changed);
}
