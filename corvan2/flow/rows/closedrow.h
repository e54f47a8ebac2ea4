// Lists have no empty rows: when the last text of one is taken out, the next one takes its place.
#pragma once

/// The row of a text that is `size` high, from its first baseline to its last one, among other lines.
class VNKClosingRow {
 public:
  VNKClosingRow(double first, double last, double size)
      : first_(first), last_(last), size_(size), above_(kFar * size), below_(above_) {}

  /// Notes another line. False when it stands in the same row.
  bool Add(double base);
  /// How far lines below come up. White that parts the last row from what follows stays. 0 when others stand so far
  /// away that these are no rows of one list.
  double GetHeight() const;

 private:
  static constexpr double kFar = 3.5;  // ems
  double first_, last_, size_, above_, below_;
};
