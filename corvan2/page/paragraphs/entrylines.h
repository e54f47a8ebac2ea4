// How lines begin that nobody set to flow on: those of addresses, and titles below each other.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "dkd/layout/dktlpara.h"
#include "global/ichar.h"

struct VNKGalley;
struct VNKLine;
struct VNKPage;

/// Its signs may be of several fonts.
istr vnkLineGetFirstWord(const VNKPage& page, const VNKLine& line);

/// As "phone:" and "Fax:" do, perhaps without a blank before the number. Lines of running text are longer.
bool vnkLineTellsWhatFollows(const VNKPage& page, const VNKLine& line);
/// "Phone: 0800 496 0220": below an address it has a line of its own, however long the one above is.
bool vnkLineIsNamedNumber(const VNKPage& page, const VNKLine& line);
/// "07700 900 418", and nothing else.
bool vnkLineIsPhoneNumber(const VNKPage& page, const VNKLine& line);

/// Whether both begin below each other with something in quotation marks, as lists of titles do. Lines of running text
/// hardly ever do.
bool vnkLinesAreQuoted(const VNKPage& page, const VNKLine& above, const VNKLine& next);

/// Whether lines say where somebody lives and is reached. In a narrow frame nothing else tells that each of them stands
/// for itself.
bool vnkLinesAreAddress(const VNKPage& page, std::span<const std::uint32_t> lines);
/// Whether lines are names, as "Department of the Treasury" and "Internal Revenue Service" are: sentences and their
/// parts have small words with more than a few letters. `ended`: one of them had room for the next one's first word,
/// which a heading in capitals may have, too.
bool vnkLinesAreNames(const VNKPage& page, std::span<const std::uint32_t> lines, bool ended);

/// As the entries of an index do.
bool vnkLineEndsWithNumber(const VNKPage& page, const VNKLine& line);
/// Whether most lines of a page do. Frames of an index may have a few lines each.
bool vnkPageIsIndex(const VNKPage& page);
/// Whether most of the frame's lines end with the number of a page: small letters begin what is entered there, too.
bool vnkGalleyIsIndex(const VNKPage& page, const VNKGalley& galley);

/// Whether these lines of a paragraph are program text, which ends where it ends. Sentences may have a command or an
/// address that fills a line, and programs have remarks.
bool vnkLinesAreProgram(const VNKPage& page, std::span<const std::uint32_t> lines);
/// Places at which words of several such lines begin behind white space, from the left edge of their frame.
std::optional<std::vector<DKTLTab>> vnkProgramFindColumns(const VNKPage& page, std::span<const std::uint32_t> lines,
                                                          double left);

/// Whether these lines, in one font, are points of a slide, a card or a list: none ends a sentence, and nearly each
/// begins with a capital letter, as few of the words within them do.
bool vnkLinesArePoints(const VNKPage& page, std::span<const std::uint32_t> lines);

/// Whether a line of a frame, by its number there, stands nearer to the one above than most others like it: these are
/// entries with some white between them.
bool vnkLineIsNearerThanEntries(const VNKPage& page, const VNKGalley& galley, std::size_t at);
