/*
 * Translates paragraphs through a JSON service on the web and asks it for its languages and usage.
 * Each operation builds its address with addressOf and sends it through ask, which turns failed
 * requests and error replies into error codes, so callers only have to check the shape of the
 * JSON. Translate packs paragraphs into batches, has translateBatch replace each batch by its
 * translation, and sorts the results back by index. Address and key are fixed at construction;
 * `from` is updated from the replies.
 */
#include "talvek3/translate/webtranslator.h"

#include <algorithm>
#include <cstdio>
#include <nlohmann/json.hpp>

#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkhttp.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "talvek3/translate/transmarkup.h"

using Json = nlohmann::json;

namespace {

constexpr std::size_t kBatch = 2048;  // bytes of paragraphs for each request

// With exceptions off, bad JSON gives a discarded value, which is neither object nor array and so
// fails the checks of the callers.
Json parse(const std::string& text) {
  return Json::parse(text, nullptr, false);
}

// Gives an empty string for a missing key, a value of another type, or something that isn't an
// object, so replies can be read without checks for each field.
std::string textOf(const Json& object, const char* key) {
  const auto found = object.is_object() ? object.find(key) : object.end();
  return object.is_object() && found != object.end() && found->is_string() ? found->get<std::string>() : std::string();
}

// Everything beyond ASCII by its number, so that no server can take it for something else.
std::string asReferences(const std::string& utf8) {
  const istr text = utf8toistr(utf8);
  std::string out;
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = istrNext(text, at);
    char reference[16];
    std::snprintf(reference, sizeof reference, "&#x%04x;", static_cast<unsigned>(c));
    if (c < 128)
      out += static_cast<char>(c);
    else
      out += reference;
  }
  return out;
}

// The names of operations follow the address. People leave out the slash between them.
std::string withSlash(std::string address) {
  // An address with a query stays as it is, because the operation may be the value of its last
  // parameter, as after "?op=". One that ends in a sign other than a letter or digit gets no slash
  // either.
  const bool open = !address.empty() && address.find('?') == std::string::npos;
  if (open && vnkIsAlnum(char32_t{static_cast<unsigned char>(address.back())})) address += '/';
  return address;
}

}  // namespace

WebTranslator::WebTranslator(std::string address, std::string key)
    : address_(withSlash(vnkHttpComplete(address))), key_(std::move(key)) {}

std::string WebTranslator::addressOf(const char* operation) const {
  // An address that has a query already is continued with "&", since a second "?" wouldn't begin a
  // new one.
  const char* separator = address_.find('?') == std::string::npos ? "?" : "&";
  return address_ + operation + separator + "api-version=3.0";
}

// Posts when there is a body, otherwise gets. `reply` is written on success only.
int WebTranslator::ask(const std::string& address, const std::string* body, std::string& reply,
                       VNKProgress* progress) const {
  VNKHttpRequest request{.address = address, .headers = {"Content-type: application/json"}, .isSecret = true};
  if (!key_.empty()) request.headers.push_back("Ocp-Apim-Subscription-Key: " + key_);
  request.post = body != nullptr;
  if (body) request.body = *body;
  VNKHttpReply answer;
  if (const int error = vnkHttpSend(request, answer, progress)) return error;
  const Json json = parse(answer.bytes);
  // Looked at before the status, because the message of the service tells more than a number.
  // `contains` has to come first: [] on a constant object requires that the key exists.
  if (json.is_object() && json.contains("error") && !textOf(json["error"], "message").empty())
    return vnkErrorSet(VNK_READ_FAILED, "%s", textOf(json["error"], "message").c_str());
  if (answer.status >= 400)
    return vnkErrorSet(VNK_URL_REQUEST, "%s answers with an error: %d", vnkHttpGetHost(address).c_str(), answer.status);
  reply = std::move(answer.bytes);
  return 0;
}

int WebTranslator::GetLanguages(std::vector<TransLanguage>& languages) {
  std::string reply;
  if (const int error = ask(addressOf("languages"), nullptr, reply, nullptr)) return error;
  const Json json = parse(reply);
  if (!json.is_object() || !json.contains("translation") || !json["translation"].is_object())
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "%s is no translation service", vnkHttpGetHost(address_).c_str());
  // Languages are added to those that the caller has in the list, and the whole list is sorted by
  // name afterwards.
  for (const auto& [code, each] : json["translation"].items()) {
    const TransLanguage language{code, textOf(each, "name"), textOf(each, "nativeName"), textOf(each, "dir") == "rtl"};
    if (vnkStrLower(language.name).find("klingon") == std::string::npos) languages.push_back(language);
  }
  std::ranges::sort(languages, {}, &TransLanguage::name);
  return 0;
}

std::string WebTranslator::GetUsage() const {
  const VNKErrorGuard guard;
  std::string reply;
  // A failed request is no error here, just an empty answer.
  if (ask(addressOf("usage"), nullptr, reply, nullptr)) return {};
  const Json json = parse(reply);
  return json.is_object() && json.contains("usage") ? textOf(json["usage"], "message") : std::string();
}

int WebTranslator::translateBatch(std::string& text, const std::string& to, VNKProgress& progress) {
  // dump() throws on invalid UTF-8, which can't happen here as the references leave nothing but
  // ASCII.
  const std::string body = Json::array({{{"Text", asReferences(text)}}}).dump();
  std::string reply;
  const std::string address = addressOf("translate") + "&to=" + vnkHttpEncode(to) + "&textType=html";
  if (const int error = ask(address, &body, reply, &progress)) return error;
  const Json json = parse(reply);
  const Json first = json.is_array() && !json.empty() ? json[0] : Json();
  if (!first.is_object() || !first.contains("translations") || !first["translations"].is_array() ||
      first["translations"].empty())
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "The reply of %s makes no sense: %s", vnkHttpGetHost(address_).c_str(),
                       reply.substr(0, 200).c_str());
  if (first.contains("detectedLanguage")) from = textOf(first["detectedLanguage"], "language");
  text = textOf(first["translations"][0], "text");
  return 0;
}

int WebTranslator::Translate(std::vector<std::string>& paragraphs, const std::string& to, VNKProgress& progress) {
  // Results are gathered apart, so an error in a later batch leaves `paragraphs` untouched. An
  // entry that no reply fills stays empty, which means that it couldn't be translated.
  std::vector<std::string> translated(paragraphs.size());
  progress.Status(0, "Translating in cloud...");
  for (std::size_t at = 0; at < paragraphs.size();) {
    progress.Percent(1, "Translated", static_cast<double>(paragraphs.size()), static_cast<double>(at));
    std::string batch;
    // The size is checked before a paragraph is added, so each batch takes at least one, however
    // long, and the loop ends. Of three with 1500 bytes, two go into the first batch and one into
    // the second. References make the request itself longer than this count.
    for (; at < paragraphs.size() && batch.size() < kBatch; ++at) transAppendParagraph(batch, at, paragraphs[at]);
    if (const int error = translateBatch(batch, to, progress)) return error;
    if (!from.empty()) progress.Status(0, "Translating in cloud: %s -> %s", from.c_str(), to.c_str());
    transTakeParagraphs(batch, translated);
  }
  paragraphs = std::move(translated);
  return 0;
}
