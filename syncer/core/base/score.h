#ifndef SYNCER_CORE_BASE_SCORE_H_
#define SYNCER_CORE_BASE_SCORE_H_

#include <cmath>

namespace syncer {

// Negative when `a` stands before `b`, positive when after it: higher scores
// come first. What is no number comes last; the server may send such, a plain
// `>` does not order it, and a sort without an order runs wild.
inline int CompareScores(double a, double b) {
  if (std::isnan(a) || std::isnan(b)) return std::isnan(a) - std::isnan(b);
  return (a < b) - (a > b);
}

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_SCORE_H_
