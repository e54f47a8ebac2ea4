// What people have marked for exports: boxes on pages, as annotations have them.
#pragma once

struct VNKPageItems;

/// What stands in a zone box is read together, where the first of it is.
void vnkItemsKeepZones(VNKPageItems& items);
/// What lies outside of crop boxes doesn't come, and all in an image box is one picture.
void vnkItemsKeepMarked(VNKPageItems& items);
