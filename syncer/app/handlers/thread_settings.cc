// The settings of a thread: title, links, notifications, templates.
//
// Two links lead to a thread. Both open it for a workgroup, or for anybody who
// has the link:
//
//   link_settings        the default link, which also has the view settings
//   edit_link_settings   the link for editors

#include <algorithm>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::access::LinkSettings;

namespace {

constexpr auto kNone = proto::access::NONE;

bool IsEditorLink(const UpdateThread_Request& request) {
  return request.link_type() == LinkSettings::EDITOR_LINK;
}

// Sets whom a link admits. False when the request does not tell.
bool SetLinkMode(const UpdateThread_Request& request, LinkSettings* link) {
  const auto mode = request.link_mode();
  // NONE empties the four fields that say whom the link admits. The view settings and
  // enable_request_access in the same message stay.
  if (mode == kNone) {
    link->clear_allow_guests();
    link->clear_guest_mode();
    link->clear_workgroup_mode();
    link->clear_workgroup_id();
  } else if (request.allow_guests()) {
    // Guests and a workgroup exclude each other: each branch resets what the other has set. A
    // request with both allow_guests and a workgroup id gets the guests' branch, and the id is not
    // used.
    link->set_allow_guests(true);
    link->set_guest_mode(mode);
    link->clear_workgroup_mode();
    link->clear_workgroup_id();
  } else {
    if (!request.has_workgroup_id()) return false;
    link->set_guest_mode(kNone);
    link->set_allow_guests(false);
    link->set_workgroup_mode(mode);
    link->set_workgroup_id(request.workgroup_id());
  }
  return true;
}

// False when the request asks for what the link can't be.
bool UpdateLink(Edit* edit, const UpdateThread_Request& request,
                Thread* thread) {
  const bool is_editor_link = IsEditorLink(request);
  // mutable_link_settings creates the message when the thread has none, even if the request is
  // about the editors' link. The written thread then has an empty link_settings.
  LinkSettings* default_link = thread->mutable_link_settings();
  LinkSettings* link =
      is_editor_link ? thread->mutable_edit_link_settings() : default_link;
  // View settings and requests for access are stored in the default link alone, so a request that
  // sends them for the editors' link is refused as a whole.
  if (is_editor_link &&
      (request.has_view_settings() || request.has_enable_request_access())) {
    return false;
  }
  if (request.has_link_mode()) {
    if (!SetLinkMode(request, link)) return false;
    // Switching to VIEW fills in view settings when neither the request nor the link has any. The
    // editors' link doesn't get such defaults: there VIEW is refused. The link is already altered
    // at that point, but UpdateThread then returns without committing.
    if (request.link_mode() == proto::access::VIEW &&
        !request.has_view_settings() && !link->has_view_settings()) {
      if (is_editor_link) return false;
      auto* view_settings = link->mutable_view_settings();
      view_settings->set_show_conversation(false);
      view_settings->set_show_diffs(true);
      view_settings->set_allow_messages(true);
      view_settings->set_allow_comments(true);
    }
    // Turning a link off lets nobody in, so a personal thread stays personal.
    if (thread->personal() && request.link_mode() != kNone) {
      thread->set_personal(false);
      edit->Changed(thread, {Thread::kPersonalFieldNumber});
    }
    edit->Changed(thread, {is_editor_link ? Thread::kEditLinkSettingsFieldNumber
                                          : Thread::kLinkSettingsFieldNumber});
  }
  if (request.has_view_settings()) {
    // Merging replaces just the fields that the request sets: with show_diffs and allow_messages
    // both true, a request with show_diffs false leaves allow_messages true.
    default_link->mutable_view_settings()->MergeFrom(request.view_settings());
    edit->Changed(thread, {Thread::kLinkSettingsFieldNumber});
  }
  if (request.has_enable_request_access()) {
    default_link->set_enable_request_access(request.enable_request_access());
    edit->Changed(thread, {Thread::kLinkSettingsFieldNumber});
  }
  return true;
}

// Reports what the request sets, not what the thread has afterwards. Absent fields are left out,
// which differs from false: allow_guests set to false gives "0". Booleans and modes are written as
// numbers. The names are those of the metric, such as show_diff for show_diffs.
std::map<std::string, std::string> LinkMetric(
    const UpdateThread_Request& request, const std::string& thread_id) {
  std::map<std::string, std::string> arguments = {{"thread_id", thread_id}};
  const auto add = [&arguments](bool present, const char* name, int value) {
    if (present) arguments[name] = std::to_string(value);
  };
  const auto& view = request.view_settings();
  add(view.has_show_conversation(), "show_conversation",
      view.show_conversation());
  add(view.has_show_diffs(), "show_diff", view.show_diffs());
  add(view.has_allow_messages(), "allow_messages", view.allow_messages());
  add(view.has_allow_comments(), "allow_comments", view.allow_comments());
  add(request.has_enable_request_access(), "enable_request_access",
      request.enable_request_access());
  add(request.has_link_mode(), "link_sharing_mode", request.link_mode());
  add(request.has_allow_guests(), "allow_access_outside_domain",
      request.allow_guests());
  return arguments;
}

void UpdateTitle(Edit* edit, const UpdateThread_Request& request,
                 Thread* thread) {
  if (!request.has_title()) return;
  auto* inbox_record = thread->mutable_inbox_record();
  // An empty title removes the thread's own and shows the names of the other users in its place. A
  // request without a title changes nothing.
  if (request.title().empty()) {
    thread->clear_title();
    inbox_record->set_effective_title(
        inbox_record->title_from_other_user_names());
  } else {
    thread->set_title(request.title());
    inbox_record->set_effective_title(request.title());
  }
  edit->Changed(thread, {Thread::kTitleFieldNumber});
}

void UpdateAvatar(Edit* edit, const UpdateThread_Request& request,
                  Thread* thread) {
  if (!request.has_avatar()) return;
  auto* avatar = thread->mutable_avatar();
  // The icon decides: a color without an icon clears both.
  if (request.avatar().icon().empty()) {
    avatar->clear_icon();
    avatar->clear_color();
  } else {
    avatar->set_icon(request.avatar().icon());
    avatar->set_color(request.avatar().color());
  }
  edit->Changed(thread, {Thread::kAvatarFieldNumber});
}

// The user's own settings, of which the thread shows a copy.
void UpdateNotificationSettings(
    Edit* edit, const proto::users::NotificationSettings& wanted,
    Thread* thread, ThreadMember* member) {
  // Only the six settings listed are taken from the request; any other that it sets is ignored.
  auto* settings = member->mutable_notification_settings();
  SET_IF(settings, wanted, mobile_settings);
  SET_IF(settings, wanted, desktop_settings);
  SET_IF(settings, wanted, mobile_chat_settings);
  SET_IF(settings, wanted, desktop_chat_settings);
  SET_IF(settings, wanted, show_in_inbox);
  SET_IF(settings, wanted, mute_broadcast);
  edit->Changed(member, {ThreadMember::kNotificationSettingsFieldNumber});
  // Merges the member's whole settings, not just the new ones, so what the member had set before
  // reaches the thread as well.
  thread->mutable_notification_settings()->MergeFrom(*settings);
  edit->Changed(thread, {Thread::kNotificationSettingsFieldNumber});
}

void UpdateThreadUpdates(Edit* edit, const UpdateThread_Request& request,
                         Thread* thread) {
  auto* updates = thread->mutable_thread_updates();
  // The replacement comes first, so a removal in the same request is looked for in the new list.
  if (!request.thread_updates().empty()) {
    *updates = request.thread_updates();
    edit->Changed(thread, {Thread::kThreadUpdatesFieldNumber});
  }
  if (!request.has_remove_thread_update()) return;
  // Two updates are the same when their bytes are. Only the first match goes: a list with b twice
  // keeps one b. With no match nothing is marked as changed.
  const std::string removed = ToBytes(request.remove_thread_update());
  const auto found = std::find_if(
      updates->begin(), updates->end(),
      [&removed](const auto& update) { return ToBytes(update) == removed; });
  if (found == updates->end()) return;
  updates->erase(found);
  edit->Changed(thread, {Thread::kThreadUpdatesFieldNumber});
}

void UpdateTemplate(Edit* edit, const UpdateThread_Request& request,
                    const std::string& user_id, Thread* thread) {
  // Has to come before TAKE_NEW sets template_mode, as the old mode tells whether the thread
  // becomes a draft just now. Sending DRAFT again leaves the creator as it is.
  if (request.template_mode() == proto::threads::DRAFT &&
      thread->template_mode() != proto::threads::DRAFT) {
    thread->set_draft_template_creator_id(user_id);
    edit->Changed(thread, {Thread::kDraftTemplateCreatorIdFieldNumber});
    if (!thread->has_template_marked_usec()) {
      thread->set_template_marked_usec(timestamp());
      edit->Changed(thread, {Thread::kTemplateMarkedUsecFieldNumber});
    }
  }
  TAKE_NEW(edit, thread, request, template_mode, kTemplateModeFieldNumber);
  // An empty list reads as no wish, so a request can replace the layouts but not empty them.
  if (!request.record_layouts().empty()) {
    *thread->mutable_ormix_record_layouts() = request.record_layouts();
    edit->Changed(thread, {Thread::kOrmixRecordLayoutsFieldNumber});
  }
  TAKE_NEW_AS(edit, thread, request, template_org_id, template_tavrel_org_id,
              kTemplateTavrelOrgIdFieldNumber);
  TAKE_NEW_AS(edit, thread, request, template_object_type,
              template_tavrel_object_type,
              kTemplateTavrelObjectTypeFieldNumber);
}

}  // namespace

bool Handlers::UpdateThread(const UpdateThread_Request& request,
                            UpdateThread_Response*, Changes* changes) {
  // Any other type would read as the default link, any other mode as no wish.
  if (HasUnknownValue(request, request.kLinkTypeFieldNumber) ||
      HasUnknownValue(request, request.kLinkModeFieldNumber)) {
    return false;
  }
  Edit edit(database_->storage(), changes);
  Thread* thread = edit.Read<Thread>(request.thread_id());
  if (!thread) return false;
  // Names no field: the thread is written even when nothing in it changes, with no field number
  // marked.
  edit.Changed(thread);
  ThreadMember* member = nullptr;
  // Looked up only for requests about notifications. It is null when the user isn't a member of
  // the thread, and such a request is then refused.
  if (request.has_notification_level() || request.has_notification_settings()) {
    member = FindThreadMember(&edit, thread->id(), user_id_);
  }
  if (request.has_notification_level()) {
    if (!member) return false;
    TAKE(&edit, member, request, notification_level,
         kNotificationLevelFieldNumber);
    TAKE(&edit, thread, request, notification_level,
         kNotificationLevelFieldNumber);
  }

  // Read before UpdateLink, which overwrites the mode that the metric compares with.
  const auto old_mode = IsEditorLink(request)
                            ? thread->edit_link_settings().workgroup_mode()
                            : thread->link_settings().workgroup_mode();
  if (!UpdateLink(&edit, request, thread)) return false;
  const bool is_on = request.link_mode() != kNone;
  const bool was_on = old_mode != kNone;
  metrics_->Record(is_on == was_on ? "edit_link"
                   : is_on         ? "enable_link"
                                   : "disable_link",
                   LinkMetric(request, thread->id()));

  UpdateTitle(&edit, request, thread);
  UpdateAvatar(&edit, request, thread);
  if (request.has_notification_settings()) {
    if (!member) return false;
    UpdateNotificationSettings(&edit, request.notification_settings(), thread,
                               member);
  }
  UpdateThreadUpdates(&edit, request, thread);
  UpdateTemplate(&edit, request, user_id_, thread);
  // The refusals above return before this, so the changes made until then aren't committed.
  return edit.Commit();
}

}  // namespace syncer
