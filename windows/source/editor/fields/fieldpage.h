// A page of a field's properties.
#pragma once

#include "dkd/document/dkdoc.h"
#include "dkd/form/dkfieldedit.h"
#include "platform/dialog.h"
#include "utils/qttext.h"

class FieldPage : public CPropertyPage {
 public:
  FieldPage(const char* form, DKDict* widget) : CPropertyPage(form), widget_(widget) {}

  bool OnOK() override { return accepted_ = true; }
  /// The page was shown, and the user wants what stands there.
  bool IsAccepted() const { return accepted_; }
  /// Changes the field. Returns 0 or an error code.
  virtual int Apply() = 0;
  bool IsRestyled() const { return restyled_; }

 protected:
  DKDict* widget() const { return widget_; }
  DKDoc* doc() const { return widget_->doc; }
  void Restyled(bool changed) { restyled_ |= changed; }
  bool SetFlags(std::int64_t bits, bool on) {
    const std::int64_t flags = dkFieldGetFlags(widget_);
    return dkAcroFormSetFieldFlags(doc(), widget_, on ? flags | bits : flags & ~bits);
  }
  static istr toIstr(const QString& text) { return text.toStdU16String(); }

 private:
  DKDict* const widget_;
  bool accepted_ = false, restyled_ = false;
};
