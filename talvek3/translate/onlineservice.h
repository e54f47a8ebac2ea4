// The online translation service: it keeps documents, has their text translated by people or machines, and gives back
// finished PDF files. Jobs that take long are tasks there, which are asked for until they end.
#pragma once

#include <string>
#include <vector>

class VNKProgress;
struct VNKHttpRequest;

struct OnlineLanguage {
  std::string displayName, language, code, variation, nativeName;
  int id = 0;
  /// As people choose it: "Spanish - español".
  std::string GetText() const;
};

class OnlineService {
 public:
  /// `address`: as people type it.
  explicit OnlineService(std::string_view address);
  const std::string& address() const { return address_; }
  bool IsLoggedIn() const { return !session_.empty(); }

  // Each returns 0 or an error code; the message is the service's own where it has one.

  int Login(const std::string& user, const std::string& password, const std::string& clientKey);
  int GetLanguages(std::vector<OnlineLanguage>& languages);
  /// Has the XLIFF file of a document made.
  int UploadDocument(const std::string& path, const OnlineLanguage& from, const OnlineLanguage& to,
                     VNKProgress& progress);
  int DownloadXliff(const std::string& path, VNKProgress* progress);
  /// Takes a translated file into its document; `summary` says what has become of it.
  int UploadXliff(const std::string& path, std::string& summary, VNKProgress& progress);
  /// Builds the translated document, or a preview of it.
  int DownloadPdf(bool final, const std::string& path, VNKProgress& progress);
  /// What a translated document was made from, which names it by a number of its own.
  int DownloadOriginal(const std::string& uid, const std::string& path, VNKProgress& progress);
  int GetOldestDocument(std::string& name);
  int DeleteOldestDocument();
  /// Of the account, for the browser.
  std::string GetAccountPage() const { return address_ + "/segments/list"; }
  /// Where letters are dealt with that the fonts of a translation lack.
  std::string GetFontPage(int translation) const;

  int target = -1;             ///< the translation that was last worked on
  std::string stem, language;  ///< of it, for the names of files

 private:
  VNKHttpRequest requestFor(const char* path, const std::string& fields) const;
  int download(const char* operation, const std::string& fields, std::string_view ending, const std::string& path,
               VNKProgress* progress) const;
  int post(const char* path, const std::string& fields, std::string& reply, VNKProgress* progress) const;
  int upload(const char* path, const std::string& head, const std::string& file, std::string& reply,
             VNKProgress* progress) const;
  int runTask(const char* path, const std::string& fields, VNKProgress& progress) const;
  int waitForTask(int task, VNKProgress& progress) const;
  std::string ofTarget() const;

  std::string address_, session_;
};

/// The server that an XLIFF file names, or nothing.
std::string onlineFindServer(const std::string& path);
