// Footnotes.
#pragma once

struct VNKContent;

/// Paragraphs that begin with a raised mark which the text of their page has too are its notes: they leave the text,
/// and the mark leads to them.
void vnkContentFindNotes(VNKContent& content);
