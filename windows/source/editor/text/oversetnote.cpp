#include "editor/text/oversetnote.h"

#include "commandnames.h"
#include "platform/busy.h"
#include "platform/command.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/help.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"

namespace {

constexpr int kRest = 1500;  // milliseconds without an edit
constexpr char kDontAskAgain[] = "OversetWarning/DontAskAgain";

}  // namespace

OversetNote::OversetNote(CTalvekSevoView& view, std::function<int()> findPage)
    : view_(view), findPage_(std::move(findPage)) {
  timer_.setSingleShot(true);
  timer_.setInterval(kRest);
  QObject::connect(&timer_, &QTimer::timeout, &timer_, [this] { show(); });
}

void OversetNote::Begin() {
  told_ = true;
  SetStatusText(translated("There is no room here for all of the text. The rest is kept, and comes back with room."));
  timer_.start();
}

void OversetNote::End() {
  timer_.stop();
  if (told_) SetStatusText({});
  told_ = false;
  HideNotice(notice_);
}

void OversetNote::Check() {
  if (told_ && findPage_() < 0) End();
}

void OversetNote::show() {
  if (CBusyScope::busy()) return timer_.start();
  const int page = findPage_();
  if (page < 0 || profile().value(kDontAskAgain).toInt()) return;
  const QString name = GetPageName(GetActiveDKDoc(), page);
  const auto help = [](const char* topic) { return [topic] { ShowHelpTopic(topic); }; };
  notice_ = ShowNotice(translated("Page %1").arg(name) + QStringLiteral(": ") +
                           translated("There is too much text for this text box") + QStringLiteral(". ") +
                           translated("When text overflows (becomes 'overset'), a red square is shown at the "
                                      "bottom-right corner of the text box."),
                       {{translated("Go to page") + u' ' + name, [this, page] { view_.GoToPageIndex(page); }},
                        {translated("Text Fitting"), [] { CommandRouter::get().Run(Cmd::TextFitting); }},
                        {translated("How to make the box bigger"), help("Oversettext")},
                        {translated("How to make the text smaller"), help("Oversettext")},
                        {translated("How to use text-fitting to do it automatically"), help("TextFitting")},
                        {translated("Don't tell me again"), [this] {
                           profile().setValue(kDontAskAgain, 1);
                           HideNotice(notice_);
                         }}});
}
