/*
 * Talks to a translation service over HTTP, with form fields or bodies of several parts going out
 * and mostly JSON coming back. Login has to come first: it keeps the session that later requests
 * carry. Uploads set the public target, which the following downloads and tasks send along, so it
 * must be set by an upload or by the caller before them. Long jobs are started by runTask, which
 * takes the number of the task from the reply and asks for its state until it ends. Files that
 * come back may be packed and are then unpacked in place, and PDF files are checked for their
 * signature.
 */
#include "talvek3/translate/onlineservice.h"

#include <algorithm>
#include <chrono>
#include <nlohmann/json.hpp>
#include <thread>

#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhttp.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "global/vnkzip.h"

using Json = nlohmann::json;

namespace {

// The header of a request names it, each part begins with it behind two dashes, and the body ends
// with it between two pairs of dashes. All these places have to agree.
constexpr char kBoundary[] = "CDE2A169B42C923ED7CDBF141AFAF823";
constexpr char kClient[] = "Dovra v7";
// One pause is made of 2000 / 50 = 40 short sleeps.
constexpr int kEachTask = 2000, kStep = 50;  // milliseconds between two questions, and until the user is asked

// A missing value is 0, empty or false.
int numberOf(const Json& object, const char* key) {
  const auto found = object.find(key);
  // A number that comes as text, such as "12", is no integer here and gives 0 as well.
  return found != object.end() && found->is_number_integer() ? found->get<int>() : 0;
}
std::string textOf(const Json& object, const char* key) {
  const auto found = object.find(key);
  return found != object.end() && found->is_string() ? found->get<std::string>() : std::string();
}
bool isTrue(const Json& object, const char* key) {
  const auto found = object.find(key);
  return found != object.end() && found->is_boolean() && found->get<bool>();
}

// With exceptions turned off, text that can't be parsed becomes a discarded value. That is no
// object, so the one test covers broken JSON, arrays and bare values.
int readObject(const std::string& reply, Json& object) {
  object = Json::parse(reply, nullptr, false);
  return object.is_object() ? 0 : vnkErrorSet(VNK_INVALID_DATA, "Returned data from server invalid");
}

// Whether a refusal says why, in words for people: others come with the web page of a server.
bool isMessage(const std::string& reply) {
  constexpr std::size_t kLongest = 300;
  const std::size_t first = reply.find_first_not_of(" \t\r\n");
  // A first sign of '<' points to a web page and '{' to JSON; neither is shown to the user. The
  // limit of 300 bytes includes white space.
  return first != std::string::npos && reply.size() <= kLongest && reply[first] != '<' && reply[first] != '{';
}

// Only the value is encoded, so names have to be plain ones.
std::string field(const char* name, std::string_view value) {
  return std::string(name) + '=' + vnkHttpEncode(value);
}

// ---- Bodies of several parts

std::string part(const char* name, const std::string& value) {
  return std::string("--") + kBoundary + "\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" + value +
         "\r\n";
}
// Ends with the blank line that closes the headers of a part, so the bytes of the file must follow
// directly. Quotes and line ends in the name would end the header too early and become
// underscores.
std::string fileHead(std::string name, const char* type) {
  for (char& c : name)
    if (c == '"' || c == '\r' || c == '\n') c = '_';
  return std::string("--") + kBoundary + "\r\nContent-Disposition: form-data; name=\"filename\"; filename=\"" + name +
         "\"\r\nContent-Type: " + type + "\r\nContent-Transfer-Encoding: binary\r\n\r\n";
}
// Cuts at the last dot only: "a.b.xlf" gives "a.b". Without a dot the whole name stays.
std::string stemOf(const std::string& path) {
  const std::string name = vnkPathGetName(path);
  return name.substr(0, name.rfind('.'));
}

}  // namespace

// The native name is added only if it says something new, that is, if it equals neither the
// display name nor the language.
std::string OnlineLanguage::GetText() const {
  const bool own = !nativeName.empty() && nativeName != displayName && nativeName != language;
  return own ? displayName + " - " + nativeName : displayName;
}

// Slashes and blanks at the end are taken off because every path that is added begins with a
// slash.
OnlineService::OnlineService(std::string_view address) : address_(vnkHttpComplete(address)) {
  while (!address_.empty() && (address_.back() == '/' || address_.back() == ' ')) address_.pop_back();
}

// Puts the session in front of the fields once there is one. Login clears it beforehand, so its
// own request goes without.
VNKHttpRequest OnlineService::requestFor(const char* path, const std::string& fields) const {
  return {.address = address_ + path,
          .headers = {"Content-Type: application/x-www-form-urlencoded"},
          .post = true,
          .body = (session_.empty() ? "" : field("session_id", session_) + '&') + fields,
          .isSecret = true};
}

int OnlineService::post(const char* path, const std::string& fields, std::string& reply, VNKProgress* progress) const {
  return vnkHttpAsk(requestFor(path, fields), reply, progress);
}

// Reads the whole file into memory and closes the body behind it. The session isn't added here:
// callers put it into `head`, whose last piece must be a fileHead.
int OnlineService::upload(const char* path, const std::string& head, const std::string& file, std::string& reply,
                          VNKProgress* progress) const {
  std::string content;
  if (const int error = vnkReadFile(file, content)) return error;
  const VNKHttpRequest request{.address = address_ + path,
                               .headers = {std::string("Content-Type: multipart/form-data; boundary=") + kBoundary},
                               .post = true,
                               .body = head + content + "\r\n--" + kBoundary + "--\r\n",
                               .isSecret = true};
  return vnkHttpAsk(request, reply, progress);
}

std::string OnlineService::ofTarget() const {
  return "target_id=" + std::to_string(target);
}

int OnlineService::Login(const std::string& user, const std::string& password, const std::string& clientKey) {
  // Forgotten before anything can fail, so that a failed login leaves the object logged out and
  // not in the old session.
  session_.clear();
  if (user.empty() || password.empty()) return vnkErrorSet(VNK_PERMISSION, "Invalid Username or Password.");
  const std::string fields = field("username", user) + '&' + field("password", password) + '&' +
                             field("api_key", clientKey) + '&' + field("cat_tool", kClient);
  VNKHttpReply reply;
  // Sent with vnkHttpSend because the status and the bytes of a refusal are both looked at here.
  if (const int error = vnkHttpSend(requestFor("/accounts/remote_login/", fields), reply)) return error;
  // Success is status 200 with a body that isn't empty; the body as it stands is the session. Any
  // other reply is shown only if isMessage takes it for words, and goes through "%s" so that
  // percent signs in it do no harm.
  if (reply.status != 200 || reply.bytes.empty())
    return vnkErrorSet(VNK_PERMISSION, "%s",
                       isMessage(reply.bytes) ? reply.bytes.c_str() : "Invalid Username or Password.");
  session_ = reply.bytes;
  return 0;
}

// Adds to the list and tests the whole of it at the end, so it has to be empty on entry for that
// test to mean anything.
int OnlineService::GetLanguages(std::vector<OnlineLanguage>& languages) {
  std::string reply;
  if (const int error = post("/segments/get_languages/", "auto_trans=0", reply, nullptr)) return error;
  // Parsed here and not by readObject, since this reply is an array. Items that are no objects are
  // passed over, and missing values become empty or 0.
  const Json all = Json::parse(reply, nullptr, false);
  if (all.is_array())
    for (const Json& each : all)
      if (each.is_object())
        languages.push_back({textOf(each, "lang_name"), textOf(each, "language"), textOf(each, "lang_code"),
                             textOf(each, "variation"), textOf(each, "nativeName"), numberOf(each, "lang_id")});
  return languages.empty() ? vnkErrorSet(VNK_INVALID_DATA, "Returned data from server invalid") : 0;
}

// ---- Tasks

int OnlineService::waitForTask(int task, VNKProgress& progress) const {
  // Each round asks for the state, shows it and then sleeps. The loop ends when the task is no
  // longer active, reports an error, can't be asked for, or the user cancels.
  for (;;) {
    if (progress.CheckCancel()) return VNK_CANCEL;
    std::string reply;
    if (const int error = post("/segments/remote_task_status/", "task_id=" + std::to_string(task), reply, &progress))
      return error;
    Json state;
    if (const int error = readObject(reply, state)) return error;
    // "msg" goes before "status" when it is there. The same text is either shown to the user or,
    // if it is "ERROR", marks the failure of the task.
    std::string text = state.contains("msg") ? textOf(state, "msg") : textOf(state, "status");
    if (text == "ERROR") {
      // The reason comes from "error_detail" or else from "result"; an empty one is replaced by a
      // general text.
      text = state.contains("error_detail") ? textOf(state, "error_detail") : textOf(state, "result");
      return vnkErrorSet(VNK_SYSTEM, "%s", text.empty() ? dkGStrLookup("Lantrove Error") : text.c_str());
    }
    progress.Status(0, text);
    // Values above 100 are cut to 100, and a missing one shows as 0.
    progress.Percent(1, "Done", 100, std::min(numberOf(state, "value"), 100));
    if (const std::string left = textOf(state, "timeLeft"); !left.empty())
      progress.Status(1, "Time remaining: %s", left.c_str());
    // A reply without a boolean "active" counts as ended too, so a changed reply can't keep the
    // loop running for ever.
    if (!isTrue(state, "active")) return 0;
    // Sleeps in short steps so that cancelling is noticed after about 50 milliseconds and not
    // after two seconds.
    for (int waited = 0; waited < kEachTask; waited += kStep) {
      if (progress.PollStep()) return vnkErrorSet(VNK_CANCEL);
      std::this_thread::sleep_for(std::chrono::milliseconds(kStep));
    }
  }
}

// Starts a job and returns when it has ended, so a caller may use its result directly afterwards.
int OnlineService::runTask(const char* path, const std::string& fields, VNKProgress& progress) const {
  std::string reply;
  if (const int error = post(path, fields, reply, &progress)) return error;
  Json task;
  if (const int error = readObject(reply, task)) return error;
  // Tested on its own because numberOf would give 0 for a missing number, and the service would
  // then be asked about task 0.
  if (!task.contains("task_id") || !task["task_id"].is_number_integer())
    return vnkErrorSet(VNK_INVALID_DATA, "Returned data from server invalid");
  return waitForTask(numberOf(task, "task_id"), progress);
}

// ---- Documents

int OnlineService::UploadDocument(const std::string& path, const OnlineLanguage& from, const OnlineLanguage& to,
                                  VNKProgress& progress) {
  // A language without a code is named by its number instead.
  const auto codeOf = [](const OnlineLanguage& each) {
    return each.code.empty() ? std::to_string(each.id) : each.code;
  };
  // The session goes in as a part, as requests with files don't pass through requestFor. The head
  // of the file must come last.
  const std::string head = part("session_id", session_) + part("auto_trans", "0") + part("final", "1") +
                           part("original_lang", codeOf(from)) + part("target_lang", codeOf(to)) +
                           part("target_lang_name", to.GetText()) + fileHead(vnkPathGetName(path), "application/pdf");
  std::string reply;
  if (const int error = upload("/segments/remote_upload/", head, path, reply, &progress)) return error;
  Json document;
  // A reply that is no object replaces the general message with its own first 500 bytes.
  if (readObject(reply, document)) return vnkErrorSet(VNK_URL_REQUEST, "%s", reply.substr(0, 500).c_str());
  // Has to be set before the tasks below, because ofTarget reads it.
  target = numberOf(document, "target_lang_id");
  stem = textOf(document, "file_name");
  language = textOf(document, "target_lang");
  // This has to end before the question about recognised text, whose answer may replace the target
  // that the last task works on.
  if (const int error = runTask("/segments/remote_export2/", ofTarget() + "&can_ocr=True", progress)) return error;
  // Recognised text makes another document of it.
  if (post("/segments/get_ocr_doc_id/", ofTarget(), reply, &progress) == 0 && readObject(reply, document) == 0)
    target = numberOf(document, "target_lang_id");
  // The question about recognised text may fail without harm: the target then stays as it was, and
  // the error that was noted is dropped.
  vnkErrorClear();
  return runTask("/segments/remote_build_xliff/", ofTarget(), progress);
}

// What comes packed is taken out of its archive: the first file of the wanted kind.
static int unpack(const std::string& path, std::string_view ending) {
  std::shared_ptr<VNKSource> source;
  if (const int error = VNKSource::Open(path, source)) return error;
  const auto* begin = reinterpret_cast<const char*>(source->Data(0, 4));
  // These four bytes begin an entry of a ZIP archive. Any other beginning means that the file came
  // unpacked and is left as it is.
  if (!begin || std::string_view(begin, 4) != std::string_view("PK\3\4", 4)) return 0;
  VNKZipReader archive;
  if (const int error = archive.Open(source)) return error;
  // Names are made lower case before the comparison, so `ending` must be in lower case and include
  // its dot.
  const auto found = std::ranges::find_if(archive.entries(), [&](const VNKZipEntry& each) {
    return !each.isLink && vnkStrLower(each.name).ends_with(ending);
  });
  if (found == archive.entries().end())
    return vnkErrorSet(VNK_INVALID_DATA, "The archive that was downloaded holds no %s file",
                       std::string(ending.substr(1)).c_str());
  // The entry is read whole before it is written, since it goes to the very path of the archive.
  std::string content;
  const int error = archive.Read(*found, content);
  return error ? error : vnkWriteFile(path, content);
}

// Leaves the wanted file at `path` whether it came packed or not. `ending` matters only for
// archives.
int OnlineService::download(const char* operation, const std::string& fields, std::string_view ending,
                            const std::string& path, VNKProgress* progress) const {
  const int error = vnkHttpDownload(requestFor(operation, fields), path, progress);
  return error ? error : unpack(path, ending);
}

int OnlineService::DownloadXliff(const std::string& path, VNKProgress* progress) {
  return download("/segments/remote_download_xliff2/", ofTarget(), ".xlf", path, progress);
}

// Works in two steps: the file is sent first, then a task takes it into the document. The second
// step hands back the "existing_xlf" that the first reply named.
int OnlineService::UploadXliff(const std::string& path, std::string& summary, VNKProgress& progress) {
  // The service wants an empty part in the middle.
  const std::string head = part("session_id", session_) + "--" + kBoundary + "\r\n" + part("target_lang_only", "1") +
                           fileHead(vnkPathGetName(path), "application/xlf");
  std::string reply;
  if (const int error = upload("/segments/remote_upload_xliff/", head, path, reply, &progress)) return error;
  Json result;
  if (const int error = readObject(reply, result)) return error;
  // From the reply and not from an earlier upload, so the import below works on the document that
  // this file belongs to.
  target = numberOf(result, "target_lang_id");
  stem = stemOf(path);
  if (!isTrue(result, "success")) return vnkErrorSet(VNK_INVALID_DATA, "%s", textOf(result, "msg").c_str());
  // Stands until the history can be read after the import. If that fails, the caller still has
  // this text.
  summary = "Added " + textOf(result, "msg");
  progress.Status(0, "Importing Translation");
  const std::string fields = ofTarget() + '&' + field("existing_xlf", textOf(result, "existing_xlf"));
  if (const int error = runTask("/segments/remote_upload_xliff2/", fields, progress)) return error;
  if (post("/segments/remote_get_target_history/", ofTarget(), reply, &progress) == 0 && readObject(reply, result) == 0)
    summary = textOf(result, "msg");
  // A history that can't be read doesn't make the finished import a failure, so its error is
  // cleared.
  vnkErrorClear();
  return 0;
}

// The signature may stand anywhere in the first 1024 bytes, not just at the start. Shorter files
// are searched to their end. This catches error pages that were saved under the name of a PDF
// file.
static int checkPdf(const std::string& path) {
  constexpr std::uint64_t kHead = 1024;  // bytes in which files tell what they are
  std::shared_ptr<VNKSource> source;
  if (const int error = VNKSource::Open(path, source)) return error;
  const std::uint64_t length = std::min(source->size(), kHead);
  const auto* begin = reinterpret_cast<const char*>(source->Data(0, length));
  if (begin && std::string_view(begin, length).find("%PDF-") != std::string_view::npos) return 0;
  return vnkErrorSet(VNK_INVALID_DATA, "Returned data from server invalid");
}

int OnlineService::DownloadPdf(bool final, const std::string& path, VNKProgress& progress) {
  // The same fields go to the task and to the download, so that what is fetched is the same kind,
  // final or preview, as what was built.
  const std::string fields = ofTarget() + "&final=" + (final ? "1" : "0") + "&dovra_uuid=";
  if (const int error = runTask("/segments/remote_translate_pdf/", fields, progress)) return error;
  progress.Status(0, "Reading PDF data...");
  if (const int error = download("/segments/remote_download_pdf2/", fields, ".pdf", path, &progress)) return error;
  return checkPdf(path);
}

// Asks first whether the document still exists, so that a deleted one gets a clear message and
// nothing is written to `path`.
int OnlineService::DownloadOriginal(const std::string& uid, const std::string& path, VNKProgress& progress) {
  std::string reply;
  const std::string fields = field("uid", uid) + "&edit_count=0&compare_count=1";
  if (const int error = post("/segments/validate_uid/", fields, reply, &progress)) return error;
  Json state;
  if (const int error = readObject(reply, state)) return error;
  if (!isTrue(state, "result"))
    return vnkErrorSet(VNK_DOES_NOT_EXIST,
                       "Unable to locate original. The document no longer exists on the Lantrove server. It may have "
                       "been deleted since you last viewed it.");
  // Built by hand because the session goes into the query here, while requestFor would put it into
  // the body of a post.
  const VNKHttpRequest request{.address = address_ + "/segments/remote_download_original/?" +
                                          field("session_id", session_) + '&' + field("uid", uid),
                               .isSecret = true};
  if (const int error = vnkHttpDownload(request, path, &progress)) return error;
  if (const int error = unpack(path, ".pdf")) return error;
  return checkPdf(path);
}

std::string OnlineService::GetFontPage(int translation) const {
  return address_ + "/segments/view_user_font_issues/?" + field("session_id", session_) +
         "&target_lang=" + std::to_string(translation);
}

int OnlineService::GetOldestDocument(std::string& name) {
  std::string reply;
  Json document;
  if (const int error = post("/segments/remote_get_oldest/", {}, reply, nullptr)) return error;
  if (const int error = readObject(reply, document)) return error;
  name = textOf(document, "doc");
  return 0;
}

int OnlineService::DeleteOldestDocument() {
  std::string reply;
  Json document;
  if (const int error = post("/segments/remote_delete_oldest/", {}, reply, nullptr)) return error;
  if (const int error = readObject(reply, document)) return error;
  // A reply without a true "success" is a failure, and its "msg" becomes the message.
  return isTrue(document, "success") ? 0 : vnkErrorSet(VNK_URL_REQUEST, "%s", textOf(document, "msg").c_str());
}

// Finds the key in the first 1024 bytes and takes what stands between the next quotes. For
// server-url="abc" the key is at 0, the opening quote at 11 and the closing one at 15, so 15 - 11
// - 1 = 3 letters are copied.
std::string onlineFindServer(const std::string& path) {
  constexpr std::size_t kHead = 1024;
  constexpr std::string_view kKey = "server-url=";
  std::string content;
  // A file that can't be read simply names no server, so no error is left behind.
  if (vnkReadFile(path, content)) return vnkErrorClear(), std::string();
  const std::string_view head = std::string_view(content).substr(0, kHead);
  const std::size_t key = head.find(kKey);
  // Either kind of quote may open the value; the search for its end uses the same kind.
  const std::size_t begin = key == std::string_view::npos ? key : head.find_first_of("'\"", key + kKey.size());
  if (begin == std::string_view::npos) return {};
  return std::string(head.substr(begin + 1, head.find(head[begin], begin + 1) - begin - 1));
}
