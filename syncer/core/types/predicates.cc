/*
 * Both answers come from the record's own fields alone; a deleted section stays listed only if it
 * has both the control class and the highlight type.
 */
#include "syncer/core/types/predicates.h"

#include "syncer.pb.h"

namespace syncer {

bool IsChat(proto::threads::ThreadEnum_Class thread_class) {
  return thread_class == proto::threads::ThreadEnum::TWO_PERSON_CHAT ||
         thread_class == proto::threads::ThreadEnum::GROUP_CHAT;
}

bool IsListed(const Section& section) {
  return !section.deleted() ||
         (section.section_class() == proto::section::Section::CONTROL_CLASS &&
          section.type() == proto::section::Section::CONTROL_HIGHLIGHT_TYPE);
}

}  // namespace syncer
