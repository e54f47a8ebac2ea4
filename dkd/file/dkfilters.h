// The filters that PDF streams go through, from memory to memory.
//
// Each gives what could be decoded and tells whether the data were whole. `limit` bounds the output. Where a progress
// object is given, it can end the work early.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

struct DKDict;
class VNKProgress;

/// `expected`: how many bytes there will be, when that is known.
bool dkFlateDecode(std::string_view in, std::string& out, std::size_t limit, std::size_t expected = 0,
                   VNKProgress* progress = nullptr);
std::string dkFlateEncode(std::string_view in, int level = 6);
bool dkLZWDecode(std::string_view in, std::string& out, std::size_t limit, bool earlyChange,
                 VNKProgress* progress = nullptr);
bool dkASCIIHexDecode(std::string_view in, std::string& out, std::size_t limit);
bool dkASCII85Decode(std::string_view in, std::string& out, std::size_t limit);
bool dkRunLengthDecode(std::string_view in, std::string& out, std::size_t limit);

/// Undoes the predictor that Flate and LZW parameters name, in place. False when the parameters make no sense.
/// `forgave` becomes true where rows are of a kind that doesn't exist.
bool dkPredictorDecode(const DKDict* parameters, std::string& bytes, VNKProgress* progress = nullptr,
                       bool* forgave = nullptr);

/// Group 3 (one- and two-dimensional) and Group 4 fax: rows of 1 bit a pixel, padded to bytes, 1 for white unless
/// BlackIs1. `rows` 0: as many as there are. `used` tells how many bytes they took, with a mark that ends them.
struct DKFaxParameters {
  int k = 0, columns = 1728, rows = 0;
  bool endOfLine = false, byteAlign = false, endOfBlock = true, blackIs1 = false;
};
DKFaxParameters dkFaxParameters(const DKDict* parameters, int imageHeight);
bool dkFaxDecode(std::string_view in, std::string& out, std::size_t limit, const DKFaxParameters& parameters,
                 VNKProgress* progress = nullptr, std::size_t* used = nullptr);
/// Rows as above, 1 for white. `k` -1 makes Group 4 data, 0 those of Group 3.
std::string dkFaxEncode(std::string_view rows, int columns, int k);

/// JBIG2: 1 bit a pixel, 1 for white. Returns 0 or an error code. Of damaged data there is what could be read, and
/// `whole` becomes false.
int dkJBIG2Decode(std::string_view in, std::string_view globals, std::string& out, int& width, int& height,
                  bool* whole = nullptr, VNKProgress* progress = nullptr);
