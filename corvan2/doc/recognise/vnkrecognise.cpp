// Pages are drawn here, one after the other, while those before them are recognised by processes of their own, of which
// there are as many as processors. One more page is drawn by then, so that none of them waits for its picture.
#include "corvan2/doc/recognise/vnkrecognise.h"

#include <algorithm>
#include <list>
#include <thread>

#include "corvan2/doc/recognise/leaders.h"
#include "corvan2/doc/recognise/secondlook.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkocrlayer.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimagein.h"
#include "global/vnkprogress.h"
#include "rip/ripfile.h"

namespace {

/// A page that is being recognised. Its picture is as secret as the page, and goes with it.
struct Job {
  Job(int index, bool isHeld) : page(index), held(isHeld) {}
  // Ends the process before the files go, for it may still be reading one. Names stay empty for
  // pictures that were not needed, and those are passed over.
  ~Job() {
    const VNKErrorGuard guard;
    ocr.reset();  // ends the process
    for (const std::string& file : {picture, plain, turned, words})
      if (!file.empty()) vnkUnlink(file);
  }
  Job(const Job&) = delete;
  Job& operator=(const Job&) = delete;

  const std::string& ToRead() const { return plain.empty() ? picture : plain; }

  int page;
  bool held;  ///< its objects were in memory before
  double dotsPerInch = 0;
  std::string picture;
  std::string plain;  ///< the same without leaders, where it has some
  std::vector<VNKMovedPrint> moved;
  std::string turned;  ///< the same on its head, where little could be read
  std::string words;   ///< those that are to be read once more
  VNKSecondLook second;
  std::vector<VNKOCRLine> lines;  ///< that were read before that
  Point corner;                   ///< the upper right one
  // A job goes from Drawn to Running to Done, and back to Drawn when `readAgain` queues another
  // round. There are up to three: the page, the page on its head, and single words.
  enum { Drawn, Running, Done } state = Drawn;
  std::optional<VNKOCR> ocr{std::in_place};
};

constexpr double kPoor = 60;  // of 100: a page upside down or in another language is read with less confidence

// How sure the program is of its letters, from 0 to 100.
double confidenceOf(const std::vector<VNKOCRLine>& lines) {
  // Words count by their length, so that short scraps weigh little: four letters at 90 and one at
  // 40 give (360 + 40) / 5 = 80. Without letters it is 0.
  double letters = 0, sure = 0;
  for (const VNKOCRLine& line : lines) {
    for (const VNKOCRWord& word : line.words) {
      letters += static_cast<double>(word.text.size());
      sure += word.confidence * static_cast<double>(word.text.size());
    }
  }
  return letters > 0 ? sure / letters : 0;
}

// Rows must lie without padding, as they go to `WriteRow` straight from `image.rows`. `path` gets
// its name before the file is written, so that the job's destructor can delete what a failed write
// leaves.
int writePicture(const VNKImage& image, double dotsPerInch, std::string& path) {
  VNKMemoryOutput out;
  std::unique_ptr<VNKImageOutput> output;
  if (const int error = VNKImageOutput::Create(VNKImageFormat::BMP, out, output)) return error;
  VNKImagePage page;
  page.width = image.width;
  page.height = image.height;
  page.dotsPerInch = dotsPerInch;
  page.kind = image.channels == 3 ? VNKPixelKind::RGB : VNKPixelKind::Grey;
  if (const int error = output->Begin(page)) return error;
  const std::size_t row = vnkPixelRowBytes(page.kind, page.width);
  for (std::size_t at = 0; at + row <= image.rows.size(); at += row) {
    if (const int error = output->WriteRow(reinterpret_cast<const std::uint8_t*>(image.rows.data() + at))) return error;
  }
  if (const int error = output->End()) return error;
  if (const int error = vnkTmpName(path, ".bmp")) return error;
  return vnkWriteTmpFile(path, out.Take());
}

int eraseLeaders(Job& job) {
  VNKImage image;
  if (const int error = vnkImageRead(job.picture, image)) return error;
  return vnkImageEraseLeaders(image, job.dotsPerInch, job.moved) ? writePicture(image, job.dotsPerInch, job.plain) : 0;
}

int turnPicture(Job& job) {
  VNKImage image;
  if (const int error = vnkImageRead(job.ToRead(), image)) return error;
  job.corner = {static_cast<double>(image.width), static_cast<double>(image.height)};
  // Reversing all bytes turns the picture by 180 degrees, but also the channels in a pixel: R1 G1
  // B1 R2 G2 B2 becomes B2 G2 R2 B1 G1 R1. Swapping the first and third of every three gives R2 G2
  // B2 R1 G1 B1.
  std::reverse(image.rows.begin(), image.rows.end());
  if (image.channels == 3)
    for (std::size_t i = 0; i + 2 < image.rows.size(); i += 3) std::swap(image.rows[i], image.rows[i + 2]);
  return writePicture(image, job.dotsPerInch, job.turned);
}

/// Draws the words that are to be read once more, if there are any.
int drawWordsAgain(Job& job, std::vector<VNKOCRLine>& lines) {
  // Takes the upright picture even after a round on the head, so `lines` must have been turned
  // back by then. `words` stays empty if nothing is found, which tells `wait` that no further
  // round is needed.
  VNKImage image;
  if (const int error = vnkImageRead(job.ToRead(), image)) return error;
  job.second.Find(image, lines);
  return job.second.empty() ? 0 : writePicture(job.second.Draw(image), job.dotsPerInch, job.words);
}

// Brings lines that were read on the turned picture back to the upright one, by measuring from the
// opposite corner. With a width of 1000, a box from 100 to 300 comes to lie from 700 to 900: left
// and right change places, so `box` has to be a copy.
void turnLines(std::vector<VNKOCRLine>& lines, Point corner) {
  constexpr double kHalf = 180, kLargest = 315;
  for (VNKOCRLine& line : lines) {
    line.base = {corner.x - line.base.x, corner.y - line.base.y};
    // Angles from -45 to below 315 stay in that range: 90 becomes 270, but 180 becomes 0, not 360.
    line.angle += line.angle + kHalf < kLargest ? kHalf : -kHalf;
    for (VNKOCRWord& word : line.words) {
      const Rect box = word.box;
      word.box.left = corner.x - box.right;
      word.box.right = corner.x - box.left;
      word.box.bottom = corner.y - box.top;
      word.box.top = corner.y - box.bottom;
    }
  }
}

// `start` draws a page and adds a job, `startDrawn` gives waiting pictures to free processors,
// `wait` collects results and `finish` drops the job. When `Run` returns early, the jobs left go
// with this object, and their destructors end the processes.
class Recogniser {
 public:
  Recogniser(DKDoc* doc, VNKRecognition& recognition, VNKProgress* progress)
      : doc_(doc), recognition_(recognition), progress_(progress) {
    step_ = progress->total() / static_cast<double>(std::max<std::size_t>(recognition.pages.size(), 1));
  }

  int Run() {
    for (const int index : recognition_.pages) {
      if (const int error = start(index)) return error;
      while (jobs_.size() > most_) {
        if (const int error = wait()) return error;
      }
    }
    while (!jobs_.empty()) {
      if (const int error = wait()) return error;
    }
    return 0;
  }

 private:
  int start(int index) {
    DKPage* page = dkDocGetPage(doc_, index);
    if (!page) return 0;
    // Whether the content is in memory must be asked before the next line loads it, or `finish`
    // would take the page for one that was held and not release it.
    Job& job = jobs_.emplace_back(index, page->content != nullptr);
    if (!dkPageGetContent(page, progress_)) return VNK_CANCEL;
    if (dkPageCheckEditable(page)) {
      vnkErrorClear();
      recognition_.refused.push_back(index);
      return finish(jobs_.back());
    }
    job.dotsPerInch = dkPageGetRecognisingDpi(page);
    if (job.dotsPerInch == 0) return finish(job);
    progress_->Status(0, "Recognising Text On Page %d...", index + 1);
    if (const int error = vnkTmpName(job.picture, ".bmp")) return error;
    RipParams params;
    params.page = page;
    params.device = recognition_.editable ? RipDevice::RGB : RipDevice::Grey;
    params.scaleX = params.scaleY = job.dotsPerInch / 72;
    params.texts = params.annotations = false;
    params.progress = progress_;
    RipImageFile file;
    file.format = VNKImageFormat::BMP;
    file.dotsPerInch = job.dotsPerInch;
    VNKMemoryOutput out;
    std::unique_ptr<VNKImageOutput> image;
    if (const int error = VNKImageOutput::Create(file.format, out, image)) return error;
    if (const int error = ripRenderImage(params, file, *image)) return error;
    if (const int error = image->End()) return error;
    if (const int error = vnkWriteTmpFile(job.picture, out.Take())) return error;
    if (const int error = eraseLeaders(job)) return error;
    return startDrawn();
  }

  // As many as there are processors for.
  int startDrawn() {
    auto running = static_cast<std::size_t>(std::ranges::count(jobs_, Job::Running, &Job::state));
    for (Job& job : jobs_) {
      if (running == most_) break;
      if (job.state != Job::Drawn) continue;
      const bool again = !job.words.empty();
      const std::string& picture = again ? job.words : job.turned.empty() ? job.ToRead() : job.turned;
      if (const int error = job.ocr->Start(picture, job.dotsPerInch, recognition_.codes,
                                           again ? VNKOCRLayout::Lines : VNKOCRLayout::Page))
        return error;
      job.state = Job::Running;
      ++running;
    }
    return 0;
  }

  int wait() {
    constexpr int kPatience = 20;  // milliseconds between two looks at all of them
    if (progress_->PollStep()) return VNK_CANCEL;
    jobs_.front().ocr->Wait(kPatience);
    for (auto each = jobs_.begin(); each != jobs_.end();) {
      // The iterator moves on first because `finish` takes this job out of the list; iterators to
      // the other elements of a list stay good.
      Job& job = *each++;
      if (job.state != Job::Running || !job.ocr->Poll()) continue;
      job.state = Job::Done;
      // Being Done, this job no longer counts as running, so the free processor gets the next
      // picture before these results are worked on.
      if (const int error = startDrawn()) return error;
      std::vector<VNKOCRLine> lines;
      if (const int error = job.ocr->Finish(lines)) return error;
      if (isOnItsHead(job, lines)) {
        if (const int error = turnPicture(job)) return error;
        if (const int error = readAgain(job, lines)) return error;
        continue;
      }
      if (!job.words.empty()) {
        job.second.Mend(lines, job.lines);
        lines = std::move(job.lines);
      } else {
        if (!job.turned.empty()) {
          turnLines(lines, job.corner);
          // Both readings fit the upright picture by now, whichever wins. The turned one has to be
          // better: 88 against 45 wins, 50 against 50 doesn't.
          if (confidenceOf(lines) <= confidenceOf(job.lines)) lines = std::move(job.lines);
        }
        if (const int error = drawWordsAgain(job, lines)) return error;
        if (!job.words.empty()) {
          if (const int error = readAgain(job, lines)) return error;
          continue;
        }
      }
      // Print may have been moved when leaders were erased, so the lines go back to where the page
      // has it before `use` puts them there.
      vnkLinesMoveBack(lines, job.moved);
      if (const int error = use(job, lines)) return error;
      ++recognition_.recognised;
      recognition_.doubtful += !lines.empty() && confidenceOf(lines) < kPoor;
      if (const int error = finish(job)) return error;
    }
    return 0;
  }

  int readAgain(Job& job, std::vector<VNKOCRLine>& lines) {
    // Kept for the comparison or the mending in a later pass of `wait`, where the new result
    // arrives. The caller's `lines` is moved from and must not be used on.
    job.lines = std::move(lines);
    job.ocr.emplace();
    job.state = Job::Drawn;
    return startDrawn();
  }

  // Few letters don't tell how they are turned: they are taken for upright, and nothing that they say is a word.
  static bool isOnItsHead(const Job& job, const std::vector<VNKOCRLine>& lines) {
    // An empty `turned` and `words` mean the first round, so a page is turned at most once,
    // however poor its print is.
    return job.turned.empty() && job.words.empty() && !lines.empty() && confidenceOf(lines) < kPoor;
  }

  int use(const Job& job, const std::vector<VNKOCRLine>& lines) {
    DKPage* page = dkDocGetPage(doc_, job.page);
    if (!recognition_.editable) return dkPageSetRecognised(page, lines, job.dotsPerInch);
    VNKImage print;
    if (const int error = vnkImageRead(job.picture, print)) return error;
    return dkPageSetEditable(page, lines, job.dotsPerInch, print, font_);
  }

  // Destroys the job, and with it the process and the files, so callers must not touch `job`
  // afterwards. Pages that were in memory before the job stay there.
  int finish(Job& job) {
    if (!job.held) {
      const VNKErrorGuard guard;
      dkPageRelease(doc_, job.page);
    }
    jobs_.remove_if([&job](const Job& each) { return &each == &job; });
    return progress_->Add(step_) ? VNK_CANCEL : 0;
  }

  DKDoc* doc_;
  VNKRecognition& recognition_;
  VNKProgress* progress_;
  // `hardware_concurrency` may return 0 when it can't tell; with 0 here, `startDrawn` would start
  // nothing and `Run` would wait forever.
  const std::size_t most_ = std::max(1U, std::thread::hardware_concurrency());
  const char* font_ = nullptr;  ///< of most pages that are editable by now
  double step_;
  std::list<Job> jobs_;
};

}  // namespace

int vnkDocFindHiddenText(DKDoc* doc, const std::vector<int>& pages, VNKProgress* progress, std::vector<int>& found) {
  return dkDocForEachPage(doc, pages, progress, [&found](DKPage* page, int index) {
    // Pages where `start` would find nothing to recognise are left out, since their hidden text
    // isn't going to be replaced.
    if (dkPageGetRecognisingDpi(page) > 0 && !dkPageGetHiddenTexts(page).empty()) found.push_back(index);
    return 0;
  });
}

int vnkDocRecognise(DKDoc* doc, VNKRecognition& recognition, VNKProgress* progress) {
  VNKProgress own;
  return Recogniser(doc, recognition, progress ? progress : &own).Run();
}
