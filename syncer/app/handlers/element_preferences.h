#ifndef SYNCER_APP_HANDLERS_ELEMENT_PREFERENCES_H_
#define SYNCER_APP_HANDLERS_ELEMENT_PREFERENCES_H_

#include <google/protobuf/repeated_ptr_field.h>

namespace proto::elements {
class DirtyElementPreference;
class ElementPreferences;
}  // namespace proto::elements

namespace syncer {

// Takes changed preferences of one element into those of a user or a company: a
// key with an empty value is deleted, keys that the update does not name stay.
// The server learns the named keys from a new entry in `dirty`.
void MergeElementPreferences(
    const proto::elements::ElementPreferences& update,
    google::protobuf::RepeatedPtrField<proto::elements::ElementPreferences>*
        preferences,
    google::protobuf::RepeatedPtrField<proto::elements::DirtyElementPreference>*
        dirty);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_ELEMENT_PREFERENCES_H_
