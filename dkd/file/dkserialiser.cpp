#include "dkd/file/dkserialiser.h"

#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "global/vnknumbers.h"

namespace {

constexpr int kDeepest = 600;
const DKName kVKUID = dkNameCreate("VKUID"), kVKUIDProtect = dkNameCreate("VKUIDProtect");
constexpr char kHex[] = "0123456789ABCDEF";

// Puts a blank between what was written and a value that begins with a regular character, where one is needed. A slash
// at the end is an empty name.
void separate(std::string& out) {
  if (!out.empty() && (dkIsRegular(static_cast<unsigned char>(out.back())) || out.back() == '/')) out += ' ';
}

}  // namespace

void dkAppendName(std::string& out, DKName name) {
  out += '/';
  for (const char c : name->view()) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte > 0x20 && byte < 0x7F && byte != '#' && dkIsRegular(byte)) {
      out += c;
    } else {
      out += '#';
      out += kHex[byte >> 4];
      out += kHex[byte & 15];
    }
  }
}

void dkAppendString(std::string& out, std::string_view bytes, bool hex) {
  if (hex) {
    out += '<';
    for (const char c : bytes) {
      out += kHex[static_cast<unsigned char>(c) >> 4];
      out += kHex[static_cast<unsigned char>(c) & 15];
    }
    out += '>';
    return;
  }
  out += '(';
  for (const char c : bytes) {
    if (c == '\r') {  // would read back as a line feed
      out += "\\r";
      continue;
    }
    if (c == '(' || c == ')' || c == '\\') out += '\\';
    out += c;
  }
  out += ')';
}

void DKValueWriter::Append(std::string& out, const DKObj& value) const {
  append(out, value, 0);
}
void DKValueWriter::AppendDict(std::string& out, const DKDict* dict, DKName leaveOut) const {
  appendDict(out, dict, leaveOut, 0);
}

void DKValueWriter::appendRef(std::string& out, DKRef target) const {
  if (reference) target = reference(target);
  separate(out);
  if (target == 0) {
    out += "null";
    return;
  }
  vnkAppendInteger(out, dkRefNumber(target));
  out += ' ';
  vnkAppendInteger(out, dkRefGeneration(target));
  out += " R";
}

void DKValueWriter::appendString(std::string& out, const DKSTRING& text, bool sealed, DKName key) const {
  if (sealed || (!security && !changeText)) {
    dkAppendString(out, text.view(), text.hex);
    return;
  }
  std::string bytes(text.view());
  if (changeText && key != DKN.Indexed) changeText(key, bytes);
  if (security) dkSecurityEncryptString(*security, ref, bytes);
  dkAppendString(out, bytes, text.hex);
}

void DKValueWriter::appendDict(std::string& out, const DKDict* dict, DKName leaveOut, int depth) const {
  if (changeText) {
    const DKName type = dkDictGetName(dict, DKN.Type);
    if (type == DKN.Font || type == DKN.FontDescriptor) {
      DKValueWriter plain = *this;
      plain.changeText = nullptr;
      return plain.appendDict(out, dict, leaveOut, depth);
    }
  }
  // The bytes of a signature are never encrypted or changed.
  const bool signature = (security || changeText) && dkDictFind(dict, DKN.ByteRange);
  out += "<<";
  for (const DKDictEntry& entry : *dict) {
    if (entry.key == leaveOut || entry.value.isNull() || entry.key == kVKUIDProtect) continue;
    if (changeText && entry.key == kVKUID) continue;  // with other strings it is not the same object any more
    dkAppendName(out, entry.key);
    if (signature && entry.key == DKN.Contents && entry.value.type == DKType::String)
      appendString(out, *entry.value.string, true, entry.key);
    else
      append(out, entry.value, depth + 1, entry.key);
  }
  out += ">>";
}

void DKValueWriter::append(std::string& out, const DKObj& value, int depth, DKName key) const {
  if (depth > kDeepest) {
    separate(out);
    out += "null";
    return;
  }
  switch (value.type) {
    case DKType::Null:
      separate(out);
      out += "null";
      break;
    case DKType::Bool:
      separate(out);
      out += value.boolean ? "true" : "false";
      break;
    case DKType::Int:
      separate(out);
      vnkAppendInteger(out, value.integer);
      break;
    case DKType::Real:
      separate(out);
      vnkAppendReal(out, value.real);
      break;
    case DKType::Name:
      dkAppendName(out, value.name);
      break;
    case DKType::Word:
      separate(out);
      out += value.name->view();
      break;
    case DKType::String:
      appendString(out, *value.string, false, key);
      break;
    case DKType::Ref:
      appendRef(out, value.ref);
      break;
    case DKType::Stream:
      appendRef(out, value.stream->dict->ref);
      break;
    case DKType::Dict:
      if (depth > 0 && value.dict->ref)
        appendRef(out, value.dict->ref);
      else
        appendDict(out, value.dict, nullptr, depth);
      break;
    case DKType::Array:
      if (depth > 0 && value.array->ref) {
        appendRef(out, value.array->ref);
        break;
      }
      out += '[';
      if (value.array->count && value.array->items[0].isName(DKN.Indexed)) key = DKN.Indexed;
      for (const DKObj& item : *value.array) append(out, item, depth + 1, key);
      out += ']';
      break;
  }
}
