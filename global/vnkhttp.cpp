/*
 * Sends requests through libcurl and follows redirects itself, so that each new address is checked
 * before anything goes there. The public calls lead to send(), which makes a new Transfer for each
 * hop. Its Run() fills the reply or the output file and hands back the next address, if there is
 * one. An answer with an error status still counts as an answer there; vnkHttpAsk() and
 * vnkHttpDownload() turn it into an error.
 */
#include "global/vnkhttp.h"

#include <curl/curl.h>

#include <memory>

#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

constexpr long kConnectTime = 20, kSlowTime = 60;  // seconds; a transfer that stands still for so long has failed
constexpr std::size_t kLargest = 100 << 20;        // in memory
// Widened before the shift, as 4 << 30 does not fit an int of 32 bits.
constexpr std::uint64_t kLargestFile = std::uint64_t{4} << 30;
constexpr int kMostRedirects = 8;
constexpr int kStep = 50;  // milliseconds until the user is asked again

// The port is cut off first, so "localhost:8080" counts. The host must be in lower case, as
// vnkHttpGetHost() gives it.
bool isThisComputer(std::string_view host) {
  const std::string_view name = host.substr(0, host.find(':'));
  return name == "localhost" || name == "127.0.0.1";
}

// One request and its answer, for a single Run(). It keeps references, so the request and the
// reply must outlive it.
class Transfer {
 public:
  /// `file`: takes what the server sends when all is well.
  Transfer(const VNKHttpRequest& request, VNKHttpReply& reply, VNKOutput* file)
      : request_(request),
        reply_(reply),
        file_(file),
        curl_(curl_easy_init(), curl_easy_cleanup),
        multi_(curl_multi_init(), curl_multi_cleanup) {}
  ~Transfer() {
    // The handle leaves the multi handle before the header list and the form go, which it may
    // still point to.
    if (curl_ && multi_) curl_multi_remove_handle(multi_.get(), curl_.get());
    curl_slist_free_all(headers_);
    curl_mime_free(mime_);
  }
  // A copy would free the same list and form a second time.
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  /// `next`: where the server sends the client.
  int Run(std::string& next, VNKProgress* progress) {
    if (!curl_ || !multi_) return vnkErrorSet(VNK_URL_REQUEST, "unable to create curl library");
    setUp();
    curl_multi_add_handle(multi_.get(), curl_.get());
    CURLcode code = CURLE_OK;
    for (int running = 1; running;) {
      if (curl_multi_perform(multi_.get(), &running) != CURLM_OK)
        return vnkErrorSet(VNK_URL_REQUEST, "unable to create curl library");
      int left = 0;
      // How the transfer ended comes only as a message; curl_multi_perform() itself reports just
      // failures of the multi handle.
      while (const CURLMsg* message = curl_multi_info_read(multi_.get(), &left))
        if (message->msg == CURLMSG_DONE) code = message->data.result;
      if (progress && (file_ || request_.movesBar)) moveBar(*progress);
      // Returning is enough to cancel: the destructor ends the transfer.
      if (progress && progress->PollStep()) return vnkErrorSet(VNK_CANCEL);
      // Wakes up when data arrive, and after 50 ms at the latest, so that PollStep() is asked
      // often enough.
      if (running) curl_multi_poll(multi_.get(), nullptr, 0, kStep, nullptr);
    }
    // Comes before curl's code, which after a failed write says only that writing failed.
    if (file_ && file_->error()) return file_->error();
    if (code != CURLE_OK) {
      // The same pointer back means that there is no translation; only then is curl's longer text
      // preferred.
      const char *english = curl_easy_strerror(code), *text = dkGStrLookup(english);
      return vnkErrorSet(VNK_URL_REQUEST, "%d %s", static_cast<int>(code),
                         text == english && *reason_ ? reason_ : text);  // the longer one exists in English only
    }
    // curl goes nowhere on its own here, but tells the full address it would go to. The text
    // belongs to the handle, so it is copied.
    const char* redirect = nullptr;
    curl_easy_getinfo(curl_.get(), CURLINFO_REDIRECT_URL, &redirect);
    reply_.status = getStatus();
    if (redirect) next = redirect;
    return 0;
  }

 private:
  // curl's write callback: a result other than the number of bytes offered ends the transfer.
  static std::size_t take(const char* piece, std::size_t one, std::size_t length, void* self) {
    return static_cast<Transfer*>(self)->keep({piece, one * length}) ? one * length : 0;
  }
  // Only the body of a 2xx answer goes to the file. The page of a redirect or an error lands in
  // the reply, so it never mixes with the download. Limits are checked before a piece is taken.
  bool keep(std::string_view bytes) {
    if (file_ && getStatus() / 100 == 2) {
      if (file_->position() + bytes.size() > kLargestFile) return false;
      file_->Write(bytes);
      return file_->error() == 0;
    }
    if (reply_.bytes.size() + bytes.size() > kLargest) return false;
    reply_.bytes += bytes;
    return true;
  }

  // 0 until the server has answered.
  int getStatus() const {
    long status = 0;
    curl_easy_getinfo(curl_.get(), CURLINFO_RESPONSE_CODE, &status);
    return static_cast<int>(status);
  }

  // By the larger part of the way: a file that comes, or what is sent.
  void moveBar(VNKProgress& progress) {
    // An unknown length comes as -1 or 0; the part is then 0 and the bar stands still.
    curl_off_t done = 0, all = 0;
    curl_easy_getinfo(curl_.get(), file_ ? CURLINFO_SIZE_DOWNLOAD_T : CURLINFO_SIZE_UPLOAD_T, &done);
    curl_easy_getinfo(curl_.get(), file_ ? CURLINFO_CONTENT_LENGTH_DOWNLOAD_T : CURLINFO_CONTENT_LENGTH_UPLOAD_T, &all);
    if (file_) tellSize(progress, done, all);
    const double part = all > 0 ? static_cast<double>(done) / static_cast<double>(all) : 0;
    if (part <= told_) return;
    // The bar takes increments: from 0.25 to 0.4 adds 0.15 of the total.
    progress.Add((part - told_) * progress.total());
    told_ = part;
  }

  // Some servers don't say how much will come: then there is no bar, but the number grows.
  void tellSize(VNKProgress& progress, curl_off_t done, curl_off_t all) {
    constexpr double kTenth = 100'000, kMegabyte = 1'000'000;  // bytes
    // The text changes only with this number: 1,234,567 bytes give 12 and "1.2 MB".
    const auto tenths = static_cast<std::int64_t>(static_cast<double>(done) / kTenth);
    if (done <= 0 || tenths == toldTenths_) return;
    toldTenths_ = tenths;
    const std::string host = vnkHttpGetHost(request_.address);
    const double now = static_cast<double>(done) / kMegabyte, whole = static_cast<double>(all) / kMegabyte;
    if (all > 0)
      progress.Status(1, "%.1f of %.1f MB from %s", now, whole, host.c_str());
    else
      progress.Status(1, "%.1f MB from %s", now, host.c_str());
  }

  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(curl_.get(), option, value);
  }

  // curl copies strings such as the address, but not the body, the header list or the form: they
  // must stay unchanged until the transfer ends. Less than 1 byte per second for 60 seconds counts
  // as standing still.
  void setUp() {
    set(CURLOPT_URL, request_.address.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_CONNECTTIMEOUT, kConnectTime);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, kSlowTime);
    set(CURLOPT_ERRORBUFFER, reason_);
    set(CURLOPT_WRITEFUNCTION, take);
    set(CURLOPT_WRITEDATA, this);
    for (const std::string& each : request_.headers) headers_ = curl_slist_append(headers_, each.c_str());
    headers_ = curl_slist_append(headers_, "Expect:");  // nobody waits for leave to send
    set(CURLOPT_HTTPHEADER, headers_);
    // Fields win over a body, and make the request a POST even where `post` is not set.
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
    // A value is sent with its size, so it may hold zero bytes; a file is read by curl while it is
    // sent.
    if (field.path.empty()) {
      curl_mime_data(part, field.value.c_str(), field.value.size());
    } else {
      curl_mime_filedata(part, field.path.c_str());
      // Replaces the name that curl would take from the path.
      curl_mime_filename(part, field.value.c_str());
    }
    if (!field.type.empty()) curl_mime_type(part, field.type.c_str());
  }

  const VNKHttpRequest& request_;
  VNKHttpReply& reply_;
  VNKOutput* file_;
  double told_ = 0;
  // Not 0, so that the first bytes, which give 0 tenths, are told as well.
  std::int64_t toldTenths_ = -1;
  std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl_;
  std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi_;
  curl_slist* headers_ = nullptr;
  curl_mime* mime_ = nullptr;
  char reason_[CURL_ERROR_SIZE] = "";
};

// A secret request stays on one host, port included, and goes on by https or within this computer.
// Others may change the host, but not fall from https to http, except to this computer.
int checkRedirect(const VNKHttpRequest& request, const std::string& next) {
  const std::string from = vnkHttpGetHost(request.address), to = vnkHttpGetHost(next);
  const bool safe = next.starts_with("https:") || isThisComputer(to);
  if (request.isSecret && (from != to || !safe))
    return vnkErrorSet(VNK_URL_REQUEST, "%s sends on to %s, which must not get the key", from.c_str(), to.c_str());
  if (request.address.starts_with("https:") && !safe)
    return vnkErrorSet(VNK_URL_REQUEST, "%s sends on to %s, where others could read it", from.c_str(), to.c_str());
  return 0;
}

// After a form most servers send on to a page with their answer, which is only fetched.
void becomeGet(VNKHttpRequest& request) {
  request.post = false;
  request.body.clear();
  request.fields.clear();
  // These headers described the body that has just gone.
  std::erase_if(request.headers, [](const std::string& each) { return vnkStrLower(each).starts_with("content-"); });
}

int send(VNKHttpRequest request, VNKHttpReply& reply, VNKOutput* file, VNKProgress* progress) {
  // Eight redirects make up to nine requests; if the ninth is sent on as well, the loop ends in
  // the error.
  for (int i = 0; i <= kMostRedirects; ++i) {
    std::string next;
    // Drops the page that came with the redirect before.
    reply = {};
    if (const int error = Transfer(request, reply, file).Run(next, progress)) return error;
    if (next.empty()) return 0;
    if (const int error = checkRedirect(request, next)) return error;
    // 301, 302 and 303 become a GET; 307 and 308 repeat the request with its body.
    if (reply.status <= 303) becomeGet(request);
    request.address = next;
  }
  return vnkErrorSet(VNK_URL_REQUEST, "%s sends on and on", vnkHttpGetHost(request.address).c_str());
}

int checkStatus(const VNKHttpRequest& request, const VNKHttpReply& reply) {
  if (reply.status < 400) return 0;
  return vnkErrorSet(VNK_URL_REQUEST, "%s answers with an error: %d", vnkHttpGetHost(request.address).c_str(),
                     reply.status);
}

}  // namespace

int vnkHttpSend(const VNKHttpRequest& request, VNKHttpReply& reply, VNKProgress* progress) {
  return send(request, reply, nullptr, progress);
}

int vnkHttpAsk(const VNKHttpRequest& request, std::string& bytes, VNKProgress* progress) {
  VNKHttpReply reply;
  if (const int error = vnkHttpSend(request, reply, progress)) return error;
  if (const int error = checkStatus(request, reply)) return error;
  bytes = std::move(reply.bytes);
  return 0;
}

// Opening comes first, so a path that cannot be written costs no request. Commit() is reached only
// when the transfer and the status are both good.
int vnkHttpDownload(const VNKHttpRequest& request, const std::string& path, VNKProgress* progress) {
  VNKFileReplacement file;
  if (const int error = file.Open(path)) return error;
  VNKHttpReply reply;
  if (const int error = send(request, reply, &file, progress)) return error;
  if (const int error = checkStatus(request, reply)) return error;
  return file.Commit();
}

int vnkHttpGet(const std::string& address, std::string& bytes, VNKProgress* progress) {
  return vnkHttpAsk({.address = address}, bytes, progress);
}

std::string vnkHttpEncode(std::string_view text) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string out;
  for (const char c : text) {
    // Unsigned, or bytes from 128 on would give negative indexes. A space, 0x20, becomes "%20".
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
  // The path goes before the search for '@', which it may contain: "me@Host:81/a@b" gives
  // "host:81".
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
