// Order keys: strings of letters that say where an object stands among others.
// Between any two keys there is room for a new one, so that placing an object
// changes no other.
//
// Keys compare byte by byte; a key that begins another one comes before it.

#ifndef SYNCER_CORE_BASE_ORDER_H_
#define SYNCER_CORE_BASE_ORDER_H_

#include <string>

namespace syncer {

class Order {
 public:
  // A key after `before` and before `after`. Pass "" as `before` for the start
  // of a list, as `after` for its end. Answers "aaa", which need not lie
  // between them, when the neighbours are equal, in the wrong order or leave no
  // room.
  static std::string Generate(const std::string& before,
                              const std::string& after);

  // A string that sorts the other way round among the reversed keys.
  static std::string Reverse(const std::string& key);

  // Whether `candidate` serves as a key between two neighbours.
  static bool IsBetween(const std::string& before, const std::string& candidate,
                        const std::string& after);
};

}  // namespace syncer

#endif  // SYNCER_CORE_BASE_ORDER_H_
