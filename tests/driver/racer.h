// One runner of the race: opens each file anew, draws its first pages and then each of them once more, all in one
// process. See tests/driver/race.
#pragma once

#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>
#include <initializer_list>

/// Processor time so far, that of programs which were started included, in milliseconds.
inline double raceClock() {
  double total = 0;
  for (const int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
    rusage used;
    getrusage(who, &used);
    for (const timeval& each : {used.ru_utime, used.ru_stime})
      total += static_cast<double>(each.tv_sec) * 1e3 + static_cast<double>(each.tv_usec) / 1e3;
  }
  return total;
}

/// `Document` opens a file, has `Count` pages and draws one with `Draw`, each into memory that is let go again. Prints
/// the time for opening and drawing and that for drawing again, or "-" for what can't be drawn.
template <class Document>
int race(int argc, char** argv) {
  if (argc < 4) return std::fprintf(stderr, "%s DPI PAGES FILE ...\n", argv[0]), 2;
  const double dpi = std::atof(argv[1]);
  const int most = std::atoi(argv[2]);
  for (int i = 3; i < argc; ++i) {
    const double begin = raceClock();
    Document document(argv[i]);
    const int pages = document.Count() < most ? document.Count() : most;
    bool drawn = pages > 0;
    for (int page = 0; page < pages; ++page) drawn = document.Draw(page, dpi) && drawn;
    const double first = raceClock();
    for (int page = 0; page < pages; ++page) document.Draw(page, dpi);
    if (drawn)
      std::printf("%s\t%.3f\t%.3f\n", argv[i], first - begin, raceClock() - first);
    else
      std::printf("%s\t-\t-\n", argv[i]);
    std::fflush(stdout);
  }
  return 0;
}
