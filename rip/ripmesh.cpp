#include "rip/ripmesh.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <vector>

#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"

namespace {

constexpr std::size_t kMostVertices = 1 << 20;
constexpr int kMostPatchSteps = 20;  // a patch becomes so many by so many cells at most
constexpr double kCell = 5;          // pixels that a cell of a patch is wide, about
constexpr std::size_t kTableSteps = 1024;
constexpr double kMostPixels = 5e8;  // painted for one mesh; only a hundred layers over each other reach that

struct Vertex {
  Point place;                   ///< in device space
  std::array<float, 4> value{};  ///< red, green, blue and black; or the place in the table of a function's colours
};

// Fills triangles. What lies between the corners is mixed from their colours, or looked up when a function gives them.
class MeshPainter {
 public:
  MeshPainter(RipSurface& surface, std::vector<RipColour> table, const std::function<bool()>& stop)
      : surface_(surface), table_(std::move(table)), stop_(stop) {}

  /// Whether to leave the rest of the mesh out.
  bool done() { return done_ || (done_ = painted_ > kMostPixels || stop_()); }

  void Triangle(const Vertex& a, const Vertex& b, const Vertex& c) {
    const double area =
        (b.place.x - a.place.x) * (c.place.y - a.place.y) - (c.place.x - a.place.x) * (b.place.y - a.place.y);
    if (!(std::fabs(area) > 1e-9)) return;
    const double top = std::min({a.place.y, b.place.y, c.place.y}),
                 bottom = std::max({a.place.y, b.place.y, c.place.y});
    const double left = std::min({a.place.x, b.place.x, c.place.x}),
                 right = std::max({a.place.x, b.place.x, c.place.x});
    const RipBox box = ripBoxAround({top, left, bottom, right}, surface_.box());
    // The weights of two corners change evenly from pixel to pixel.
    const double uStep = (b.place.y - c.place.y) / area, vStep = (c.place.y - a.place.y) / area;
    for (int y = box.top; y < box.bottom; ++y) {
      const double px = box.left + 0.5, py = y + 0.5;
      double u = ((b.place.x - px) * (c.place.y - py) - (c.place.x - px) * (b.place.y - py)) / area;
      double v = ((c.place.x - px) * (a.place.y - py) - (a.place.x - px) * (c.place.y - py)) / area;
      // The part of the row where no weight is negative.
      double first = 0, last = box.width() - 1;
      cut(u, uStep, first, last);
      cut(v, vStep, first, last);
      cut(1 - u - v, -uStep - vStep, first, last);
      if (!(first <= last)) continue;
      const int start = static_cast<int>(std::ceil(first)), end = static_cast<int>(std::floor(last));
      u += start * uStep;
      v += start * vStep;
      painted_ += end - start + 1;
      const std::size_t size = static_cast<std::size_t>(surface_.pixel());
      std::uint8_t* pixel = surface_.at(box.left + start, y);
      for (int x = start; x <= end; ++x, u += uStep, v += vStep, pixel += size) {
        const double w = 1 - u - v;
        const auto mixed = [&](std::size_t i) {
          return static_cast<float>(u) * a.value[i] + static_cast<float>(v) * b.value[i] +
                 static_cast<float>(w) * c.value[i];
        };
        if (table_.empty()) {
          const auto part = [&](std::size_t i) {
            return static_cast<std::uint8_t>(std::clamp(mixed(i), 0.f, 255.f) + 0.5f);
          };
          pixel[0] = part(0);
          pixel[1] = part(1);
          pixel[2] = part(2);
          pixel[3] = 255;
          if (size == 5) pixel[4] = part(3);
        } else {
          const float last = static_cast<float>(table_.size() - 1);
          ripPutPixel(pixel, table_[static_cast<std::size_t>(std::clamp(mixed(0), 0.f, last))], surface_.pixel());
        }
      }
    }
  }

 private:
  // Cuts the steps `first` to `last` to those where a weight that begins with `value` is not negative; a little beyond
  // the edge, so that neighbours leave no gap.
  static void cut(double value, double step, double& first, double& last) {
    constexpr double kEdge = 1e-3;
    const double edge = (-kEdge - value) / step;
    if (step > 0)
      first = std::max(first, edge);
    else if (step < 0)
      last = std::min(last, edge);
    else if (!(value >= -kEdge))
      last = -1;
  }
  RipSurface& surface_;
  std::vector<RipColour> table_;
  const std::function<bool()>& stop_;
  double painted_ = 0;
  bool done_ = false;
};

class MeshReader {
 public:
  MeshReader(const DKStream* stream, std::size_t components, const DKMatrix& matrix, const RipMeshColours& colours)
      : components_(components), matrix_(matrix), colours_(colours) {
    const DKDict* dict = stream->dict;
    coordinateBits_ = static_cast<int>(dkDictGetInt(dict, DKN.BitsPerCoordinate));
    componentBits_ = static_cast<int>(dkDictGetInt(dict, DKN.BitsPerComponent));
    flagBits_ = static_cast<int>(dkDictGetInt(dict, DKN.BitsPerFlag));
    decode_.resize(4 + 2 * components);
    DKStreamData data;
    sound_ = coordinateBits_ >= 1 && coordinateBits_ <= 32 && componentBits_ >= 1 && componentBits_ <= 16 &&
             flagBits_ >= 0 && flagBits_ <= 8 &&
             dkArrayGetReals(dkDictGetArray(dict, DKN.Decode), decode_.data(), decode_.size()) == decode_.size() &&
             dkStreamDecode(stream, data) == 0;
    bytes_ = std::move(data.bytes);
  }
  bool sound() const { return sound_; }
  /// Whether less is left than one vertex takes; many streams end with a line break.
  bool atEnd() const {
    const std::size_t vertex = static_cast<std::size_t>(flagBits_ + 2 * coordinateBits_) +
                               components_ * static_cast<std::size_t>(componentBits_);
    return at_ + vertex > bytes_.size() * 8;
  }
  int Flag() { return static_cast<int>(Bits(flagBits_)) & 3; }
  Point Place() {
    const double largest = std::pow(2.0, coordinateBits_) - 1, x = static_cast<double>(Bits(coordinateBits_)),
                 y = static_cast<double>(Bits(coordinateBits_));
    return dkPointTransform(
        {decode_[0] + x * (decode_[1] - decode_[0]) / largest, decode_[2] + y * (decode_[3] - decode_[2]) / largest},
        matrix_);
  }
  void Colour(Vertex& vertex) {
    const double largest = std::pow(2.0, componentBits_) - 1;
    double values[kMostComponents];
    for (std::size_t i = 0; i < components_; ++i)
      values[i] = decode_[4 + 2 * i] +
                  static_cast<double>(Bits(componentBits_)) * (decode_[5 + 2 * i] - decode_[4 + 2 * i]) / largest;
    if (colours_.function) {
      const double range = decode_[5] - decode_[4];
      vertex.value = {range != 0 ? static_cast<float>((values[0] - decode_[4]) / range * kTableSteps) : 0.f};
    } else {
      const RipColour c = colours_.colour(values);
      vertex.value = {static_cast<float>(c.r), static_cast<float>(c.g), static_cast<float>(c.b),
                      static_cast<float>(c.k)};
    }
  }
  /// The colours that a function gives between both ends of its range; none when there is no function.
  std::vector<RipColour> Table() const {
    std::vector<RipColour> table(colours_.function ? kTableSteps + 1 : 0);
    for (std::size_t i = 0; i < table.size(); ++i) {
      const double t = decode_[4] + (decode_[5] - decode_[4]) * static_cast<double>(i) / kTableSteps;
      table[i] = colours_.colour(&t);
    }
    return table;
  }
  void Align() { at_ = (at_ + 7) / 8 * 8; }

 private:
  std::uint64_t Bits(int count) {
    std::uint64_t value = 0;
    for (int i = 0; i < count; ++i, ++at_)
      value =
          value << 1 | (at_ / 8 < bytes_.size() ? static_cast<unsigned char>(bytes_[at_ / 8]) >> (7 - at_ % 8) & 1 : 0);
    return value;
  }
  std::size_t components_;
  DKMatrix matrix_;
  const RipMeshColours& colours_;
  int coordinateBits_, componentBits_, flagBits_;
  std::vector<double> decode_;
  std::string bytes_;
  std::size_t at_ = 0;
  bool sound_;
};

void drawFreeTriangles(MeshReader& in, MeshPainter& out) {
  Vertex a, b, c;
  for (std::size_t count = 0; !in.atEnd() && !out.done() && count < kMostVertices; ++count) {
    const auto next = [&](Vertex& vertex) {
      const int flag = in.Flag();
      vertex.place = in.Place();
      in.Colour(vertex);
      in.Align();
      return flag;
    };
    Vertex fresh;
    const int flag = next(fresh);
    if (flag == 0) {
      a = fresh;
      next(b);
      next(c);
    } else {
      if (flag == 1) a = b;
      b = c;
      c = fresh;
    }
    out.Triangle(a, b, c);
  }
}

void drawLattice(MeshReader& in, MeshPainter& out, std::int64_t columns) {
  if (columns < 2 || columns > 1 << 16) return;
  std::vector<Vertex> above, row(static_cast<std::size_t>(columns));
  for (std::size_t count = 0; !in.atEnd() && !out.done() && count < kMostVertices; count += row.size()) {
    for (Vertex& vertex : row) {
      vertex.place = in.Place();
      in.Colour(vertex);
      in.Align();
    }
    for (std::size_t i = 1; !above.empty() && i < row.size(); ++i) {
      out.Triangle(above[i - 1], above[i], row[i - 1]);
      out.Triangle(above[i], row[i - 1], row[i]);
    }
    above = row;
  }
}

// A patch is a surface over 4 by 4 points; p[row][column], colours at its corners.
struct Patch {
  Point p[4][4];
  Vertex corner[4];  // (0,0), (0,3), (3,3), (3,0)
};

void fillInnerPoints(Patch& q) {
  const auto inner = [&](int i, int j, int ci, int cj, int fi, int fj) {
    // The point that a surface of boundary curves has there; c is the near corner, f the far one.
    const auto part = [&](auto get) {
      return (-4 * get(q.p[ci][cj]) + 6 * (get(q.p[ci][j]) + get(q.p[i][cj])) -
              2 * (get(q.p[ci][fj]) + get(q.p[fi][cj])) + 3 * (get(q.p[fi][j]) + get(q.p[i][fj])) - get(q.p[fi][fj])) /
             9;
    };
    q.p[i][j] = {part([](Point p) { return p.x; }), part([](Point p) { return p.y; })};
  };
  inner(1, 1, 0, 0, 3, 3);
  inner(1, 2, 0, 3, 3, 0);
  inner(2, 1, 3, 0, 0, 3);
  inner(2, 2, 3, 3, 0, 0);
}

void drawPatch(const Patch& q, MeshPainter& out) {
  Rect box{q.p[0][0].y, q.p[0][0].x, q.p[0][0].y, q.p[0][0].x};
  for (const auto& row : q.p) {
    for (const Point p : row)
      box = {std::max(box.top, p.y), std::min(box.left, p.x), std::min(box.bottom, p.y), std::max(box.right, p.x)};
  }
  const double size = std::max(box.width(), box.height()) / kCell;
  const int steps = size < kMostPatchSteps ? std::max(2, static_cast<int>(std::ceil(size))) : kMostPatchSteps;
  std::vector<Vertex> above, row(static_cast<std::size_t>(steps) + 1);
  const auto weights = [](double t) {
    return std::array<double, 4>{(1 - t) * (1 - t) * (1 - t), 3 * t * (1 - t) * (1 - t), 3 * t * t * (1 - t),
                                 t * t * t};
  };
  for (int r = 0; r <= steps; ++r) {
    const double u = static_cast<double>(r) / steps;
    const auto wu = weights(u);
    for (int c = 0; c <= steps; ++c) {
      const double v = static_cast<double>(c) / steps;
      const auto wv = weights(v);
      Vertex& vertex = row[static_cast<std::size_t>(c)];
      vertex.place = {};
      for (std::size_t i = 0; i < 4; ++i) {
        for (std::size_t j = 0; j < 4; ++j) {
          vertex.place.x += wu[i] * wv[j] * q.p[i][j].x;
          vertex.place.y += wu[i] * wv[j] * q.p[i][j].y;
        }
      }
      for (std::size_t i = 0; i < vertex.value.size(); ++i)
        vertex.value[i] = static_cast<float>((1 - u) * ((1 - v) * q.corner[0].value[i] + v * q.corner[1].value[i]) +
                                             u * ((1 - v) * q.corner[3].value[i] + v * q.corner[2].value[i]));
    }
    for (std::size_t i = 1; !above.empty() && i < row.size(); ++i) {
      out.Triangle(above[i - 1], above[i], row[i - 1]);
      out.Triangle(above[i], row[i - 1], row[i]);
    }
    above = row;
  }
}

void drawPatches(MeshReader& in, MeshPainter& out, bool tensor) {
  // The order in which the data give the outer points, and then the inner ones.
  constexpr int kOrder[16][2] = {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {1, 3}, {2, 3}, {3, 3}, {3, 2},
                                 {3, 1}, {3, 0}, {2, 0}, {1, 0}, {1, 1}, {1, 2}, {2, 2}, {2, 1}};
  Patch q{};
  for (std::size_t count = 0; !in.atEnd() && !out.done() && count < kMostVertices / 16; ++count) {
    const int flag = in.Flag();
    int first = 0, firstColour = 0;
    if (flag != 0) {
      // The new patch begins with one edge of the last one.
      const Patch old = q;
      for (int i = 0; i < 4; ++i) {
        const int* from = kOrder[(flag * 3 + i) % 12];
        q.p[kOrder[i][0]][kOrder[i][1]] = old.p[from[0]][from[1]];
      }
      q.corner[0] = old.corner[flag];
      q.corner[1] = old.corner[(flag + 1) % 4];
      first = 4;
      firstColour = 2;
    }
    for (int i = first; i < (tensor ? 16 : 12); ++i) q.p[kOrder[i][0]][kOrder[i][1]] = in.Place();
    if (!tensor) fillInnerPoints(q);
    for (int i = firstColour; i < 4; ++i) in.Colour(q.corner[i]);
    in.Align();
    drawPatch(q, out);
  }
}

}  // namespace

bool ripDrawMesh(const DKStream* stream, int type, std::size_t components, const DKMatrix& matrix,
                 const RipMeshColours& colours, const std::function<bool()>& stop, RipSurface& surface) {
  if (components > kMostComponents) return false;
  MeshReader in(stream, components, matrix, colours);
  if (!in.sound()) return false;
  MeshPainter out(surface, in.Table(), stop);
  if (type == 4)
    drawFreeTriangles(in, out);
  else if (type == 5)
    drawLattice(in, out, dkDictGetInt(stream->dict, dkNameCreate("VerticesPerRow")));
  else
    drawPatches(in, out, type == 7);
  return true;
}
