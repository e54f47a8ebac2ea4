// The box in which a font is chosen: the families of the open document first, then the installed ones, each in its own
// letters.
#pragma once

#include <QComboBox>
#include <cstdint>
#include <string>
#include <string_view>

class DKFont;
struct DKDoc;

class CCustFontComboBox : public QComboBox {
 public:
  CCustFontComboBox();

  /// Shows the family of a font by its name, as files have it; nothing for an empty one.
  void SelectFont(std::string_view name);

  struct Choice {
    std::string name;        ///< of the family's usual font; empty where no font is chosen
    bool installed = false;  ///< rather than one of the document
  };
  /// What stands in the field, chosen or typed.
  Choice GetChoice();
  /// The font of a choice; nullptr when there is none. An installed one comes into the document by it.
  static DKFont* Load(DKDoc* doc, const Choice& choice);

  /// Makes `fonts` a kind of control that forms can have.
  static void Register();

 protected:
  void showPopup() override;

 private:
  void fill();
  std::uint64_t filledFor_ = 0, changes_ = 0;  ///< the document whose fonts are listed
};
