#include "global/vnkhttp.h"

#include <curl/curl.h>

#include <memory>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr long kConnectTime = 20, kSlowTime = 60;  // seconds; a transfer that stands still for so long has failed
constexpr std::size_t kLargest = 100 << 20;
constexpr int kMostRedirects = 8;
constexpr int kStep = 50;  // milliseconds until the user is asked again

std::size_t take(const char* piece, std::size_t one, std::size_t length, void* to) {
  auto& bytes = *static_cast<std::string*>(to);
  if (bytes.size() + length > kLargest) return 0;
  bytes.append(piece, one * length);
  return one * length;
}

bool isThisComputer(std::string_view host) {
  const std::string_view name = host.substr(0, host.find(':'));
  return name == "localhost" || name == "127.0.0.1";
}

class Transfer {
 public:
  explicit Transfer(const VNKHttpRequest& request)
      : request_(request), curl_(curl_easy_init(), curl_easy_cleanup), multi_(curl_multi_init(), curl_multi_cleanup) {}
  ~Transfer() {
    if (curl_ && multi_) curl_multi_remove_handle(multi_.get(), curl_.get());
    curl_slist_free_all(headers_);
    curl_mime_free(mime_);
  }
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  /// `next`: where the server sends the client.
  int Run(const std::string& address, VNKHttpReply& reply, std::string& next, VNKProgress* progress) {
    if (!curl_ || !multi_) return vnkErrorSet(VNK_URL_REQUEST, "unable to create curl library");
    setUp(address, reply);
    curl_multi_add_handle(multi_.get(), curl_.get());
    CURLcode code = CURLE_OK;
    for (int running = 1; running;) {
      if (curl_multi_perform(multi_.get(), &running) != CURLM_OK) return vnkErrorSet(VNK_URL_REQUEST, "curl");
      int left = 0;
      while (const CURLMsg* message = curl_multi_info_read(multi_.get(), &left))
        if (message->msg == CURLMSG_DONE) code = message->data.result;
      if (progress && progress->PollStep()) return vnkErrorSet(VNK_CANCEL);
      if (running) curl_multi_poll(multi_.get(), nullptr, 0, kStep, nullptr);
    }
    if (code != CURLE_OK)
      return vnkErrorSet(VNK_URL_REQUEST, "%d %s", static_cast<int>(code),
                         *reason_ ? reason_ : curl_easy_strerror(code));
    long status = 0;
    const char* redirect = nullptr;
    curl_easy_getinfo(curl_.get(), CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(curl_.get(), CURLINFO_REDIRECT_URL, &redirect);
    reply.status = static_cast<int>(status);
    if (redirect) next = redirect;
    return 0;
  }

 private:
  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(curl_.get(), option, value);
  }

  void setUp(const std::string& address, VNKHttpReply& reply) {
    set(CURLOPT_URL, address.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_CONNECTTIMEOUT, kConnectTime);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, kSlowTime);
    set(CURLOPT_ERRORBUFFER, reason_);
    set(CURLOPT_WRITEFUNCTION, take);
    set(CURLOPT_WRITEDATA, &reply.bytes);
    for (const std::string& each : request_.headers) headers_ = curl_slist_append(headers_, each.c_str());
    headers_ = curl_slist_append(headers_, "Expect:");  // nobody waits for leave to send
    set(CURLOPT_HTTPHEADER, headers_);
    if (!request_.fields.empty()) {
      mime_ = curl_mime_init(curl_.get());
      for (const VNKHttpField& field : request_.fields) addField(field);
      set(CURLOPT_MIMEPOST, mime_);
    } else if (request_.post) {
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body.size()));
      set(CURLOPT_POSTFIELDS, request_.body.c_str());
    }
  }

  void addField(const VNKHttpField& field) {
    curl_mimepart* part = curl_mime_addpart(mime_);
    curl_mime_name(part, field.name.c_str());
    if (field.path.empty()) {
      curl_mime_data(part, field.value.c_str(), field.value.size());
    } else {
      curl_mime_filedata(part, field.path.c_str());
      curl_mime_filename(part, field.value.c_str());
    }
    if (!field.type.empty()) curl_mime_type(part, field.type.c_str());
  }

  const VNKHttpRequest& request_;
  std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl_;
  std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi_;
  curl_slist* headers_ = nullptr;
  curl_mime* mime_ = nullptr;
  char reason_[CURL_ERROR_SIZE] = "";
};

bool mayFollow(const VNKHttpRequest& request, const std::string& next) {
  if (!request.isSecret) return true;
  const std::string host = vnkHttpGetHost(next);
  return host == vnkHttpGetHost(request.address) && (next.starts_with("https:") || isThisComputer(host));
}

}  // namespace

int vnkHttpSend(const VNKHttpRequest& request, VNKHttpReply& reply, VNKProgress* progress) {
  std::string address = request.address;
  for (int i = 0; i <= kMostRedirects; ++i) {
    std::string next;
    reply = {};
    if (const int error = Transfer(request).Run(address, reply, next, progress)) return error;
    if (next.empty()) return 0;
    if (!mayFollow(request, next))
      return vnkErrorSet(VNK_URL_REQUEST, "%s sends on to %s, which must not get the key",
                         vnkHttpGetHost(address).c_str(), vnkHttpGetHost(next).c_str());
    address = next;
  }
  return vnkErrorSet(VNK_URL_REQUEST, "%s sends on and on", vnkHttpGetHost(address).c_str());
}

int vnkHttpAsk(const VNKHttpRequest& request, std::string& bytes, VNKProgress* progress) {
  VNKHttpReply reply;
  if (const int error = vnkHttpSend(request, reply, progress)) return error;
  if (reply.status >= 400)
    return vnkErrorSet(VNK_URL_REQUEST, "%s answers with an error: %d", vnkHttpGetHost(request.address).c_str(),
                       reply.status);
  bytes = std::move(reply.bytes);
  return 0;
}

int vnkHttpGet(const std::string& address, std::string& bytes, VNKProgress* progress) {
  return vnkHttpAsk({.address = address}, bytes, progress);
}

std::string vnkHttpEncode(std::string_view text) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string out;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    const bool plain = vnkIsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '_' ||
                       c == '.' || c == '~';
    if (plain)
      out += c;
    else
      out += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
  }
  return out;
}

std::string vnkHttpGetHost(std::string_view address) {
  const std::size_t scheme = address.find("://");
  if (scheme != std::string_view::npos) address.remove_prefix(scheme + 3);
  address = address.substr(0, address.find_first_of("/?#"));
  const std::size_t user = address.rfind('@');
  if (user != std::string_view::npos) address.remove_prefix(user + 1);
  return vnkStrLower(address);
}

std::string vnkHttpComplete(std::string_view typed) {
  if (typed.empty() || typed.starts_with("https://")) return std::string(typed);
  const std::string host = vnkHttpGetHost(typed);
  const std::size_t scheme = typed.find("://");
  const std::string_view rest = scheme == std::string_view::npos ? typed : typed.substr(scheme + 3);
  return (isThisComputer(host) ? "http://" : "https://") + std::string(rest);
}
