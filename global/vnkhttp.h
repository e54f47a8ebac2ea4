// Requests to web servers: the one client of the program. Only http and https, within limits, and never longer than the
// user waits.
#pragma once

#include <string>
#include <string_view>
#include <vector>

class VNKProgress;

struct VNKHttpField {
  std::string name, value;  ///< or a file, by its path, which the server sees under the name `value`
  std::string path = {}, type = {};
};
struct VNKHttpRequest {
  std::string address;
  std::vector<std::string> headers = {};
  bool post = false;  ///< with this body, or these fields
  std::string body = {};
  std::vector<VNKHttpField> fields = {};
  /// It carries a key or password: redirects are followed within its host only, and by https.
  bool isSecret = false;
  bool movesBar = false;  ///< of the progress object, while it is sent
};
struct VNKHttpReply {
  int status = 0;  ///< 200 when all is well
  std::string bytes;
};
/// Redirects are followed as browsers do, but never from https to http.
/// Returns 0 when the server has answered, whatever it says, else an error code.
int vnkHttpSend(const VNKHttpRequest& request, VNKHttpReply& reply, VNKProgress* progress = nullptr);
/// The same; a status that tells of a failure is an error too.
int vnkHttpAsk(const VNKHttpRequest& request, std::string& bytes, VNKProgress* progress = nullptr);

/// The same into a file, which is there only when it is whole. The progress object's bar moves with it.
int vnkHttpDownload(const VNKHttpRequest& request, const std::string& path, VNKProgress* progress = nullptr);

/// Fetches what an address of a web server holds. Returns 0 or an error code; `bytes` stays what it was then.
int vnkHttpGet(const std::string& address, std::string& bytes, VNKProgress* progress = nullptr);

/// With every byte written as "%XX" that could mean something in an address.
std::string vnkHttpEncode(std::string_view text);
/// "name:port" of an address, in lower case.
std::string vnkHttpGetHost(std::string_view address);
/// An address that people have typed: https, but http for this computer.
std::string vnkHttpComplete(std::string_view typed);
