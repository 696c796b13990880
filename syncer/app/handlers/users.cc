// The signed-in user's own record: profile, settings, recent picks.

#include <set>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/element_preferences.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using google::protobuf::FieldDescriptor;
using google::protobuf::RepeatedPtrField;

namespace {

// Moves what was picked to the end of the recent ones, or adds it there.
template <typename Item, typename Key>
bool MergeRecent(const RepeatedPtrField<Item>& picked,
                 RepeatedPtrField<Item>* recent, Key key) {
  // Returning false tells the caller not to mark the field, so a request without picks leaves no
  // trace.
  if (picked.empty()) return false;
  std::set<std::string> keys;
  for (const Item& item : picked) keys.insert(key(item));
  RepeatedPtrField<Item> merged;
  for (Item& item : *recent) {
    // With a, b, c as recent and b picked, this keeps a, c, and the merge below makes it a, c, b.
    // Moving items out is fine because the old list is replaced as a whole.
    if (!keys.contains(key(item))) merged.Add(std::move(item));
  }
  merged.MergeFrom(picked);
  recent->Swap(&merged);
  return true;
}

// A milestone is the name of a flag. Those that this version does not know are
// left out.
void SetMilestones(const RepeatedPtrField<std::string>& names,
                   proto::users::UsageMilestones* milestones) {
  for (const std::string& name : names) {
    const FieldDescriptor* field =
        milestones->GetDescriptor()->FindFieldByName(name);
    // Setting a bool through reflection on a field of another type aborts the program, so the type
    // is checked as well as the name. Flags are turned on here and never off.
    if (field && field->cpp_type() == FieldDescriptor::CPPTYPE_BOOL) {
      milestones->GetReflection()->SetBool(milestones, field, true);
    }
  }
}

// What both requests can change.
template <typename Request>
void ApplyUserProfileUpdate(Edit* edit, const Request& request, User* user) {
  // A template, because the two requests are unrelated types that merely share these field names.
  // Every part that changes the user must also mark its field through the Edit.
  TAKE(edit, user, request, seen_signals_usec, kSeenSignalsUsecFieldNumber);
  TAKE(edit, user, request, read_signals_usec, kReadSignalsUsecFieldNumber);
  // The guard comes before the mutable_ call, which would create the message in the user even with
  // nothing to put in it.
  if (!request.usage_milestones().empty()) {
    SetMilestones(request.usage_milestones(), user->mutable_usage_milestones());
    edit->Changed(user, {User::kUsageMilestonesFieldNumber});
  }
  if (request.has_element_preferences()) {
    MergeElementPreferences(request.element_preferences(),
                            user->mutable_element_preferences(),
                            user->mutable_dirty_element_preferences());
    // Both lists go under this mark: see kUnmarked (answers.cc).
    edit->Changed(user, {User::kElementPreferencesFieldNumber});
  }
  // The locations are appended as they come, without a look for ones already listed.
  if (!request.scoped_search_nux_seen_locations().empty()) {
    auto* usage = user->mutable_feature_usage();
    usage->mutable_scoped_search_nux_seen_locations()->MergeFrom(
        request.scoped_search_nux_seen_locations());
    // FeatureUsage keeps a dirty list of its own. The inner mark names the field within it, and
    // the outer one below names feature_usage in the user, so both are needed.
    usage->add_dirty(
        User::FeatureUsage::kScopedSearchNuxSeenLocationsFieldNumber);
    edit->Changed(user, {User::kFeatureUsageFieldNumber});
  }
  // Unlike the recent picks below, a repeated search is added again and its earlier place is kept.
  if (!request.recent_task_searches().empty()) {
    user->mutable_recent_task_searches()->MergeFrom(
        request.recent_task_searches());
    edit->Changed(user, {User::kRecentTaskSearchesFieldNumber});
  }
  // The key decides what counts as the same pick. Here it is the color, and for the lists below
  // the sticker's id, the emoji's name and the hash of the original image.
  if (MergeRecent(request.recently_picked_colors(),
                  user->mutable_recently_picked_colors(),
                  [](const auto& item) { return item.color(); })) {
    edit->Changed(user, {User::kRecentlyPickedColorsFieldNumber});
  }
  if (MergeRecent(request.recently_picked_stickers(),
                  user->mutable_recently_picked_stickers(),
                  [](const auto& item) { return item.sticker().id(); })) {
    edit->Changed(user, {User::kRecentlyPickedStickersFieldNumber});
  }
  if (MergeRecent(request.recently_picked_emojis(),
                  user->mutable_recently_picked_emojis(),
                  [](const auto& item) { return item.emoji_name(); })) {
    edit->Changed(user, {User::kRecentlyPickedEmojisFieldNumber});
  }
  if (MergeRecent(request.recently_picked_images(),
                  user->mutable_recently_picked_images(),
                  [](const auto& item) { return item.original().hash(); })) {
    edit->Changed(user, {User::kRecentlyPickedImagesFieldNumber});
  }
}

void UpdateNotificationSettings(Edit* edit, const UpdateUser_Request& request,
                                User* user) {
  // Returns before mutable_notification_settings(), which would otherwise create empty settings in
  // the user.
  if (!request.has_notification_settings()) return;
  const auto& wanted = request.notification_settings();
  auto* settings = user->mutable_notification_settings();
  // Not all of them: the others are not for the editor to change.
  SET_IF(settings, wanted, mobile_settings);
  SET_IF(settings, wanted, desktop_settings);
  SET_IF(settings, wanted, mobile_chat_settings);
  SET_IF(settings, wanted, desktop_chat_settings);
  SET_IF(settings, wanted, mobile_notify_thread_opens);
  SET_IF(settings, wanted, desktop_notify_thread_opens);
  SET_IF(settings, wanted, zelko_enabled);
  SET_IF(settings, wanted, zelko_notify_thread_opens);
  // One mark covers the whole message, whichever of the settings above were in the request.
  edit->Changed(user, {User::kNotificationSettingsFieldNumber});
}

void UpdateEmails(Edit* edit, const UpdateUser_Request& request, User* user) {
  if (request.has_email()) {
    // Looks for the address and changes nothing but its send_notifications. An address that the
    // user does not have is passed over, not added.
    for (auto& email : *user->mutable_emails()) {
      if (email.address() != request.email().address()) continue;
      // An unchanged value is not marked, so that it does not count as an edit of the emails.
      if (email.send_notifications() != request.email().send_notifications()) {
        email.set_send_notifications(request.email().send_notifications());
        edit->Changed(user, {User::kEmailsFieldNumber});
      }
      break;
    }
  }
  if (request.has_remove_unverified_email()) {
    auto* emails = user->mutable_unverified_emails();
    for (auto email = emails->begin(); email != emails->end(); ++email) {
      if (email->address() != request.remove_unverified_email().address()) {
        continue;
      }
      // Erasing invalidates the iterator, so the loop has to end right after it. At most one entry
      // goes per request.
      emails->erase(email);
      edit->Changed(user, {User::kUnverifiedEmailsFieldNumber});
      break;
    }
  }
}

void UpdateTavrelOrganizations(Edit* edit, const UpdateUser_Request& request,
                               User* user) {
  if (request.has_default_tavrel_organization_id()) {
    for (auto& organization : *user->mutable_tavrel_integration_data()) {
      // Clearing comes before setting, so an organization that is already the default ends as the
      // default again. If A is the default and B is asked for, one pass clears A and sets B. An id
      // that matches none leaves no default at all.
      if (organization.is_default()) organization.set_is_default(false);
      if (organization.organization_id() ==
          request.default_tavrel_organization_id()) {
        organization.set_is_default(true);
      }
    }
    edit->Changed(user, {User::kTavrelIntegrationDataFieldNumber});
  }
  // A list in the request replaces the whole stored one. As this comes last, its own is_default
  // values win over the choice made above.
  if (!request.tavrel_integration_data().empty()) {
    *user->mutable_tavrel_integration_data() =
        request.tavrel_integration_data();
    edit->Changed(user, {User::kTavrelIntegrationDataFieldNumber});
  }
}

}  // namespace

// Reads the user once, lets every part change that one record and add its marks to the same Edit,
// and commits at the end. If the user cannot be read, it returns false before anything is applied.
bool Handlers::UpdateUser(const UpdateUser_Request& request,
                          UpdateUser_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  User* user = edit.Read<User>(user_id_);
  if (!user) return false;
  ApplyUserProfileUpdate(&edit, request, user);
  UpdateNotificationSettings(&edit, request, user);
  TAKE_MESSAGE(&edit, user, request, local_document_snapshots_request,
               kLocalDocumentSnapshotsRequestFieldNumber);
  TAKE(&edit, user, request, country, kCountryFieldNumber);
  TAKE(&edit, user, request, language, kLanguageFieldNumber);
  TAKE(&edit, user, request, digest_emails_enabled,
       kDigestEmailsEnabledFieldNumber);
  TAKE(&edit, user, request, signal_emails_enabled,
       kSignalEmailsEnabledFieldNumber);
  UpdateEmails(&edit, request, user);
  // The pictures are replaced, not merged. A repeated field cannot tell an empty list from an
  // absent one, so an empty list here means no change.
  if (!request.pictures().empty()) {
    *user->mutable_pictures() = request.pictures();
    edit.Changed(user, {User::kPicturesFieldNumber});
  }
  TAKE_MESSAGE(&edit, user, request, user_preferences,
               kUserPreferencesFieldNumber);
  TAKE_MESSAGE(&edit, user, request, incentives, kIncentivesFieldNumber);
  TAKE_MESSAGE(&edit, user, request, control_flow_states,
               kControlFlowStatesFieldNumber);
  TAKE_MESSAGE(&edit, user, request, user_progress, kUserProgressFieldNumber);
  TAKE_MESSAGE(&edit, user, request, surveys_progress,
               kSurveysProgressFieldNumber);
  TAKE_MESSAGE(&edit, user, request, terms_update_status,
               kTermsUpdateStatusFieldNumber);
  TAKE_MESSAGE(&edit, user, request, elements_explorer_seen_config_ids,
               kElementsExplorerSeenConfigIdsFieldNumber);
  TAKE(&edit, user, request, tasks_hide_usec, kTasksHideUsecFieldNumber);
  // Empty ids are dropped while copying: a list of one empty id becomes an empty list, and an
  // empty id followed by 't1' becomes just 't1'. The new list replaces the old one in full.
  if (!request.personal_task_thread_ids().empty()) {
    // An empty id alone clears the list.
    user->clear_personal_task_thread_ids();
    for (const std::string& id : request.personal_task_thread_ids()) {
      if (!id.empty()) user->add_personal_task_thread_ids(id);
    }
    edit.Changed(user, {User::kPersonalTaskThreadIdsFieldNumber});
  }
  TAKE(&edit, user, request, snake_high_score, kSnakeHighScoreFieldNumber);
  TAKE(&edit, user, request, banner_dismissed_sequence,
       kBannerDismissedSequenceFieldNumber);
  UpdateTavrelOrganizations(&edit, request, user);
  TAKE_MESSAGE(&edit, user, request, do_not_disturb, kDoNotDisturbFieldNumber);
  // Without a field number this adds no mark, but it hands the user to the editor even if no part
  // above changed a field.
  edit.Changed(user);
  return edit.Commit();
}

// Takes the shared profile fields and two of its own, in the same order of read, apply, mark and
// commit as UpdateUser. Fields for both requests belong in ApplyUserProfileUpdate.
bool Handlers::UpdateUserLimited(const UpdateUserLimited_Request& request,
                                 UpdateUserLimited_Response*,
                                 Changes* changes) {
  Edit edit(database_->storage(), changes);
  User* user = edit.Read<User>(user_id_);
  if (!user) return false;
  ApplyUserProfileUpdate(&edit, request, user);
  TAKE(&edit, user, request, selected_slide_layout_picker_tab_id,
       kSelectedSlideLayoutPickerTabIdFieldNumber);
  MERGE(&edit, user, request, template_adoption, kTemplateAdoptionFieldNumber);
  edit.Changed(user);
  return edit.Commit();
}

// Unlike the two methods above, this makes no Edit and leaves Changes unused: the new name or
// title goes out through the account API, and the result depends on the answer.
bool Handlers::EditProfile(const EditProfile_Request& request,
                           EditProfile_Response* response, Changes*) {
  // The two callbacks hold the request and the response by reference, so they must have run by the
  // time this method returns.
  return Forward(
      application_, &API::Account,
      [&](auto* out) {
        // Leaves before mutable_edit_profile(), so that a request with neither field does not send
        // an empty profile edit.
        if (!request.has_name() && !request.has_job_title()) return;
        auto* profile = out->mutable_edit_profile();
        SET_IF(profile, request, name);
        SET_IF(profile, request, job_title);
      },
      [&](const auto& answer) {
        return ApplyOrTellError(application_, answer, response);
      });
}

}  // namespace syncer
