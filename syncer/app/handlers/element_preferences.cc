/*
 * Rebuilds the preferences of one element, with the update's non-empty values first and the old
 * ones that it does not name after them, and records every named key as dirty.
 */
#include "syncer/app/handlers/element_preferences.h"

#include <set>
#include <string>

#include "elements_common.pb.h"

namespace syncer {

using google::protobuf::RepeatedPtrField;
using proto::elements::DirtyElementPreference;
using proto::elements::ElementPreferences;

void MergeElementPreferences(const ElementPreferences& update,
                             RepeatedPtrField<ElementPreferences>* preferences,
                             RepeatedPtrField<DirtyElementPreference>* dirty) {
  ElementPreferences* merged = nullptr;
  for (ElementPreferences& known : *preferences) {
    if (known.element_config_id() != update.element_config_id()) continue;
    merged = &known;
    break;
  }
  if (!merged) {
    merged = preferences->Add();
    merged->set_element_config_id(update.element_config_id());
  }
  RepeatedPtrField<ElementPreferences::Pref> old;
  // Leaves the list empty for the rebuilding below; otherwise a changed key would keep its old
  // entry beside the new one.
  old.Swap(merged->mutable_prefs());

  DirtyElementPreference* changed = dirty->Add();
  changed->set_element_config_id(update.element_config_id());
  std::set<std::string> keys;
  for (const auto& pref : update.prefs()) {
    if (!pref.value().empty()) *merged->add_prefs() = pref;
    // Deleted keys count too. With a=1 stored and an empty a in the update, this is what keeps a=1
    // from being copied back.
    keys.insert(pref.key());
    changed->add_keys(pref.key());
  }
  for (const auto& pref : old) {
    if (!keys.contains(pref.key())) *merged->add_prefs() = pref;
  }
}

}  // namespace syncer
