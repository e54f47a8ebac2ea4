// A translation service on the web: JSON over https, with a key.
#pragma once

#include "talvek3/translate/transtext.h"

class WebTranslator : public Translator {
 public:
  /// `address`: up to where the name of an operation follows. The key goes nowhere else.
  WebTranslator(std::string address, std::string key);

  int GetLanguages(std::vector<TransLanguage>& languages) override;
  int Translate(std::vector<std::string>& paragraphs, const std::string& to, VNKProgress& progress) override;
  /// What the service says of how much was used; empty when it doesn't tell.
  std::string GetUsage() const;

 private:
  std::string addressOf(const char* operation) const;
  int ask(const std::string& address, const std::string* body, std::string& reply, VNKProgress* progress) const;
  int translateBatch(std::string& text, const std::string& to, VNKProgress& progress);

  const std::string address_, key_;
};
