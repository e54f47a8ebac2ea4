// A translation service on the web, and what becomes of its faults. The server is a program on this computer.
#include "talvek3/translate/webtranslator.h"

#include <gtest/gtest.h>

#include <chrono>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhttp.h"
#include "global/vnkprogram.h"
#include "global/vnkprogress.h"
#include "talvek3/translate/onlineservice.h"
#include "tests/support/tempfolder.h"

namespace {

class WebTranslation : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(server.Start({DOVRA_SERVER, "0"}), 0) << vnkErrorMessage();
    for (int i = 0; i < 500 && server.output.find('\n') == std::string::npos; ++i) server.Wait(20);
    ASSERT_TRUE(server.output.starts_with("ready ")) << server.complaints;
    address = "127.0.0.1:" + std::to_string(std::stoi(server.output.substr(6)));
  }
  std::string translate(const std::string& folder, std::vector<std::string> paragraphs) {
    WebTranslator translator(address + folder, "secret");
    VNKProgress progress;
    if (translator.Translate(paragraphs, "es", progress)) return vnkErrorMessage();
    std::string all = translator.from;
    for (const std::string& each : paragraphs) all += '|' + each;
    return all;
  }
  static OnlineLanguage languageOf(const char* code) {
    OnlineLanguage language;
    language.code = code;
    return language;
  }
  VNKProgram server;
  std::string address;
};

}  // namespace

TEST_F(WebTranslation, TranslatesInBatches) {
  WebTranslator translator(address + "/", "secret");
  std::vector<TransLanguage> languages;
  ASSERT_EQ(translator.GetLanguages(languages), 0) << vnkErrorMessage();
  ASSERT_EQ(languages.size(), 2U);
  EXPECT_TRUE(languages[0].fromRight && languages[0].name == "Hebrew");
  EXPECT_EQ(translator.GetUsage(), "3 of 100 pages");
  EXPECT_EQ(WebTranslator(address, "secret").GetUsage(), "3 of 100 pages") << "without the slash";
  const std::string mark = "<span class=\"7\">caf\xC3\xA9</span> \xF0\x9F\x98\x80";
  EXPECT_EQ(translate("/", {"a", mark}), "en|A|<span class=\"7\">CAF&#x00e9;</span> &#x1f600;");
  EXPECT_EQ(translate("/", std::vector<std::string>(3, std::string(1500, 'x'))).size(), 2 + 3 * 1501U);
  std::vector<std::string> text(1, "a");
  std::string said;
  VNKProgress progress;
  progress.SetCallbacks({[&](int level, const std::string& each) { said += level ? "" : each + '\n'; }, {}, {}});
  ASSERT_EQ(translator.Translate(text, "es", progress), 0) << vnkErrorMessage();
  EXPECT_EQ(said, "Translating in cloud...\nTranslating in cloud: en -> es\n");
  server.Poll();
  EXPECT_NE(server.output.find("POST /translate?api-version=3.0&to=es&textType=html secret"), std::string::npos);
}

TEST_F(WebTranslation, TellsWhatWentWrongAndKeepsTheKey) {
  const struct {
    const char *folder, *message;
  } cases[] = {{"/status500/", "answers with an error: 500"},
               {"/refused/", "The key is not valid."},
               {"/half/", "makes no sense"},
               {"/elsewhere/", "must not get the key"}};
  for (const auto& each : cases)
    EXPECT_NE(translate(each.folder, {"a"}).find(each.message), std::string::npos) << translate(each.folder, {"a"});
  server.Poll();
  EXPECT_EQ(server.output.find("/caught"), std::string::npos) << "another host has seen the key";
}

TEST_F(WebTranslation, TheOnlineServiceTakesAndGivesDocuments) {
  const TempFolder folder;
  const std::string pdf = folder.file("my report.pdf"), xliff = folder.file("back.xlf"), made = folder.file("made");
  ASSERT_EQ(vnkWriteFile(pdf, "%PDF-1.4 \r\n--CDE2 \xFF"), 0);
  ASSERT_EQ(vnkWriteFile(xliff, "<xliff server-url='https://other.example.com'/>"), 0);
  OnlineService service(address + "/");
  VNKProgress progress;
  std::vector<OnlineLanguage> languages;
  EXPECT_NE(service.Login("me@example.com", "wrong", ""), 0);
  EXPECT_EQ(std::string(vnkErrorMessage()), "Unknown account") << "the server's own words";
  EXPECT_FALSE(service.IsLoggedIn());
  ASSERT_EQ(service.Login("me@example.com", "a+b&c", "key"), 0) << vnkErrorMessage();
  ASSERT_EQ(service.GetLanguages(languages), 0) << vnkErrorMessage();
  ASSERT_EQ(languages.size(), 4U);
  ASSERT_EQ(service.UploadDocument(pdf, languages[0], languages[1], progress), 0) << vnkErrorMessage();
  EXPECT_EQ(service.target, 7);
  ASSERT_EQ(service.DownloadXliff(made, nullptr), 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(made), "<xliff/>");
  std::string summary;
  ASSERT_EQ(service.UploadXliff(xliff, summary, progress), 0) << vnkErrorMessage();
  EXPECT_EQ(summary, "All segments are translated.");
  EXPECT_EQ(service.stem, "back");
  ASSERT_EQ(service.DownloadPdf(true, made, progress), 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(made), readWholeFile(pdf)) << "byte for byte";
  EXPECT_EQ(onlineFindServer(xliff), "https://other.example.com");
  ASSERT_EQ(service.DownloadOriginal("a b", made, progress), 0) << vnkErrorMessage();
  EXPECT_EQ(readWholeFile(made), readWholeFile(pdf)) << "out of an archive";
  EXPECT_NE(service.DownloadOriginal("gone", made, progress), 0);
  EXPECT_NE(std::string(vnkErrorMessage()).find("no longer exists"), std::string::npos);
}

// Stop is pressed a moment after each has begun.
TEST_F(WebTranslation, StopsWhileAServiceIsSlow) {
  using Clock = std::chrono::steady_clock;
  constexpr auto kMoment = std::chrono::milliseconds(100),
                 kMost = std::chrono::milliseconds(1000);  // on a busy machine
  const TempFolder folder;
  ASSERT_EQ(vnkWriteFile(folder.file("a.pdf"), "endless"), 0);
  OnlineService service(address + "/");
  ASSERT_EQ(service.Login("me@example.com", "a+b&c", ""), 0) << vnkErrorMessage();
  const std::function<int(VNKProgress&)> waits[] = {
      [&](VNKProgress& progress) {
        std::vector<std::string> paragraphs{"a"};
        return WebTranslator(address + "/slow/", "secret").Translate(paragraphs, "es", progress);
      },
      [&](VNKProgress& progress) {
        return service.UploadDocument(folder.file("a.pdf"), languageOf("en"), languageOf("es"), progress);
      }};
  for (const auto& wait : waits) {
    const Clock::time_point pressed = Clock::now() + kMoment;
    VNKProgress progress;
    progress.SetCallbacks({{}, {}, [pressed] { return Clock::now() > pressed; }});
    EXPECT_EQ(wait(progress), VNK_CANCEL) << vnkErrorMessage();
    const auto late = Clock::now() - pressed;
    EXPECT_LT(late, kMost);
    RecordProperty("milliseconds",
                   static_cast<int>(std::chrono::duration_cast<std::chrono::milliseconds>(late).count()));
  }
}

TEST_F(WebTranslation, TheOnlineServiceSaysWhatItRefuses) {
  const TempFolder folder;
  OnlineService service(address + "/");
  ASSERT_EQ(service.Login("me@example.com", "a+b&c", ""), 0) << vnkErrorMessage();
  for (const auto& [content, message] : {std::pair("one too many", "[-TMF-]"), {"broken", "The document is broken."}}) {
    ASSERT_EQ(vnkWriteFile(folder.file("a.pdf"), content), 0);
    VNKProgress progress;
    EXPECT_NE(service.UploadDocument(folder.file("a.pdf"), languageOf("en"), languageOf("es"), progress), 0);
    EXPECT_NE(std::string(vnkErrorMessage()).find(message), std::string::npos) << vnkErrorMessage();
  }
}

TEST(Http, AddressesAreCompleted) {
  EXPECT_EQ(vnkHttpComplete("translate.example.com/v3/"), "https://translate.example.com/v3/");
  EXPECT_EQ(vnkHttpComplete("http://example.com"), "https://example.com");
  EXPECT_EQ(vnkHttpComplete("localhost:80/a"), "http://localhost:80/a");
  EXPECT_EQ(vnkHttpGetHost("https://me:pass@Example.com:8/a@b"), "example.com:8");
  EXPECT_EQ(vnkHttpEncode("a+b&c d"), "a%2Bb%26c%20d");
}

TEST_F(WebTranslation, RedirectsAreFollowedAsBrowsersDo) {
  const std::string form = "Content-Type: text/x";
  for (const auto& [status, told] : {std::pair("302", "GET  None"), {"303", "GET  None"}, {"307", "POST a=b text/x"}}) {
    std::string reply;
    const VNKHttpRequest request{
        .address = "http://" + address + "/moved/" + status, .headers = {form}, .post = true, .body = "a=b"};
    EXPECT_EQ(vnkHttpAsk(request, reply), 0) << vnkErrorMessage();
    EXPECT_EQ(reply, told);
  }
}

TEST_F(WebTranslation, ADownloadIsThereWhenItIsWhole) {
  const TempFolder folder;
  const std::string path = folder.file("told"), server = "http://" + address;
  ASSERT_EQ(vnkHttpDownload({.address = server + "/moved/303"}, path), 0) << vnkErrorMessage();
  std::string content;
  EXPECT_EQ(vnkReadFile(path, content), 0);
  EXPECT_EQ(content, "GET  None");
  EXPECT_NE(vnkHttpDownload({.address = server + "/status500/"}, path), 0);
  EXPECT_EQ(vnkReadFile(path, content), 0);
  EXPECT_EQ(content, "GET  None");
}
