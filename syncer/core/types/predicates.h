// What several parts of the engine ask of a record, and must answer alike.

#ifndef SYNCER_CORE_TYPES_PREDICATES_H_
#define SYNCER_CORE_TYPES_PREDICATES_H_

namespace proto::threads {
enum ThreadEnum_Class : int;
}

namespace syncer {

class Section;

// Of two people or of a group. A channel is none.
bool IsChat(proto::threads::ThreadEnum_Class thread_class);

// Whether a section stands in the lists of its document: a highlight does even
// when it is deleted.
bool IsListed(const Section& section);

}  // namespace syncer

#endif  // SYNCER_CORE_TYPES_PREDICATES_H_
