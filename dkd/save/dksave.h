// Writes a whole document as a new file.
#pragma once

#include <functional>
#include <string>

struct DKDoc;
class VNKFileReplacement;
class VNKOutput;
class VNKProgress;

/// What is done with the complete new file before it takes the old one's place. Returns 0 or an error code.
using DKFileCompletion = std::function<int(VNKFileReplacement& file)>;

struct DKSaveOptions {
  /// Of the cross-reference section. Usually it is a stream, and a table in a document that was made here.
  enum class Form { Usual, Table, Stream } form = Form::Usual;
  bool touchInfo = true;      ///< note the change and the program in the document information and the change log
  bool redactStrings = true;  ///< take words that were redacted on pages out of all strings too
  bool finalSave = false;     ///< leave out what only this editor reads
  bool dropLayout = false;    ///< leave out how texts were laid out, see dklayoutless.h
  bool keepClaim = false;     ///< an edited file goes on saying that it is PDF/A: somebody sees to that
  bool alone = false;         ///< a member of a portfolio as a file of its own, a portfolio as it was read
  DKFileCompletion complete = {};
};

/// Saves the document under a path: into a new file beside it, which then takes its place. Until then the old file
/// stays as it was. The document stays open on the bytes it was read from. Returns 0 or an error code.
int dkDocSave(DKDoc* doc, const std::string& path, VNKProgress* progress = nullptr, const DKSaveOptions& options = {});

/// The same, but the new file keeps the old one's bytes, and what has changed stands behind them: signatures stay
/// valid.
int dkDocSaveAddition(DKDoc* doc, const std::string& path, VNKProgress* progress = nullptr,
                      const DKFileCompletion& complete = {});

/// Writes the whole document into any output, whose own errors the caller has to look at.
int dkDocWrite(DKDoc* doc, VNKOutput& out, VNKProgress* progress, const DKSaveOptions& options);
