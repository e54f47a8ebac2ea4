/*
 * Writes an incremental update: the old file's bytes, then changed objects and the new ones
 * reachable from them, then a cross-reference section that points back to the old one. Addition
 * works through a list of open references; writing an object may put more on it, until none is
 * left. dkDocAppend extends the document's own file, while dkDocAppendAnew starts from an earlier,
 * shorter file and first gathers what the later addition held.
 */
#include "dkd/save/dkappend.h"

#include <algorithm>
#include <unordered_set>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkfileform.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"

namespace {

constexpr std::uint64_t kPiece = std::uint64_t{1} << 20;

// Objects come from doc_, kept bytes and the previous cross-reference position from file_; the two
// may be the same document. seen_ keeps the numbers ever queued, so circular references end and an
// object is written once.
class Addition {
 public:
  /// The bytes of `file` stay, and behind them come the objects of `doc`.
  Addition(DKDoc* doc, const DKDoc* file, VNKOutput& out, VNKProgress* progress)
      : doc_(doc),
        file_(file),
        out_(out),
        progress_(progress),
        form_(out, out.position() + doc->headerOffset, static_cast<std::uint32_t>(doc->xref.entries.size())) {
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
    return Finish();
  }

 private:
  int CopyFile() {
    const std::uint64_t size = file_->source->size();
    // Going piece by piece lets a long copy be cancelled and avoids asking for the whole file at
    // once.
    for (std::uint64_t at = 0; at < size; at += kPiece) {
      const std::uint64_t length = std::min(kPiece, size - at);
      const unsigned char* data = file_->source->Data(at, length);
      if (!data) return vnkErrorSet(VNK_READ_FAILED, "Cannot read '%s'", file_->path.c_str());
      out_.Write(data, length);
      if (progress_ && progress_->Poll()) return VNK_CANCEL;
    }
    // The old file may end without a line break, and the first new object must not run into its
    // last line.
    out_.Put('\n');
    return out_.error();
  }

  void Add(DKRef ref) {
    if (dkRefNumber(ref) != 0 && seen_.insert(dkRefNumber(ref)).second) open_.push_back(ref);
  }

  // Objects that the file has stay there, unless they are among the changed ones.
  void AddNew(const DKObj& value) {
    // A loaded container may stand where a reference is expected; its own ref then tells which
    // object it is. 0 means a direct value, which is searched in place for new objects.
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
    // The table's generation replaces the one in the reference before anything is written. Older
    // PDF encryption derives the key from number and generation, so the object's header and its
    // encryption must agree.
    writer_.ref = ref = dkRefMake(dkRefNumber(ref), Generation(dkRefNumber(ref)));
    std::string text;
    if (const DKStream* stream = value.asStream()) {
      std::string bytes;
      if (const int error = dkStreamGetRaw(stream, bytes)) return error;
      // Encryption comes before BeginStream, because it can lengthen the data and the size given
      // there must be that of the written bytes.
      if (doc_->security) dkSecurityEncryptStream(*doc_->security, ref, stream->dict, bytes);
      writer_.AppendDict(text, stream->dict, DKN.Length);
      form_.BeginStream(ref, text, bytes.size());
      out_.Write(bytes);
      form_.EndStream();
    } else {
      writer_.Append(text, value);
      form_.Write(ref, text);
    }
    return out_.error();
  }

  std::uint32_t Generation(std::uint32_t number) const {
    return number < doc_->xref.entries.size() ? doc_->xref.entries[number].generation : 0;
  }

  int Finish() {
    DKFileEnd end;
    // A writer without security: strings in the trailer, including those of a direct encryption
    // dictionary, must be readable before there is a key.
    DKValueWriter plain;
    for (const DKName key : {DKN.Root, DKN.Info, DKN.Encrypt}) {
      const DKObj* value = dkDictFind(doc_->xref.trailer, key);
      if (!value) continue;
      dkAppendName(end.keys, key);
      plain.Append(end.keys, *value);
    }
    end.id = doc_->id[0];
    // The new section takes the form of the old one and links to its start, through which readers
    // find the objects that were not written again.
    end.inStream = file_->xref.inStream;
    end.previous = file_->xref.start;
    return form_.Finish(end);
  }

  DKDoc* doc_;
  const DKDoc* file_;
  VNKOutput& out_;
  VNKProgress* progress_;
  DKValueWriter writer_;
  DKFileForm form_;
  std::unordered_set<std::uint32_t> seen_;
  std::vector<DKRef> open_;
};

}  // namespace

int dkDocAppend(DKDoc* doc, VNKOutput& out, const std::vector<DKRef>& changed, VNKProgress* progress) {
  // Without a sound cross-reference section there is nothing for the new one to point back to.
  if (doc->xref.repaired || doc->xref.start == 0)
    return vnkErrorSet(VNK_NOT_AVAILABLE, "Only a sound file can be added to");
  if (doc->saveSecurity) return vnkErrorSet(VNK_NOT_AVAILABLE, "New protection needs a new file");
  if (dkDocHasRedactions(doc))
    return vnkErrorSet(VNK_NOT_AVAILABLE, "The file would keep what was redacted. Save and open it anew first");
  return Addition(doc, doc, out, progress).Run(changed);
}

int dkDocAppendAnew(DKDoc* doc, const DKDoc* before, VNKOutput& out, std::vector<DKRef> changed,
                    VNKProgress* progress) {
  for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
    const DKXRefEntry& entry = doc->xref.entries[number];
    // Picks objects that lie behind the end of the earlier file. If that has 5000 bytes and the
    // header offset is 0, an object at 5200 is written again and one at 4100 stays. Duplicates in
    // the list do no harm, as Add drops them.
    if (entry.kind != DKXRefEntry::InFile || entry.place + doc->headerOffset < before->source->size()) continue;
    const DKRef ref = dkRefMake(number, entry.generation);
    // The addition's own cross-reference stream describes bytes that are being replaced; Finish
    // writes another.
    if (!dkDictGet(dkDocGetObj(doc, ref).asDict(), DKN.Type).isName(DKN.XRef)) changed.push_back(ref);
  }
  return Addition(doc, before, out, progress).Run(changed);
}
