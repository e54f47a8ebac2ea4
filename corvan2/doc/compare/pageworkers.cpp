#include "corvan2/doc/compare/pageworkers.h"

#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

constexpr std::size_t kFewest = 24;  // pages; fewer are read in the time that threads take to begin
constexpr std::size_t kTogether = 8, kMostTogether = 32;     // neighbours, which look at each other
constexpr std::uint64_t kLargest = std::uint64_t{64} << 20;  // bytes that are held once more meanwhile

// The document as it stands now, with edits that nobody has saved and without protection; nullptr when it is too large.
std::shared_ptr<VNKSource> copyBytes(DKDoc* doc) {
  const std::uint64_t size = doc->source->size();
  if (size > kLargest || doc->source->failed()) return nullptr;
  if (size > 0 && !doc->security && !dkDocIsModified(doc)) {
    const unsigned char* bytes = doc->source->Data(0, size);
    return bytes ? VNKSource::FromMemory({reinterpret_cast<const char*>(bytes), size}) : nullptr;
  }
  VNKMemoryOutput out;
  DKSaveOptions options;
  options.touchInfo = false;
  options.alone = true;
  const VNKErrorGuard guard;
  auto open = std::make_unique<DKSecuritySettings>();  // the copy stays in memory, and nobody knows its passwords here
  open->version = 0;
  std::swap(doc->saveSecurity, open);
  const int error = dkDocWrite(doc, out, nullptr, options);
  std::swap(doc->saveSecurity, open);
  return error ? nullptr : VNKSource::FromMemory(out.Take());
}

}  // namespace

bool vnkWorkOnPages(std::span<DKDoc* const> docs, std::size_t count, VNKProgress* progress, double share,
                    const std::function<void(VNKPageWorker& worker, std::size_t i)>& work, int& error) {
  // Pairs of pages are drawn: each thread holds two large pictures.
  const unsigned threads = std::min(std::thread::hardware_concurrency() / 2, docs.size() > 1 ? 3u : 4u);
  if (count < kFewest || threads < 2) return false;
  std::vector<std::shared_ptr<VNKSource>> sources;
  for (DKDoc* doc : docs) {
    if (!sources.emplace_back(copyBytes(doc))) return false;
  }
  // Opened here: what can't be, is left to the caller before anything has begun.
  std::vector<VNKPageWorker> workers(threads);
  std::atomic<bool> stopped = false;
  for (VNKPageWorker& worker : workers) {
    worker.progress.SetCallbacks({{}, {}, [&stopped] { return stopped.load(); }});
    for (std::size_t i = 0; i < docs.size(); ++i) {
      if (progress && progress->CheckCancel()) {
        error = VNK_CANCEL;
        return true;
      }
      const VNKErrorGuard guard;
      if (dkDocOpenSource(sources[i], {}, worker.docs.emplace_back()) != 0 ||
          dkDocGetPageCount(worker.docs.back().get()) != dkDocGetPageCount(docs[i]))
        return false;
      worker.reads.push_back(std::make_unique<VNKPagesRead>(worker.docs.back().get()));
    }
  }
  malloc_trim(0);  // the threads take memory of their own
  const std::size_t together = std::clamp(count / (threads * 8), kTogether, kMostTogether);
  std::atomic<std::size_t> next = 0, done = 0, running = threads;
  std::vector<std::thread> all;
  for (VNKPageWorker& worker : workers) {
    all.emplace_back([&, settings = dkSettings()] {
      dkSettings() = settings;
      for (std::size_t first; !stopped && (first = next.fetch_add(together)) < count;) {
        for (std::size_t i = first; i < std::min(first + together, count) && !stopped; ++i, ++done) work(worker, i);
        // The next ones lie elsewhere: no page from here is looked at again.
        for (std::size_t i = 0; i < docs.size(); ++i) {
          worker.reads[i].reset();
          worker.reads[i] = std::make_unique<VNKPagesRead>(worker.docs[i].get());
        }
      }
      worker.reads.clear();
      worker.docs.clear();
      --running;
    });
  }
  const double step = progress ? share * progress->total() / static_cast<double>(count) : 0;
  for (std::size_t told = 0; running > 0;) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    const std::size_t now = done;
    if (progress && (progress->Add(step * static_cast<double>(now - told)) || progress->CheckCancel())) stopped = true;
    told = now;
  }
  for (std::thread& each : all) each.join();
  error = stopped ? VNK_CANCEL : 0;
  return true;
}
