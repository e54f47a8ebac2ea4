// Signing in the window, and what the window says of signatures.
#include <sys/resource.h>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>
#include <csignal>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "dkd/security/dksign.h"
#include "dkd/visual/dksigngroup.h"
#include "editor/pages/pageops.h"
#include "editor/signing/signaturepictures.h"
#include "editor/signing/signingcommands.h"
#include "global/vnkfile.h"
#include "platform/profile.h"
#include "sevo/document/docsignatures.h"
#include "sevo/shell/statusbar.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/signer.h"
#include "tests/windows/editorwindow.h"

namespace {

// Tests that drive the editor window as a user would: a drag over the page starts signing, and a
// list of handlers given to answering() replies to the dialogs in the order they come up. open()
// must come before sign(), since the drag needs a page to land on. After that the tests compare
// three views of the same signatures: the list from signatures(), the text in the status bar and
// the rows of the signatures pane. Anna's identity is shared by the whole suite, while documents
// are opened per test.
class Signing : public EditorWindow {
 protected:
  // GoogleTest calls this once before the first test of the suite. The base class goes first, then
  // Anna's certificate file is written, which sign() and the failure test later read by the same
  // name and password.
  static void SetUpTestSuite() {
    EditorWindow::SetUpTestSuite();
    anna_ = new Person(makePerson("Anna", true));
    anna_->Write(folder().file("anna.p12"), "pw");
  }
  static void TearDownTestSuite() { delete anna_; }

  // Opens a page that says something.
  QString open(const char* name) {
    const std::string path = folder().write(name, PdfBuilder::Page("0 0 9 9 re f").File());
    EXPECT_TRUE(frame().OpenFile(QString::fromStdString(path)));
    return QString::fromStdString(path);
  }
  // The rectangle is x, y, width and height on the page, so the default spans 20 to 140 across and
  // 20 to 70 in height. It is converted to the viewport's coordinates, since that widget gets the
  // mouse events. An ASSERT that fails here leaves this helper but not the test that called it.
  void drag(const QRectF& rect = {20, 20, 120, 50}) {
    ASSERT_TRUE(run(Cmd::DigitallySign));
    const QRect place = view().PageRectToClient(0, rect);
    QWidget* window = view().viewport();
    QTest::mousePress(window, Qt::LeftButton, {}, place.topLeft());
    QTest::mouseMove(window, place.center());
    QTest::mouseRelease(window, Qt::LeftButton, {}, place.bottomRight());
  }
  // Chooses Anna's file in the dialog, with a wrong password first.
  void sign(const QRectF& rect = {20, 20, 120, 50}) {
    // The inner handler runs after this lambda has returned, so it copies the password pointer.
    // That is sound for the string literals used here.
    const auto type = [](const char* password) {
      return [=](QDialog& dialog) {
        dialog.findChild<QLineEdit*>("password")->setText(password);
        dialog.accept();
      };
    };
    const auto browse = [](QDialog& dialog) { dialog.findChild<QPushButton*>("browse")->click(); };
    const auto ok = [](QDialog& dialog) { dialog.accept(); };
    const QString file = QString::fromStdString(folder().file("anna.p12"));
    // The order is that of the user's steps: browse, pick the file, a wrong password, the right
    // one, confirm. The second password handler is there because a wrong password leads to another
    // prompt and doesn't end the signing.
    answering({browse, chooseFile(file), type("wrong"), type("pw"), ok}, [&] { drag(rect); });
  }
  // AreIntact() is called first for its effect, and its result is dropped. The list is returned by
  // reference, so tests ask again after a change instead of holding on to an earlier result.
  const std::vector<DKSignature>& signatures() {
    document().GetSignatures().AreIntact();
    return document().GetSignatures().Get();
  }
  // The label holds HTML, so a quotation mark in it is to be expected as &quot;.
  QString status() { return frame().GetStatusBar().findChild<QLabel*>("signatures")->text(); }

  static Person* anna_;
};
Person* Signing::anna_;

// Presses the button with this caption, compared without the & that marks its shortcut letter.
// Where no button matches, the test is marked as failed and the handler returns without closing
// the dialog.
std::function<void(QDialog&)> answer(const char* caption) {
  return [=](QDialog& dialog) {
    for (QPushButton* button : dialog.findChildren<QPushButton*>())
      if (button->text().remove(u'&') == QLatin1String(caption)) return button->click();
    ADD_FAILURE() << "no button " << caption;
  };
}

std::function<void(QDialog&)> name(const char* text) {
  return [=](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("name")->setText(text);
    dialog.accept();
  };
}

}  // namespace

TEST_F(Signing, ADocumentIsSignedCheckedAndTrusted) {
  open("contract.pdf");
  sign();
  ASSERT_EQ(signatures().size(), 1u);
  EXPECT_FALSE(document().IsModified()) << "it is saved";
  EXPECT_EQ(signatures()[0].content, DKSigned::Whole) << signatures()[0].reason;
  EXPECT_TRUE(status().contains("is certified")) << "nobody needs to vouch for the user: " << status().toStdString();
  // The comma drops what Remove() returns and yields 0, the value that ChangeTrust() is then
  // expected to hand back.
  const auto forget = [](SignatureTrust& trust) { return trust.Remove(DKTrustGroup::UserSelfSigned), 0; };
  ASSERT_EQ(document().GetSignatures().ChangeTrust(forget), 0);
  EXPECT_TRUE(status().contains("has problems")) << status().toStdString();
  auto& field = *frame().GetStatusBar().findChild<QLabel*>("signatures");
  // Takes one pixel near each upper corner, with two pixels between it and the side: for a picture
  // 100 wide these are x = 2 and x = 97.
  const auto colours = [&] {
    const QImage picture = field.grab().toImage();
    return std::pair(picture.pixelColor(2, 2), picture.pixelColor(picture.width() - 3, 2));
  };
  const auto before = colours();
  EXPECT_GT(before.first.lightness(), 150);
  // The label must keep its colours whatever background its parent has, so the same two pixels are
  // compared after the parent's role has changed.
  field.parentWidget()->setBackgroundRole(QPalette::Button);  // as beside bars
  EXPECT_EQ(colours(), before);

  QTest::mouseClick(&field, Qt::LeftButton);
  ASSERT_TRUE(frame().GetPane(Cmd::Signatures)->isVisible());
  auto* tree = frame().GetPane(Cmd::Signatures)->findChild<QTreeWidget*>();
  // Joins the rows in the order parent, then children, whether they are expanded or not. The
  // position of a row in the joined text is thus its position for the iterator too.
  const auto texts = [&] {
    QStringList all;
    for (QTreeWidgetItemIterator row(tree); *row; ++row) all << (*row)->text(0);
    return all.join('|');
  };
  EXPECT_EQ(texts(),
            "Anna|Signed on: " + dateText(signatures()[0].signedOn) +
                "|Signature is sound, but its signer is not trusted yet|self-signed certificate|Document has not been "
                "modified since this signature was applied|Others may still fill in fields, comment and sign|Signature "
                "Details|Anna");
  QTreeWidgetItemIterator last(tree);
  // The iterator starts at row 0, so seven steps lead to the eighth and last row of the text
  // expected above: the certificate "Anna" below "Signature Details".
  last += 7;
  tree->setCurrentItem(*last);
  QTest::qWait(700);
  // The button is looked up without a name, so the first one in the pane is clicked. Trusting the
  // selected certificate undoes the effect of forget, which the row and the status bar then show.
  frame().GetPane(Cmd::Signatures)->findChild<QPushButton*>()->click();
  EXPECT_TRUE(texts().contains("|Signature is valid|Document has not")) << texts().toStdString();
  EXPECT_TRUE(status().contains("is certified")) << status().toStdString();
  frame().GetPane(Cmd::Signatures)->hide();

  EXPECT_EQ(document().GetUndoName(), "Digital Signature");
  // Undoing the signature asks first. The same command is run twice, as the answer alone decides
  // whether the signature stays or goes.
  answering({answer("Keep the Signature")}, [&] { run(Cmd::Undo); });
  EXPECT_EQ(signatures().size(), 1u) << "the user wants to keep it";
  answering({answer("Edit Anyway")}, [&] { run(Cmd::Undo); });
  EXPECT_TRUE(signatures().empty());
}

TEST_F(Signing, TheFirstEditAsksAndASecondSignatureLeavesTheFirstValid) {
  const QString path = open("twice.pdf");
  sign();
  const std::string once = readWholeFile(path.toStdString());
  // Drags over the very rectangle of the first signature, which brings up a question in place of
  // the signing dialog.
  answering({answer("Another Place")}, [&] { drag(); });
  EXPECT_EQ(signatures().size(), 1u) << "a second one would hide the first";
  // Starts at x = 150, to the right of the first signature, which ends at 140, so the question
  // about hiding it doesn't come up.
  sign({150, 20, 100, 50});  // reaches out of the page
  ASSERT_EQ(signatures().size(), 2u);
  // The first signature no longer covers the whole file, but what came after it is a further
  // signature, which is told apart from a change.
  EXPECT_EQ(signatures()[0].content, DKSigned::Cosigned) << signatures()[0].reason;
  EXPECT_TRUE(status().contains("Anna&quot; (Page 1, ")) << status().toStdString();
  ASSERT_TRUE(run(Cmd::Signatures));
  const auto* tree = frame().GetPane(Cmd::Signatures)->findChild<QTreeWidget*>();
  EXPECT_EQ(tree->findItems("Page 1 shows: ", Qt::MatchStartsWith | Qt::MatchRecursive).size(), 1)
      << "what the second signer wrote";
  frame().GetPane(Cmd::Signatures)->hide();
  const std::string twice = readWholeFile(path.toStdString());
  // A signature covers exact bytes, so the second one has to be appended behind what the first had
  // signed. Rewriting the file would break the first.
  EXPECT_TRUE(twice.starts_with(once));

  const QString other = QString::fromStdString(folder().file("other.pdf"));
  // Saving under another name and saving a copy must both pass on the signed bytes as they are,
  // for the same reason.
  ASSERT_TRUE(document().OnSaveDocument(other));
  EXPECT_EQ(readWholeFile(other.toStdString()), twice);
  const std::string sent = folder().file("sent.pdf");
  ASSERT_EQ(document().SaveCopy(QString::fromStdString(sent)), 0);
  EXPECT_EQ(readWholeFile(sent), twice);

  // An edit that harms signatures, used to see when the question is asked. Each turn that goes
  // through adds 1 to the page's rotation.
  const auto turn = [&] {
    document().Edit("Rotate Pages", DK_PERM_ASSEMBLE, {DocChange::PageList, 0, 0},
                    [&] { return RotatePages(document().GetDKDoc(), {0}, 1); });
  };
  const auto rotation = [&] { return dkDocGetPage(document().GetDKDoc(), 0)->rotation; };
  // Three ways to decline: Escape, the button, and the button again after a letter typed into the
  // page. None of them may leave a trace, so the rotation is still 0 and the document unmodified
  // afterwards.
  answering({[](QDialog& dialog) { QTest::keyClick(&dialog, Qt::Key_Escape); }}, turn);
  answering({answer("Keep the Signature")}, turn);
  view().SetToolMode(CTalvekSevoView::TextTool);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {30, 50}).toPoint()));
  answering({answer("Keep the Signature")}, [&] { QTest::keyClicks(&view(), "a"); });
  EXPECT_EQ(rotation(), 0);
  EXPECT_FALSE(document().IsModified());
  answering({answer("Edit Anyway")}, turn);
  // The empty list holds no reply for a dialog: after "Edit Anyway" the next edit has to go
  // through without a question. Two turns went through, hence the rotation of 2.
  answering({}, turn);
  EXPECT_EQ(rotation(), 2) << "asked once for all edits";
  ASSERT_TRUE(document().DoSave());
  ASSERT_EQ(signatures().size(), 2u);
  EXPECT_EQ(signatures()[0].content, DKSigned::Changed);
  // Saving doesn't bring the question back either.
  answering({}, turn);
}

TEST_F(Signing, PeopleReadWhatWasChangedLaterInTheirWords) {
  const QString path = open("changed.pdf");
  sign();
  const std::string file = readWholeFile(path.toStdString());
  // Searching from the end finds the latest version of the page object and the latest startxref.
  // The 1 skips the line break before the object, and the 10 skips the nine letters of "startxref"
  // and its line break, so that table is where the number begins.
  const std::size_t begin = file.rfind("\n3 0 obj") + 1, table = file.rfind("startxref") + 10;
  std::string page = file.substr(begin, file.find("endobj", begin) - begin) + "endobj\n";
  page.insert(page.find("<<") + 2, "/Rotate 90");
  char entry[32];
  // An entry in a PDF cross-reference table is exactly 20 bytes long, line break included. The
  // offset is the size of the signed file, since the changed page is put right behind it: a file
  // of 1234 bytes gives 0000001234.
  std::snprintf(entry, sizeof entry, "%010zu 00000 n \n", file.size());
  // Builds an incremental update by hand: the new page object, a table with that one entry, and a
  // trailer whose Prev leads to the older table for all other objects. The new table begins behind
  // the file and the page, so its offset is the sum of both sizes.
  const std::string turned = file + page + "xref\n3 1\n" + entry + "trailer\n<</Size 99/Root 1 0 R/Prev " +
                             std::to_string(std::stoul(file.substr(table))) + ">>\nstartxref\n" +
                             std::to_string(file.size() + page.size()) + "\n%%EOF\n";
  for (const auto& [bytes, text] :
       {std::pair(turned, "changed later: Page 1"), std::pair(file + page, "changed later: Structure of the file")}) {
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("later.pdf", bytes))));
    ASSERT_EQ(signatures().size(), 1u);
    ASSERT_TRUE(run(Cmd::Signatures));
    const auto* tree = frame().GetPane(Cmd::Signatures)->findChild<QTreeWidget*>();
    EXPECT_FALSE(tree->findItems(text, Qt::MatchExactly | Qt::MatchRecursive).empty()) << signatures()[0].reason;
    frame().GetPane(Cmd::Signatures)->hide();
  }
}

TEST_F(Signing, AnOutdatedCertificateSignsOnlyWhenItsUserWantsThat) {
  open("late.pdf");
  // The last argument of -1 makes a certificate that has already run out.
  makePerson("Late", true, nullptr, nullptr, -1).Write(folder().file("late.p12"), "pw");
  const auto browse = [](QDialog& dialog) { dialog.findChild<QPushButton*>("browse")->click(); };
  const QString file = QString::fromStdString(folder().file("late.p12"));
  const auto unlock = [](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("password")->setText("pw");
    dialog.accept();
  };
  const auto sign = [](QDialog& dialog) { dialog.findChild<QPushButton*>("ok")->click(); };
  const auto cancel = [](QDialog& dialog) { dialog.reject(); };
  // Pressing "ok" with the outdated certificate raises a question. "Choose Another" leads back to
  // the signing dialog, which is then cancelled, so nothing gets signed.
  answering({browse, chooseFile(file), unlock, sign, answer("Choose Another"), cancel}, [&] { drag(); });
  EXPECT_TRUE(signatures().empty());
}

TEST_F(Signing, OthersFillInAndCommentWithoutHarmToTheSignature) {
  // The objects refer to each other by number: the page comes with objects 1 to 4, so the two
  // added below become 5, the field, and 6, the comment. Their order must match the Fields and
  // Annots arrays.
  PdfBuilder pdf = PdfBuilder::Page("0 0 9 9 re f");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf 0 g)/Fields[5 0 R]>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Annots[5 0 R 6 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/F 4/Rect[10 75 110 95]/FT/Tx/T(date)>>");
  pdf.Add("<</Type/Annot/Subtype/Text/F 28/Rect[170 70 190 90]/Contents(Void by May)>>");
  const std::string path = folder().write("agreement.pdf", pdf.File());
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
  sign();
  const std::string once = readWholeFile(path);
  view().SetToolMode(CTalvekSevoView::HandTool);
  // The same area as the field's Rect, given as position and size: 10 to 110 across and 75 to 95
  // in height, so the click lands at 60, 85. The signature ends at 70 and doesn't cover it.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, view().PageRectToClient(0, QRectF(10, 75, 100, 20)).center());
      answering({}, [&] { QTest::keyClicks(frame().focusWidget(), "2 May"); });


  const auto page = [&] { return dkDocGetPage(document().GetDKDoc(), 0); };
  // Makes a change under the permission to annotate, with no reply ready for a question, and
  // saves. The signed bytes must still be the beginning of the file and the signature must still
  // be there. The change returns 0 for success.
  const auto edit = [&](const std::function<int()>& change) {
    answering({}, [&] { EXPECT_TRUE(document().Edit("Note", DK_PERM_ANNOTATE, {DocChange::Annots, 0, 0}, change)); });
    ASSERT_TRUE(document().DoSave());
    EXPECT_TRUE(readWholeFile(path).starts_with(once));
    ASSERT_EQ(signatures().size(), 1u);
  };
  edit([&] {
    DKNewComment note;
    note.subtype = DKN.Text;
    note.rect = {28, 160, 8, 180};
    return dkAnnotItemNew(page(), note) ? 0 : 1;
  });
  // The status bar may catch up with a change later, so its text is polled for up to three
  // seconds.
  const auto says = [&](const char* text) { return QTest::qWaitFor([&] { return status().contains(text); }, 3000); };
  EXPECT_TRUE(says("is certified. Fields were filled in later. Commented later on page 1")) << status().toStdString();
  // Index 1 in Annots is the comment "Void by May", which was there when the document was signed;
  // index 0 is the field. Adding a comment was harmless, but taking away a signed one is not.
  edit([&] { return dkPageDeleteAnnot(page(), 1); });
  EXPECT_TRUE(says("has problems. Fields were filled in later. Commented later"))
      << "a signed comment is gone: " << status().toStdString();
  // The content still counts as filled in. The missing comment shows in the status bar and in the
  // rows of the pane instead.
  EXPECT_EQ(signatures()[0].content, DKSigned::Filled) << signatures()[0].reason;
  QStringList told;
  auto* tree = frame().GetPane(Cmd::Signatures)->findChild<QTreeWidget*>();
  for (QTreeWidgetItemIterator row(tree); *row; ++row) told << (*row)->text(0);
  EXPECT_TRUE(told.contains("Since this signature was applied, signed comments were taken away or changed"));
  EXPECT_TRUE(told.contains("Comments that were signed and taken away later: Page 1, \"Void by May\""))
      << told.join('|').toStdString();
}

// Whoever types on doesn't see the question at once.
TEST_F(Signing, LettersThatWereTypedForTheTextAnswerNoQuestion) {
  open("typed.pdf");
  sign();
  const auto typeOn = [&](QDialog& dialog) {
    // Mixes letters with Space and Enter, which would normally press the focused button. The keys
    // follow one another by 130 ms, like steady typing, and none of them may close the dialog.
    for (const char letter : {'n', 'd', ' ', 'e', 'k', ' ', '\r'}) {
      QTest::keyClick(dialog.focusWidget(), letter);
      QTest::qWait(130);
    }
    EXPECT_TRUE(dialog.isVisible());
    // After a pause in the typing the keys count again. A letter still does nothing, but Space
    // presses the focused button.
    QTest::qWait(600);
    QTest::keyClick(dialog.focusWidget(), 'e');
    EXPECT_TRUE(dialog.isVisible()) << "letters alone press no button";
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Space);
    EXPECT_FALSE(dialog.isVisible());
  };
  view().SetToolMode(CTalvekSevoView::TextTool);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {30, 50}).toPoint()));
  answering({typeOn}, [&] { QTest::keyClicks(&view(), "a"); });
  EXPECT_FALSE(document().IsModified());
  // The button that Space pressed was thus the harmless one: the letter wasn't entered and the
  // signature is kept.
  EXPECT_TRUE(document().GetSignatures().AreKept());
}

TEST_F(Signing, OnesOwnCertificatesAreOfferedAndTrusted) {
  const std::string file = vnkPathJoin(GetCertificateFolder(), "ben.p12");
  vnkMkdirs(GetCertificateFolder());
  makePerson("Ben", true).Write(file, "");
  const std::string own = vnkPathJoin(GetCertificateFolder(), "aaron.p12");
  // Aaron's certificate has run out. It lies in the same folder as Ben's, to show that such a
  // certificate is left out of the list.
  makePerson("Aaron", true, nullptr, nullptr, -1).Write(own, "");
  // Clears the stored signing settings, so that the outcome doesn't depend on what earlier tests
  // left there.
  profile().remove("DigitalSig");
  open("own.pdf");
  // A picture of the signature is made on the way.
  const auto define = [](QDialog& dialog) { dialog.findChild<QPushButton*>("define")->click(); };
  const auto sign = [](QDialog& dialog) {
    EXPECT_EQ(dialog.findChild<QComboBox*>("picture")->currentText(), "Mine");
    EXPECT_EQ(dialog.findChild<QComboBox*>("certificate")->findText("Aaron"), -1);
    dialog.accept();
  };
  // The picture is taken from a PDF, here the very document that is being signed.
  const QString picture = QString::fromStdString(folder().file("own.pdf"));
  answering({define, chooseFile(picture), name("Mine"), sign}, [&] { drag(); });
  ASSERT_EQ(signatures().size(), 1u);
  EXPECT_EQ(signatures()[0].chain[0].name, u"Ben");
  EXPECT_EQ(dkSignaturesGetState(signatures()), DKSignedState::Certified) << signatures()[0].reason;
  // The certificate folder and the pictures outlast this test, so what was put there is removed
  // again. Otherwise later tests would find these certificates and this picture on offer.
  vnkUnlink(file);
  vnkUnlink(GetSignaturePicturePath("Mine"));
  vnkUnlink(own);
}

TEST_F(Signing, WhoHasNoCertificateCreatesOne) {
  open("own.pdf");
  const auto create = [](QDialog& dialog) { dialog.findChild<QPushButton*>("create")->click(); };
  const auto fill = [](QDialog& dialog) {
    const auto enter = [&dialog](const char* field, const char* text) {
      dialog.findChild<QLineEdit*>(field)->setText(text);
    };
    const auto* ok = dialog.findChild<QPushButton*>("ok");
    enter("name", "Berta Baker");
    enter("password", "secret");
    // Two letters are swapped on purpose: the button has to stay disabled until both entries
    // agree.
    enter("again", "secert");
    EXPECT_FALSE(ok->isEnabled()) << "the passwords differ";
    enter("again", "secret");
    EXPECT_TRUE(ok->isEnabled());
    dialog.accept();
  };
  const auto sign = [](QDialog& dialog) { dialog.accept(); };
  answering({create, fill, sign}, [&] { drag(); });
  ASSERT_EQ(signatures().size(), 1u);
  EXPECT_EQ(signatures()[0].content, DKSigned::Whole) << signatures()[0].reason;
  EXPECT_EQ(signatures()[0].chain.front().name, u"Berta Baker");
}

TEST_F(Signing, WhatFailsLeavesDocumentAndFile) {
  const QString path = open("kept.pdf");
  const std::string before = readWholeFile(path.toStdString());
  const auto annots = [&] { return dkPageGetAnnotCount(dkDocGetPage(document().GetDKDoc(), 0)); };
  // Cancelling the dialog must not leave an empty signature field on the page.
  answering({[](QDialog& dialog) { dialog.reject(); }}, [&] { drag(); });
  EXPECT_EQ(annots(), 0);

  std::unique_ptr<DKIdentity> identity;
  ASSERT_EQ(DKIdentity::Load(folder().file("anna.p12"), "pw", identity), 0);
  rlimit limit{}, none{};
  getrlimit(RLIMIT_FSIZE, &limit);
  // The soft limit stays 0, so no file can grow. The hard limit is kept as it was, because a
  // process without privileges can't raise it again once lowered.
  none.rlim_max = limit.rlim_max;
  // Going over the limit sends SIGXFSZ, which ends the process by default. When it is ignored, the
  // write fails with an error that Sign() can report.
  signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &none);
  const QString message = messageOf([&] { EXPECT_FALSE(document().Sign(0, {60, 10, 20, 110}, *identity, {})); });
  // The limit holds for the whole process, so it is lifted before anything else may need to write
  // a file.
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_TRUE(message.contains("has not been changed")) << message.toStdString();
  EXPECT_EQ(annots(), 0);
  EXPECT_FALSE(document().IsModified());
  EXPECT_FALSE(document().CanUndo());
  // Failure has to be complete: no field on the page, nothing to undo, and the same bytes on disk
  // as before.
  EXPECT_EQ(readWholeFile(path.toStdString()), before);
}

TEST_F(Signing, TrustedCertificatesAreAddedAndDeleted) {
  const QString file = QString::fromStdString(folder().write("ben.cer", makePerson("Ben", true).GetDer()));
  const auto trusted = [&] {
    QStringList names;
    for (const DKCertificate& each : document().GetSignatures().GetTrust().List(DKTrustGroup::UserAnchor))
      names << QString::fromStdU16String(each.name);
    return names;
  };
  // Other certificates may be trusted already, so later lists are compared with this one and not
  // with an empty list.
  const QStringList before = trusted();
  const auto manage = [&] { ASSERT_TRUE(run(Cmd::ManageTrustedCertificates)); };
  const auto add = [](QDialog& dialog) { dialog.findChild<QPushButton*>("add")->click(); };
  // Deletes the last row, which is where a certificate that was just added appears.
  const auto remove = [](QDialog& dialog) {
    auto* rows = dialog.findChild<QTreeWidget*>("anchors");
    rows->setCurrentItem(rows->topLevelItem(rows->topLevelItemCount() - 1));
    dialog.findChild<QPushButton*>("delete")->click();
  };
  const auto ok = [](QDialog& dialog) { dialog.accept(); };
  const auto cancel = [](QDialog& dialog) { dialog.reject(); };

  // What is added in the dialog takes effect on "ok". Cancelling drops it.
  answering({add, chooseFile(file), cancel}, manage);
  EXPECT_EQ(trusted(), before);
  answering({add, chooseFile(file), ok}, manage);
  EXPECT_EQ(trusted(), before + QStringList("Ben"));
  // Ben is trusted already, so adding him again brings up a message. Deleting a single row then
  // restores the first list, which shows that no second entry was made.
  answering({add, chooseFile(file), press(QMessageBox::Ok), remove, ok}, manage);
  EXPECT_EQ(trusted(), before);
}

TEST_F(Signing, PicturesOfSignaturesAreMadeInsertedAndDeleted) {
  QImage picture(60, 30, QImage::Format_RGB32);
  picture.fill(Qt::white);
  for (int x = 10; x < 50; ++x) picture.setPixel(x, 15, 0);
  const QString file = QString::fromStdString(folder().file("scan.png"));
  ASSERT_TRUE(picture.save(file));
  open("page.pdf");
  answering({chooseFile(file), name("Anna")}, [&] { ASSERT_TRUE(run(Cmd::NewSignature)); });
  // The name is taken now, so a question has to be confirmed before the picture is replaced.
  answering({chooseFile(file), name("Anna"), press(QMessageBox::Yes)}, [&] { ASSERT_TRUE(run(Cmd::NewSignature)); });
  folder().write("unrelated", "");

  QAction* entry = nullptr;
  // Each saved picture has a menu entry with its name. The search goes through the menus of the
  // whole window, and the last match is kept.
  for (QMenu* menu : frame().findChildren<QMenu*>()) {
    for (QAction* each : menu->actions()) entry = each->text() == "Anna" ? each : entry;
  }
  ASSERT_TRUE(entry);
  entry->trigger();
  EXPECT_TRUE(dkPageHasSignature(view().GetCurrentDKPage(), "Anna"));
  EXPECT_EQ(document().GetUndoName(), "Insert Signature");

  // From what is selected: the signature that was inserted.
  const auto fromSelection = [](QDialog& dialog) { dialog.accept(); };
  answering({fromSelection, name("Copy")}, [&] { ASSERT_TRUE(run(Cmd::NewSignature)); });
  const auto remove = [](QDialog& dialog) {
    auto* rows = dialog.findChild<QTreeWidget*>();
    // Two rows, "Anna" and "Copy": saving "Anna" a second time replaced the picture and added
    // none.
    EXPECT_EQ(rows->topLevelItemCount(), 2);
    rows->selectAll();
    dialog.findChild<QPushButton*>("delete")->click();
    // Deleting takes effect at once, unlike in the dialog for trusted certificates: although this
    // one is rejected, no picture is left and the command is disabled.
    dialog.reject();
  };
  answering({remove}, [&] { ASSERT_TRUE(run(Cmd::DeleteSignatures)); });
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::DeleteSignatures));
}
