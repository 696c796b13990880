#ifndef SYNCER_APP_HANDLERS_FOLDER_MEMBERS_H_
#define SYNCER_APP_HANDLERS_FOLDER_MEMBERS_H_

#include <string>

namespace syncer {

class Edit;
class Folder;

// Makes a private folder a shared one, which has no place in the tree that it
// was in. Who shares it becomes its first member.
void ShareFolder(Edit* edit, Folder* folder, const std::string& user_id);

// Withdraws an invitation to a folder. One that is not stored is passed over.
void WithdrawInvitation(Edit* edit, const std::string& invitation_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_FOLDER_MEMBERS_H_
