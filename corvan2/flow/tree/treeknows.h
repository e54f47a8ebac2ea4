// Where a page's tree doesn't tell yet what moves. Each question here names what it lacks; with the answer the question
// goes, and with the last one the older ways of flow.
#pragma once

struct VNKNode;

/// Whether it tells what a new row below another one looks like.
bool vnkTreeKnowsRow(const VNKNode& row);
