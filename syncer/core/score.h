#ifndef SYNCER_CORE_SCORE_H_
#define SYNCER_CORE_SCORE_H_

#include <cmath>

namespace syncer {

// Whether a score stands before another one, the highest first. The server may
// send what is no number: it comes last. A plain `>` does not order it, and
// sorts that rely on an order run wild.
inline bool HigherScore(double score, double other) {
  return score > other || (std::isnan(other) && !std::isnan(score));
}

}  // namespace syncer

#endif  // SYNCER_CORE_SCORE_H_
