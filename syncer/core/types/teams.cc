// Workgroups and companies, and the people in them.

#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/known_type.h"

namespace syncer::types {
namespace {

class Workgroup : public KnownType<syncer::Workgroup, proto::id::WORKGROUP> {
 public:
  // Two places hold the old id. The index moves the list of members that is named by it, and the
  // storage rewrites the two id fields in dirty workgroups and memberships. Both go into the same
  // batch, so they take effect together.
  void ReplaceId(leveldb::WriteBatch* batch, Storage* storage,
                 const std::string& old_id, const std::string& new_id,
                 Changes* changes) const override {
    Index(storage->db())
        .ReplaceId(batch, old_id, new_id, {"WorkgroupMember"}, changes);
    storage->ReplaceIdInDirtyObjects(
        batch, old_id, new_id,
        {proto::id::WORKGROUP, proto::id::WORKGROUP_MEMBER},
        {"workgroup_id", "root_id"});
  }

  void AddToLocalIndexes(const AnyRecord& record, Storage*,
                         LocalIndexes* local_indexes, Changes*) const override {
    local_indexes->autocomplete()->AddWorkgroup(Cast(record));
  }

 protected:
  std::vector<IndexEntry> Entries(
      const syncer::Workgroup& workgroup) const override {
    // The sort key of an entry is a string, so the number is encoded rather than printed: as plain
    // text, 10 would come before 9.
    const std::string affinity = EncodeOrderedDouble(workgroup.affinity());
    const bool live = !workgroup.deleted();
    // Level 0 already counts as joined and a negative one does not. An unset level would read as
    // the field's default, so its presence is tested first.
    const bool joined =
        workgroup.has_member_level() && workgroup.member_level() >= 0;
    // A live workgroup stands in the first list and in exactly one of the other two; a deleted one
    // stands in none. The entries that don't apply are returned too, with false, so that joining a
    // workgroup also takes it off the discoverable list.
    return {{"Workgroup/all", affinity, live},
            {"Workgroup/joined", affinity, live && joined},
            {"Workgroup/discoverable", affinity, live && !joined}};
  }
};

class WorkgroupMember
    : public KnownType<syncer::WorkgroupMember, proto::id::WORKGROUP_MEMBER> {
 public:
  void AddToLocalIndexes(const AnyRecord& record, Storage*,
                         LocalIndexes* local_indexes, Changes*) const override {
    local_indexes->UpdateWorkgroupMemberIndex(Cast(record));
  }

  // They are not among the records loaded at start-up.
  void InitializeLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                              const Payload&) const override {
    // This goes through the stored memberships themselves, since the payload passed in doesn't
    // have them.
    storage->ReadType(type(),
                      [&](const leveldb::Slice&, const AnyRecord& record) {
                        local_indexes->UpdateWorkgroupMemberIndex(Cast(record));
                      });
  }

 protected:
  std::vector<IndexEntry> Entries(
      const syncer::WorkgroupMember& member) const override {
    const bool listed = IsActive(member) && !member.disabled();
    // The same membership is listed twice, so that it can be found from the workgroup and from the
    // user. Both entries share one flag and can't disagree.
    return {{"WorkgroupMember/" + member.workgroup_id(), member.id(), listed},
            {"WorkgroupMember/user/" + member.user_id(), member.id(), listed}};
  }
};

class Company : public KnownType<syncer::Company, proto::id::COMPANY> {
 public:
  // The changed company itself is not looked at: the domains are brought up to date from the
  // storage.
  void AddToLocalIndexes(const AnyRecord&, Storage* storage,
                         LocalIndexes* local_indexes,
                         Changes* changes) const override {
    local_indexes->UpdateCompanyDomains(storage, changes);
  }
};

class CompanyMember
    : public KnownType<syncer::CompanyMember, proto::id::COMPANY_MEMBER> {
 public:
  // Only what concerns this one member is done here. The contacts are left to UpdateLocalIndexes,
  // which takes no record.
  void AddToLocalIndexes(const AnyRecord& record, Storage*,
                         LocalIndexes* local_indexes, Changes*) const override {
    const syncer::CompanyMember& member = Cast(record);
    local_indexes->autocomplete()->AddCompanyMember(member);
    local_indexes->UpdateCompanyMemberIndex(member);
  }

  // Which contacts are colleagues depends on the members.
  void UpdateLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override {
    local_indexes->UpdateContactSiteAndSharing(storage, changes);
  }

  // The members must be in their index before the contacts are updated, because the contacts are
  // judged by them. There are no changes to report at start-up, hence the null.
  void InitializeLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                              const Payload& payload) const override {
    for (const auto& member : payload.company_members()) {
      local_indexes->UpdateCompanyMemberIndex(member);
    }
    UpdateLocalIndexes(storage, local_indexes, nullptr);
  }

 protected:
  std::vector<IndexEntry> Entries(
      const syncer::CompanyMember& member) const override {
    const bool active = IsActive(member);
    // An active member is in exactly one of the two lists, and one that is not active is in
    // neither. Disabling a member therefore moves it from the first to the second.
    return {{"CompanyMember/" + member.company_id(), member.id(),
             active && !member.disabled()},
            {"CompanyMember/disabled/" + member.company_id(), member.id(),
             active && member.disabled()}};
  }
};

class InvitedCompanyMember
    : public KnownType<syncer::InvitedCompanyMember,
                       proto::id::INVITED_COMPANY_MEMBER> {
 public:
  void AddToLocalIndexes(const AnyRecord& record, Storage*,
                         LocalIndexes* local_indexes, Changes*) const override {
    local_indexes->autocomplete()->AddInvitedCompanyMember(Cast(record));
  }

 protected:
  // An invitation has no disabled state to consider here, unlike a membership, so being active is
  // enough.
  std::vector<IndexEntry> Entries(
      const syncer::InvitedCompanyMember& member) const override {
    return {{"InvitedCompanyMember/" + member.company_id(), member.id(),
             IsActive(member)}};
  }
};

}  // namespace

// The objects are created once for the table of types, which keeps plain pointers to them and
// never deletes them.
Types TeamTypes() {
  return {new Workgroup, new WorkgroupMember, new Company, new CompanyMember,
          new InvitedCompanyMember};
}

}  // namespace syncer::types
