// The settings of a folder: title, color, link, notifications, and whether it
// has the members of its parent.

#include <map>

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/folder_members.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::access::LinkSettings;
using proto::folders::FolderEnum;

namespace {

// False when the request opens the link without saying to whom.
bool UpdateLink(const UpdateFolder_Request& request, LinkSettings* link) {
  const proto::access::Mode mode = request.link_sharing_mode();
  if (mode != proto::access::NONE && !request.allow_access_outside_domain()) {
    if (!request.has_link_company_id()) return false;
    link->set_allow_guests(false);
    link->set_guest_mode(proto::access::NONE);
    link->set_company_mode(mode);
    link->set_company_id(request.link_company_id());
    return true;
  }
  link->clear_company_mode();
  link->clear_company_id();
  if (mode == proto::access::NONE) {
    link->clear_allow_guests();
    link->clear_guest_mode();
  } else {
    link->set_allow_guests(true);
    link->set_guest_mode(mode);
  }
  return true;
}

// Every update counts as one of the link. Whether there was a link before is
// told by the mode for workgroups, which an update leaves alone.
void RecordLink(Metrics* metrics, const UpdateFolder_Request& request,
                const Folder& folder) {
  const bool had_link =
      folder.link_settings().workgroup_mode() != proto::access::NONE;
  const bool has_link = request.link_sharing_mode() != proto::access::NONE;
  std::map<std::string, std::string> arguments = {{"folder_id", folder.id()}};
  if (request.has_link_sharing_mode()) {
    arguments["link_sharing_mode"] =
        std::to_string(request.link_sharing_mode());
  }
  if (request.has_allow_access_outside_domain()) {
    arguments["allow_access_outside_domain"] =
        request.allow_access_outside_domain() ? "1" : "0";
  }
  metrics->Record(had_link == has_link ? "edit_link"
                  : has_link           ? "enable_link"
                                       : "disable_link",
                  arguments);
}

}  // namespace

bool Handlers::UpdateFolder(const UpdateFolder_Request& request,
                            UpdateFolder_Response*, Changes* changes) {
  // Who may see the folder would stay as it is, and the user not know.
  if (HasUnknownValue(request, request.kLinkSharingModeFieldNumber) ||
      HasUnknownValue(request, request.kInheritModeFieldNumber)) {
    return false;
  }
  Edit edit(database_->storage(), changes);
  Folder* folder = edit.Read<Folder>(request.folder_id());
  if (!folder) return false;
  edit.Changed(folder);
  TAKE(&edit, folder, request, title, kTitleFieldNumber);
  if (folder->title().empty()) folder->clear_title();
  TAKE(&edit, folder, request, notification_level,
       kNotificationLevelFieldNumber);
  if (request.has_notification_settings()) {
    const auto& from = request.notification_settings();
    auto* settings = folder->mutable_notification_settings();
    SET_IF(settings, from, mobile_settings);
    SET_IF(settings, from, desktop_settings);
    SET_IF(settings, from, show_in_inbox);
    edit.Changed(folder, {Folder::kNotificationSettingsFieldNumber});
  }

  LinkSettings* link = folder->mutable_link_settings();
  if (request.has_link_sharing_mode()) {
    if (!UpdateLink(request, link)) return false;
    edit.Changed(folder, {Folder::kLinkSettingsFieldNumber});
  }
  if (request.link_sharing_mode() != proto::access::NONE &&
      folder->folder_type() == FolderEnum::PRIVATE) {
    ShareFolder(&edit, folder, user_id_);
  }
  RecordLink(metrics_, request, *folder);

  TAKE(&edit, folder, request, color, kColorFieldNumber);
  TAKE(&edit, folder, request, inherit_mode, kInheritModeFieldNumber);
  if (request.inherit_mode() == FolderEnum::RESET) {
    CreateFolderMember(&edit, folder->id(), user_id_);
  }
  return edit.Commit();
}

}  // namespace syncer
