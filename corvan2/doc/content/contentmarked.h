// What people have marked for exports: boxes on pages, as annotations have them.
#pragma once

struct Rect;
struct VNKPage;
struct VNKPageItems;

/// What stands in a zone box is read together, where the first of it is.
void vnkItemsKeepZones(VNKPageItems& items);
/// Finds the crop and image boxes of the page, before its paragraphs are read.
void vnkItemsFindMarked(VNKPageItems& items);
/// Whether a line comes as text: it lies in a crop box, if there are any, and in no image box.
bool vnkItemsIsText(const VNKPageItems& items, const Rect& line);
/// What else lies outside of crop boxes doesn't come, and all in an image box is one picture.
void vnkItemsKeepMarked(VNKPageItems& items, const VNKPage& page);
