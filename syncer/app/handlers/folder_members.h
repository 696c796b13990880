#ifndef SYNCER_APP_HANDLERS_FOLDER_MEMBERS_H_
#define SYNCER_APP_HANDLERS_FOLDER_MEMBERS_H_

#include <string>

namespace syncer {

class Edit;

// Withdraws an invitation to a folder. One that is not stored is passed over.
void WithdrawInvitation(Edit* edit, const std::string& invitation_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_FOLDER_MEMBERS_H_
