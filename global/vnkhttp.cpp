#include "global/vnkhttp.h"

#include <curl/curl.h>

#include <memory>

#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr long kConnectTime = 20, kSlowTime = 30;  // seconds; a transfer that stands still for so long has failed
constexpr std::size_t kLargest = 100 << 20;

std::size_t take(const char* piece, std::size_t one, std::size_t length, void* to) {
  auto& bytes = *static_cast<std::string*>(to);
  if (bytes.size() + length > kLargest) return 0;
  bytes.append(piece, one * length);
  return one * length;
}

int goOn(void* progress, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return progress && static_cast<VNKProgress*>(progress)->PollStep();
}

}  // namespace

int vnkHttpGet(const std::string& address, std::string& bytes, VNKProgress* progress) {
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(), curl_easy_cleanup);
  if (!curl) return vnkErrorSet(VNK_URL_REQUEST, "unable to create curl library");
  std::string received;
  char reason[CURL_ERROR_SIZE] = "";
  const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(curl.get(), option, value); };
  set(CURLOPT_URL, address.c_str());
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  set(CURLOPT_FOLLOWLOCATION, 1L);
  set(CURLOPT_FAILONERROR, 1L);
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_CONNECTTIMEOUT, kConnectTime);
  set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  set(CURLOPT_LOW_SPEED_TIME, kSlowTime);
  set(CURLOPT_ERRORBUFFER, reason);
  set(CURLOPT_WRITEFUNCTION, take);
  set(CURLOPT_WRITEDATA, &received);
  set(CURLOPT_NOPROGRESS, 0L);
  set(CURLOPT_XFERINFOFUNCTION, goOn);
  set(CURLOPT_XFERINFODATA, progress);
  const CURLcode code = curl_easy_perform(curl.get());
  if (progress && progress->cancelled()) return vnkErrorSet(VNK_CANCEL);
  if (code != CURLE_OK)
    return vnkErrorSet(VNK_URL_REQUEST, "%d %s", static_cast<int>(code), *reason ? reason : curl_easy_strerror(code));
  bytes = std::move(received);
  return 0;
}
