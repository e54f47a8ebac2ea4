// The editor's window for programs that take pictures of it: it is there as long as this object.
#pragma once

#include "tests/windows/editorwindow.h"

class EditorLook : public EditorWindow {
 public:
  EditorLook() {
    SetUpTestSuite();
    SetUp();
  }
  ~EditorLook() override { TearDown(); }
  void TestBody() override {}
  using EditorWindow::answering;
  using EditorWindow::document;
  using EditorWindow::frame;
  using EditorWindow::run;
  using EditorWindow::view;
};
