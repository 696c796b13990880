// Companies, their members, and the people who are invited to them.

#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/element_preferences.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/metrics.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/database/database.h"
#include "syncer/core/lists/local_indexes.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::files::Image;

namespace {

// A logo has one image for each size, the narrowest first.
void AddLogoImage(const Image& image, proto::files::Images* logo) {
  // The new list is built aside and swapped in at the end, as the old one is still being read.
  // With widths 16, 32 and 64 stored, a new 32x32 takes the place of the old 32x32, while a new
  // 32x8 goes in before it and both stay.
  google::protobuf::RepeatedPtrField<Image> images;
  bool inserted = false;
  for (const Image& known : logo->images()) {
    if (!inserted && known.width() >= image.width()) {
      *images.Add() = image;
      inserted = true;
    }
    // A known image is dropped when both width and height are the same. Its width has then met the
    // test above, so the new image is already in the list and no size gets lost.
    if (known.width() != image.width() || known.height() != image.height()) {
      *images.Add() = known;
    }
  }
  // The new image is wider than all the others, or is the first one.
  if (!inserted) *images.Add() = image;
  logo->mutable_images()->Swap(&images);
}

// Answers whether the company could be loaded, not whether it has a name. When it could not, the
// response is untouched and the caller can try another source.
bool SetCompanyName(Database* database, const std::string& company_id,
                    GetHovercardInfo_Response* response) {
  const auto company = database->LoadObject<Company>(company_id);
  if (company) response->set_info(company->name());
  return company.has_value();
}

}  // namespace

// Fails before any change when the company doesn't read. A member or invitation that doesn't read
// is merely skipped, and the rest of the request still counts. All changes go into one edit with a
// single commit at the end.
bool Handlers::UpdateCompanyMembers(const UpdateCompanyMembers_Request& request,
                                    UpdateCompanyMembers_Response*,
                                    Changes* changes) {
  Edit edit(database_->storage(), changes);
  const Company* company = edit.Read<Company>(request.company_id());
  if (!company) return false;

  const auto set_disabled = [&](const std::string& id, bool disabled,
                                const char* metric) {
    CompanyMember* member = edit.Read<CompanyMember>(id);
    if (!member) return;
    member->set_disabled(disabled);
    edit.Changed(member, {CompanyMember::kDisabledFieldNumber});
    // Recorded here, before the commit: a commit that fails doesn't take the metric back.
    metrics_->Record(metric, {{"company_id", company->id()},
                              {"user_id", member->user_id()}});
  };
  // Disabling comes first, so a member that is in both lists ends up enabled.
  for (const std::string& id : request.disable_member_ids()) {
    set_disabled(id, true, "disable_company_member");
  }
  for (const std::string& id : request.enable_member_ids()) {
    set_disabled(id, false, "enable_company_member");
  }

  for (const auto& contact : request.invite_contacts()) {
    CreateInvitedCompanyMemberFromContact(&edit, company->id(), contact);
  }
  for (const std::string& user_id : request.invite_user_ids()) {
    CreateInvitedCompanyMemberForUser(&edit, company->id(), user_id);
  }
  for (const std::string& id : request.remove_invited_member_ids()) {
    auto* invited = edit.Read<InvitedCompanyMember>(id);
    if (!invited) continue;
    // The invitation is not erased: its level says that it is withdrawn, and the mark has that
    // sent to the server.
    invited->set_level(proto::teams::InvitedCompanyMemberEnum::REMOVED);
    edit.Changed(invited, {InvitedCompanyMember::kLevelFieldNumber});
  }
  for (const std::string& id : request.remind_invited_member_ids()) {
    // The id may also be among those removed just above. The read then gives the edit's copy,
    // which has the level REMOVED already, and both changes are kept.
    auto* invited = edit.Read<InvitedCompanyMember>(id);
    if (!invited) continue;
    invited->set_send_reminder(true);
    edit.Changed(invited, {InvitedCompanyMember::kSendReminderFieldNumber});
  }
  return edit.Commit();
}

bool Handlers::UpdateCompany(const UpdateCompany_Request& request,
                             UpdateCompany_Response*, Changes* changes) {
  Edit edit(database_->storage(), changes);
  Company* company = edit.Read<Company>(request.company_id());
  if (!company) return false;
  // A whole logo wins over a single image: when the request has both, the image is ignored.
  if (request.has_logo()) {
    *company->mutable_logo() = request.logo();
    edit.Changed(company, {Company::kLogoFieldNumber});
  } else if (request.has_logo_image()) {
    AddLogoImage(request.logo_image(), company->mutable_logo());
    edit.Changed(company, {Company::kLogoFieldNumber});
  }
  // What counts is that the request has the field, not that the value differs: the same name again
  // is marked and sent too.
  TAKE(&edit, company, request, name, kNameFieldNumber);
  TAKE(&edit, company, request, subdomain, kSubdomainFieldNumber);
  if (request.has_element_preferences()) {
    MergeElementPreferences(request.element_preferences(),
                            company->mutable_element_preferences(),
                            company->mutable_dirty_element_preferences());
    // Both lists go under this mark: see kUnmarked (answers.cc).
    edit.Changed(company, {Company::kElementPreferencesFieldNumber});
  }
  // Names no field and so adds no mark. It has the company in the edit even when the request
  // brought nothing to take over.
  edit.Changed(company);
  return edit.Commit();
}

bool Handlers::GetCompanyMemberIdsByUserIds(
    const GetCompanyMemberIdsByUserIds_Request& request,
    GetCompanyMemberIdsByUserIds_Response* response, Changes*) {
  // A user without a company member is left out, so the response can be shorter than the request.
  // That is why each entry carries its user id: positions don't match.
  for (const std::string& user_id : request.user_ids()) {
    std::string member_id;
    if (!database_->autocomplete()->GetCompanyMemberIdForUserId(user_id,
                                                                &member_id)) {
      continue;
    }
    auto* found = response->add_company_member_users();
    found->set_user_id(user_id);
    found->set_company_member_id(member_id);
  }
  return true;
}

// What tells a person from others of the same name: an e-mail address at work,
// or else where they work.
bool Handlers::GetHovercardInfo(const GetHovercardInfo_Request& request,
                                GetHovercardInfo_Response* response, Changes*) {
  // The sources are tried in a fixed order, and the first that has something to tell ends the
  // call: the e-mail address of the company member, the name of that company, the workgroup, and
  // last the company in the user's own record. When none tells anything the call answers false.
  const std::string& user_id = request.user_id();
  std::string id;
  if (database_->autocomplete()->GetCompanyMemberIdForUserId(user_id, &id)) {
    const auto member = database_->LoadObject<CompanyMember>(id);
    if (member && member->has_email_address()) {
      response->set_info(member->email_address());
      return true;
    }
    // A member whose company can't be loaded doesn't end the search; the workgroup is tried next.
    if (member && SetCompanyName(database_, member->company_id(), response)) {
      return true;
    }
  }

  if (database_->local_indexes()->GetWorkgroupMemberId(user_id, &id)) {
    const auto member = database_->LoadObject<WorkgroupMember>(id);
    const auto workgroup =
        member ? database_->LoadObject<Workgroup>(member->workgroup_id())
               : std::nullopt;
    // A workgroup is only loaded through its member, so member has a value wherever workgroup has
    // one. Without a domain the workgroup is passed over, even if the member has an e-mail
    // address.
    if (workgroup && workgroup->has_domain()) {
      response->set_info(member->has_email_address() ? member->email_address()
                                                     : workgroup->name());
      return true;
    }
  }

  const auto user = database_->LoadObject<User>(user_id);
  return user && user->has_company_id() &&
         SetCompanyName(database_, user->company_id(), response);
}

}  // namespace syncer
