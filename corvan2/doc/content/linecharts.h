// Charts whose curves tell something: they are pictures with all that is written in them, notes and title among them.
#pragma once

struct VNKBlock;
struct VNKPage;

/// Whether a block of the page is such a chart. Its lines are the labels.
bool vnkBlockIsLineChart(const VNKPage& page, const VNKBlock& block);
