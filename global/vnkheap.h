// The heap in large pages.
#pragma once

/// Asks the system for large pages wherever the heap has grown since the last call; else it costs next to nothing.
///
/// Documents are many small records all over the heap. With usual pages of 4 KB long jobs spend up to a third of their
/// time on getting them one by one, and on finding out where each of them lies.
void vnkHeapUseLargePages();
