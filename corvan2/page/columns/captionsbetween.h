// Photographs below each other with words between them: these are no part of any of them.
#pragma once

struct VNKPage;

/// Parts blocks of pictures at lines that stand between their images. To be called once the page has its blocks.
void vnkPagePartPictures(VNKPage& page);
