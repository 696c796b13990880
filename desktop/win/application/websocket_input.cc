// What the host hands over from the server's websocket. What goes the other way
// comes from the windows: see host_actions.cc and root_subscriptions.h.

#include "api.pb.h"
#include "bridge.pb.h"
#include "desktop/win/application/workspace.h"
#include "syncer/app/server_message.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "wexa/application_bridge.h"

using proto::bridge::ToJs;

// Stores first and forwards afterwards: if the message does not parse or the application does not
// take the update, it returns false and the editor hears nothing from here.
bool ApplicationBridge::UpdateFromWebsocket(const std::string& message,
                                            bool notify) {
  syncer::Workspace* const workspace = WorkspaceFor(__func__);
  CHECK(!IsMainThread());
  // An empty message counts as handled.
  if (message.empty()) return true;
  proto::api::SyncerResponse response;
  if (!syncer::ParseServerMessage(message, &response) ||
      !workspace->application->UpdateFromNetwork(
          response, notify ? syncer::Source::NOTIFY : syncer::Source::LISTEN)) {
    return false;
  }

  // What is not stored goes to the editor from here. The server sends back the
  // user's own edits too.
  syncer::Payload* payload = response.mutable_payloads();
  if (payload->has_transient_sections() &&
      payload->transient_sections().user_id() != workspace->user_id) {
    ToJs edits;
    edits.set_op(ToJs::RECEIVE_TRANSIENT_SECTIONS);
    // Swapping empties the field in the response, which is local and not read for it again.
    edits.mutable_receive_transient_sections()->Swap(
        payload->mutable_transient_sections());
    workspace->delegate->SendToJs(edits);
  }
  // One message carries both kinds, and either of them is reason enough to send it.
  if (payload->sessions_size() > 0 || payload->presence_updates_size() > 0) {
    ToJs presence;
    presence.set_op(ToJs::UPDATE_FROM_NETWORK);
    syncer::Payload* data = presence.mutable_update_from_network()
                                ->mutable_changes()
                                ->mutable_data();
    data->mutable_sessions()->Swap(payload->mutable_sessions());
    data->mutable_presence_updates()->Swap(payload->mutable_presence_updates());
    workspace->delegate->SendToJs(presence);
  }
  return true;
}

// Clears the sessions in the database and sends the editor what that changed, if anything.
void ApplicationBridge::WebsocketDisconnected() {
  syncer::Workspace* const workspace = WorkspaceFor(__func__);
  syncer::Changes changes(syncer::Changes::EDITOR);
  workspace->database->presence()->ClearSessions(&changes);
  // Presence has to count here, as the changes hold nothing but what clearing the sessions
  // recorded.
  if (changes.empty(/*ignore_presence=*/false)) return;
  ToJs message;
  message.set_op(ToJs::UPDATE_FROM_NETWORK);
  changes.SerializeForJs(
      message.mutable_update_from_network()->mutable_changes());
  workspace->delegate->SendToJs(message);
}
