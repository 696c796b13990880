// Messages for the editor in the form that the host's delegates get: the text
// of a JavaScript call as Base64. All answer false, and leave `js_message` as
// it was, when the message is too large.

#ifndef DESKTOP_WIN_APPLICATION_HOST_MESSAGES_H_
#define DESKTOP_WIN_APPLICATION_HOST_MESSAGES_H_

#include <string>

namespace proto::bridge {
class ToJs;
}

namespace syncer {

class Database;
class UnsavedChanges;

bool GetHostMessage(const proto::bridge::ToJs& message,
                    std::string* js_message);

// Tells how many signals the user has not seen; with `clear`, none.
bool GetLinkedAccountUpdateMessage(Database* database, bool clear,
                                   std::string* js_message);

bool GetUpdateUnsavedChangesMessage(const UnsavedChanges& unsaved_changes,
                                    std::string* js_message);

}  // namespace syncer

#endif  // DESKTOP_WIN_APPLICATION_HOST_MESSAGES_H_
