#include "corvan2/doc/pageworkers.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

constexpr std::size_t kFewest = 24;   // pages; fewer are read in the time that threads take to begin
constexpr std::size_t kTogether = 8;  // neighbours, which look at each other
constexpr std::uint64_t kLargest = std::uint64_t{64} << 20;  // bytes that are held once more meanwhile

bool isAsOpened(const DKDoc* doc) {
  return !dkDocIsModified(doc) && !doc->security && doc->source && !doc->source->failed() &&
         doc->source->size() <= kLargest;
}

}  // namespace

bool vnkWorkOnPages(std::span<DKDoc* const> docs, std::size_t count, VNKProgress* progress, double share,
                    const std::function<void(VNKPageWorker& worker, std::size_t i)>& work, int& error) {
  const unsigned threads = std::min(std::thread::hardware_concurrency() / 2, 4u);
  if (count < kFewest || threads < 2 || !std::ranges::all_of(docs, isAsOpened)) return false;
  std::vector<std::shared_ptr<VNKSource>> sources;
  for (DKDoc* doc : docs) {
    const unsigned char* bytes = doc->source->Data(0, doc->source->size());
    if (!bytes) return false;
    sources.push_back(VNKSource::FromMemory({reinterpret_cast<const char*>(bytes), doc->source->size()}));
  }
  // Opened here: what can't be, is left to the caller before anything has begun.
  std::vector<VNKPageWorker> workers(threads);
  std::atomic<bool> stopped = false;
  for (VNKPageWorker& worker : workers) {
    worker.progress.SetCallbacks({{}, {}, [&stopped] { return stopped.load(); }});
    for (std::size_t i = 0; i < docs.size(); ++i) {
      const VNKErrorGuard guard;
      if (dkDocOpenSource(sources[i], {}, worker.docs.emplace_back()) != 0 ||
          dkDocGetPageCount(worker.docs.back().get()) != dkDocGetPageCount(docs[i]))
        return false;
      worker.reads.push_back(std::make_unique<VNKPagesRead>(worker.docs.back().get()));
    }
  }
  std::atomic<std::size_t> next = 0, done = 0, running = threads;
  std::vector<std::thread> all;
  for (VNKPageWorker& worker : workers) {
    all.emplace_back([&, settings = dkSettings()] {
      dkSettings() = settings;
      for (std::size_t first; !stopped && (first = next.fetch_add(kTogether)) < count;) {
        for (std::size_t i = first; i < std::min(first + kTogether, count) && !stopped; ++i, ++done) work(worker, i);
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
