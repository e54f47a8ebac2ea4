// Objects are kept as short byte codes: one for the type, then the value. A code that is equal to the one noted before
// says that an object was not changed, so nothing that edits a document has to report what it touched.
#include "dkd/document/dkdocstates.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <utility>

#include "dkd/document/dkdocsettle.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkpagetree.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/security/dksecurity.h"

// What Take needs for a new document besides the objects. It is copied once in the constructor.
// Later only the security and the cut flag are brought up to date, by Add.
struct DKDocStates::Origin {
  std::shared_ptr<VNKSource> source;
  std::uint64_t headerOffset;
  std::string id[2];
  istr password;
  DKRef encryptRef;
  std::unique_ptr<DKSecurity> security;
  DKXRef xref;  // without the values
};

// Several lists of states share them. Those that streams of the document lie in are held for as long as it lives.
struct DKDocStates::Copies {
  // Streams decoded for the document point straight into these strings, so they have to live as
  // long as it does. The map below holds weak pointers, so bytes that no state uses any more are
  // freed.
  std::vector<Data> held;
  std::unordered_map<const char*, std::weak_ptr<const std::string>> byPlace;  ///< of the document's own bytes

  void Hold(const Data& data) {
    held.push_back(data);
    byPlace[data->data()] = data;
  }
  /// `bytes` grows by what had to be copied. A place can hold other bytes by now: programs of fonts are replaced.
  Data Get(const DKStream& stream, std::size_t& bytes) {
    std::weak_ptr<const std::string>& place = byPlace[stream.bytes];
    const std::string_view now(stream.bytes, stream.length);
    // Comparing the places first spares comparing the bytes: a stream that came back from a state
    // lies in the held string itself. An expired entry gives null here and is replaced by a new
    // copy.
    if (Data known = place.lock(); known && (known->data() == stream.bytes || *known == now)) return known;
    auto copy = std::make_shared<const std::string>(now);
    place = copy;
    bytes += now.size();
    return copy;
  }
};

// ---- Objects as bytes

class DKDocStates::Encoder {
 public:
  const DKStream* stream = nullptr;  ///< that has bytes of its own

  std::string_view Code() const { return {code_.data(), length_}; }
  void Entry(const DKXRefEntry& entry) {
    length_ = 0;
    stream = nullptr;
    Put(entry.kind);
    Put(entry.generation);
    if (entry.kind != DKXRefEntry::Free) Value(entry.value, true);
  }
  void Trailer(DKDict* trailer) {
    length_ = 0;
    stream = nullptr;
    Value(DKObj(trailer), true);
  }

 private:
  // Each edit of a long document comes here a million times.
  void Put(const void* bytes, std::size_t length) {
    // The buffer grows but is not shrunk between objects; length_ says what counts. With 8 bytes
    // full, 4 more resize it to 2 * 8 + 4 = 20. Code() is a view into it, valid until the next
    // Entry or Trailer.
    if (length_ + length > code_.size()) code_.resize(2 * code_.size() + length);
    std::memcpy(code_.data() + length_, bytes, length);
    length_ += length;
  }
  template <class T>
  void Put(const T& value) {
    Put(&value, sizeof(T));
  }

  // What has a number of its own is only referred to from elsewhere.
  void Value(const DKObj& value, bool whole) {
    const DKDict* dict = value.asDict();
    const DKRef ref = dict ? dict->ref : value.type == DKType::Array ? value.array->ref : 0;
    // Only the outermost value is written whole. A numbered one inside becomes a reference, which
    // has no container and so ends the recursion. That also stops circles between numbered
    // objects, such as a page and its parent.
    if (ref && !whole) return Value(DKObj::Ref(ref), true);
    Put(value.type);
    switch (value.type) {
      case DKType::String:
        // Lengths and counts go before the contents, as the Decoder has no other way to tell where
        // a value ends.
        Put(value.string->length);
        Put(value.string->hex);
        Put(value.string->view().data(), value.string->length);
        break;
      case DKType::Array:
        Put(value.array->count);
        for (const DKObj& item : *value.array) Value(item, false);
        break;
      case DKType::Dict:
        Entries(dict);
        break;
      case DKType::Stream:
        Entries(dict);
        Put(value.stream->length);
        Put(value.stream->cryptRef);
        // All bits set stand for bytes in memory. Their address is left out, so the code stays
        // equal when the same bytes lie elsewhere; compare looks at the bytes through `stream`.
        Put(value.stream->bytes ? ~std::uint64_t{0} : value.stream->offset);
        if (value.stream->bytes) stream = value.stream;
        break;
      case DKType::Bool:
        Put(value.boolean);
        break;
      case DKType::Null:
        break;
      default:
        Put(value.integer);  // numbers, names and references are eight bytes
    }
  }

  void Entries(const DKDict* dict) {
    Put(dict->count);
    for (const DKDictEntry& entry : *dict) {
      Put(entry.key);
      Value(entry.value, false);
    }
  }

  std::string code_;
  std::size_t length_ = 0;
};

// Reads back in the order and with the field types that the Encoder writes, without marks between
// the fields. A change to one needs the same change in the other. All that it makes goes into the
// pool of the new document.
class DKDocStates::Decoder {
 public:
  Decoder(DKDoc* doc, const Object& object) : doc_(doc), object_(object), at_(object.code.data()) {}

  void Entry(DKXRefEntry& entry) {
    entry.kind = Get<DKXRefEntry::Kind>();
    entry.generation = Get<std::uint32_t>();
    // Loaded and used together tell noteObjects that this object differs from the file. Without
    // them the next state would note it as unchanged, and the edit would be lost on going back.
    entry.state = DKXRefEntry::Loaded;
    entry.known = entry.used = true;
    entry.value = entry.kind == DKXRefEntry::Free ? DKObj() : Value();
  }

  DKObj Value() {
    DKObj value;
    switch (const auto type = Get<DKType>()) {
      case DKType::String: {
        const auto length = Get<std::size_t>();
        const bool hex = Get<bool>();
        const std::string_view bytes(at_, length);
        at_ += length;
        return DKObj(dkStringCreate(doc_->pool, bytes, hex));
      }
      case DKType::Array: {
        const auto count = Get<std::uint32_t>();
        DKArray* array = dkArrayCreate(doc_, doc_->pool, count);
        for (std::uint32_t i = 0; i < count; ++i) dkArrayAppend(array, Value());
        return DKObj(array);
      }
      case DKType::Dict:
        return DKObj(Entries());
      case DKType::Stream: {
        DKDict* dict = Entries();
        const auto length = Get<std::uint64_t>();
        const auto cryptRef = Get<DKRef>();
        const auto offset = Get<std::uint64_t>();
        // The stream gets no copy of its own but points into the shared string. Take therefore has
        // to pass that string to Copies::Hold.
        const char* bytes = object_.data ? object_.data->data() : nullptr;
        return DKObj(doc_->pool.New<DKStream>(dict, doc_, bytes, bytes ? 0 : offset, length, cryptRef));
      }
      case DKType::Bool:
        return DKObj(Get<bool>());
      case DKType::Null:
        return value;
      default:
        value.type = type;
        value.integer = Get<std::int64_t>();
        return value;
    }
  }

 private:
  template <class T>
  T Get() {
    T value;
    std::memcpy(&value, at_, sizeof(T));
    at_ += sizeof(T);
    return value;
  }

  DKDict* Entries() {
    std::vector<DKDictEntry> entries(Get<std::uint32_t>());
    for (DKDictEntry& entry : entries) {
      entry.key = Get<DKName>();
      entry.value = Value();
    }
    return dkDictCreateFrom(doc_, doc_->pool, entries.data(), entries.size());
  }

  DKDoc* doc_;
  const Object& object_;
  const char* at_;
};

// ---- States

DKDocStates::DKDocStates(const DKDoc* doc) : origin_(std::make_unique<Origin>()) {
  origin_->source = doc->source;
  origin_->headerOffset = doc->headerOffset;
  for (int i = 0; i < 2; ++i) origin_->id[i] = doc->id[i];
  origin_->password = doc->password;
  origin_->encryptRef = doc->encryptRef;
  if (doc->security) origin_->security = std::make_unique<DKSecurity>(*doc->security);
  origin_->xref = doc->xref;
  // The trailer and the values belong to the document that is open now and may be gone before
  // Take. The trailer is noted as object 0 instead, and entries without a value are read from the
  // file again.
  origin_->xref.trailer = nullptr;
  for (DKXRefEntry& entry : origin_->xref.entries) {
    entry.state = DKXRefEntry::Unloaded;
    entry.used = false;
    entry.value = {};
  }
}

DKDocStates::~DKDocStates() = default;

bool DKDocStates::AreOf(const DKDoc* doc) const {
  // A table that was repaired can differ from the noted one though the file is the same, so both
  // have to agree.
  return origin_->source == doc->source && origin_->xref.repaired == doc->xref.repaired;
}

int DKDocStates::Prepare(DKDoc* doc) {
  if (isPrepared(doc)) return 0;
  // Stale work is taken back first, so that the new comparison starts from the newest state and
  // not from something between.
  forgetPrepared();
  if (const int error = dkDocSettle(doc)) return error;
  // The number of changes is read after settling, so what settling itself may add to it does not
  // make this stale at once.
  prepared_ = {doc, doc->changes, noteObjects(doc)};
  if (states_.empty()) prepared_.changes = {};  // nothing goes back from the first one
  return 0;
}

void DKDocStates::Prepare(const DKDocStates& other) {
  // Objects are shared, not copied. The first Add then finds most codes known already and keeps
  // the shared ones. Once there are states, their changes build on the own objects, which must not
  // be exchanged.
  if (states_.empty()) objects_ = other.objects_;
}

bool DKDocStates::isPrepared(const DKDoc* doc) const {
  // The pages are asked besides the count: one that is still marked as changed has not been
  // written into its objects, so the noted codes would lack the edit.
  return prepared_.doc == doc && prepared_.moment == doc->changes &&
         std::ranges::none_of(doc->pages, [](const DKPageSlot& slot) { return slot.page && slot.page->changed; });
}

void DKDocStates::forgetPrepared() {
  takeBack(prepared_.changes);
  prepared_ = {};
}

void DKDocStates::takeBack(Changes& changes) {
  // Each number stands at most once in a list, so the order within it does not matter. The old
  // objects are moved out, which leaves the list used up.
  for (Change& change : changes.objects) objects_[change.number] = std::move(change.before);
}

DKDocStates::Changes DKDocStates::noteObjects(DKDoc* doc) {
  Changes changes;
  Encoder now;
  Copies& copies = dkDocCache<Copies>(doc);
  const auto put = [&](std::uint32_t number, ObjectPtr object) {
    // Counts the new code, while the change itself keeps the old object. Copied stream bytes are
    // added by Copies::Get, and only when it had to make a copy.
    changes.bytes += sizeof(Change) + (object ? object->code.size() : 0);
    changes.objects.push_back({number, std::exchange(objects_[number], std::move(object))});
  };
  const auto compare = [&](std::uint32_t number) {
    const ObjectPtr& known = objects_[number];
    Data data = now.stream ? copies.Get(*now.stream, changes.bytes) : nullptr;
    // Comparing the pointers is enough for the data, since Get returns the same string as long as
    // the bytes are the same.
    if (known && known->data == data && known->code == now.Code()) return;
    put(number, std::make_shared<const Object>(Object{std::string(now.Code()), std::move(data)}));
  };
  const std::vector<DKXRefEntry>& entries = doc->xref.entries;
  // Never shrinks: numbers behind the end of the table are treated as unused below. At least one
  // place is needed for the trailer.
  objects_.resize(std::max({objects_.size(), entries.size(), std::size_t{1}}));
  now.Trailer(doc->xref.trailer);
  compare(0);
  for (std::uint32_t number = 1; number < objects_.size(); ++number) {
    // Others are as in the file, though they were loaded along with these. What is known of them may be of a later
    // state that was undone.
    const bool used = number < entries.size() && entries[number].used && entries[number].state == DKXRefEntry::Loaded;
    if (!used) {
      if (objects_[number]) put(number, nullptr);
      continue;
    }
    now.Entry(entries[number]);
    compare(number);
  }
  return changes;
}

int DKDocStates::Add(DKDoc* doc) {
  // Kept as references, since Take looks the pages up again in the tree that it loads.
  std::vector<DKRef> changedPages;
  for (const DKPageSlot& slot : doc->pages) {
    if (dkPageSlotIsChanged(slot)) changedPages.push_back(slot.ref);
  }
  // On an error no state is added, and the objects still are those of the newest one.
  if (const int error = Prepare(doc)) return error;
  origin_->xref.cut |= doc->xref.cut;
  // The owner's password may have been given meanwhile.
  if (origin_->security && doc->security) *origin_->security = *doc->security;

  // The prepared changes move into the state without being taken back, as the objects already
  // stand at the new state. forgetPrepared would set them back here.
  State state{std::exchange(prepared_, {}).changes, doc->version, nullptr, dkDocCopyRedactions(doc),
              std::move(changedPages)};
  if (doc->saveSecurity) state.saveSecurity = std::make_shared<DKSecuritySettings>(*doc->saveSecurity);
  states_.push_back(std::move(state));
  return 0;
}

void DKDocStates::Drop() {
  // Changes go back from the newest to the oldest. If object 7 was A, then B in the newest state,
  // and C is prepared, this gives B and the next line A. There has to be a state, as back() needs
  // one.
  forgetPrepared();
  takeBack(states_.back().changes);
  states_.pop_back();
}

void DKDocStates::DropOldest() {
  // The objects stay, as they describe the newest state. The dropped changes only led back to a
  // moment that nobody can reach any more.
  states_.pop_front();
}

std::unique_ptr<DKDoc> DKDocStates::Take() {
  forgetPrepared();
  auto doc = std::make_unique<DKDoc>();
  // Valid until Drop below, which also sets the objects back. So everything is decoded before
  // that.
  const State& state = states_.back();
  doc->source = origin_->source;
  doc->headerOffset = origin_->headerOffset;
  doc->version = state.version;
  for (int i = 0; i < 2; ++i) doc->id[i] = origin_->id[i];
  doc->password = origin_->password;
  doc->encryptRef = origin_->encryptRef;
  if (origin_->security) doc->security = std::make_unique<DKSecurity>(*origin_->security);
  if (state.saveSecurity) doc->saveSecurity = std::make_unique<DKSecuritySettings>(*state.saveSecurity);
  dkDocSetRedactions(doc.get(), state.redactions);

  doc->xref = origin_->xref;
  // Objects that were added by edits have numbers behind the end of the file's own table.
  doc->xref.entries.resize(std::max(objects_.size(), origin_->xref.entries.size()));
  Copies& copies = dkDocCache<Copies>(doc.get());
  for (std::uint32_t number = 1; number < objects_.size(); ++number) {
    // The entry stays unloaded, and the object comes from the file when it is needed.
    if (!objects_[number]) continue;
    DKXRefEntry& entry = doc->xref.entries[number];
    Decoder(doc.get(), *objects_[number]).Entry(entry);
    const DKRef ref = dkRefMake(number, entry.generation);
    // The code does not hold the object's own number. Without it, the next Encoder would write the
    // object out wherever it is referred to by pointer.
    if (DKDict* dict = entry.value.asDict()) dict->ref = ref;
    if (entry.value.type == DKType::Array) entry.value.array->ref = ref;
    if (objects_[number]->data) copies.Hold(objects_[number]->data);
  }
  doc->xref.trailer = Decoder(doc.get(), *objects_[0]).Value().asDict();
  doc->catalog = dkDictGet(doc->xref.trailer, DKN.Root).asDict();
  doc->loaded = true;
  // Moved out before Drop destroys the state. That state is gone even if loading the pages fails
  // afterwards.
  const std::vector<DKRef> changedPages = std::move(states_.back().changedPages);
  Drop();
  if (dkDocLoadPages(doc.get())) return nullptr;
  for (const DKRef ref : changedPages) {
    // Raising the count marks the page as changed again, so that the next save still notes it.
    if (const int page = dkDocFindPage(doc.get(), ref); page >= 0)
      ++doc->pages[static_cast<std::size_t>(page)].changeCount;
  }
  dkDocSetUnmodified(doc.get());
  return doc;
}

std::size_t DKDocStates::GetBytes() const {
  std::size_t bytes = 0;
  // A state that was added to an empty list counts as 0, because Prepare emptied its changes.
  for (const State& state : states_) bytes += state.changes.bytes;
  return bytes;
}
