// A call of the editor that only asks the server, written as the fields that
// are sent and what is made of the answer:
//
//   bool Handlers::CheckThreadMemberLimit(
//       const CheckThreadMemberLimit_Request& request,
//       CheckThreadMemberLimit_Response* response, Changes*) {
//     return Forward(
//         application_, &API::CheckThreadMemberLimit,
//         [&](auto* out) { SET(out, request, thread_id); },
//         [&](const auto& answer) {
//           PUT_IF(response, answer, alert_user_error);
//           return true;
//         });
//   }
//
// Fields are copied one by one, by name (building_blocks.h has SET and PUT):
// the editor's and the server's messages number them differently, and not every
// field of the same name is for both.

#ifndef SYNCER_APP_HANDLERS_FORWARD_H_
#define SYNCER_APP_HANDLERS_FORWARD_H_

#include "api.pb.h"
#include "syncer/app/api.h"
#include "syncer/app/application.h"

namespace syncer {

// `done` answers for the call; when the server can't be asked, `when_failed`
// does. Without an application the answer is false.
template <typename Request, typename Answer, typename Fill, typename Done>
bool Forward(Application* application,
             bool (API::*operation)(const Request&, Answer*), Fill fill,
             Done done, bool when_failed = false) {
  if (!application) return false;
  Request request;
  fill(&request);
  Answer answer;
  if (!(application->api()->*operation)(request, &answer)) return when_failed;
  return done(answer);
}

// Takes what the server changed into the local data. The editor hears of it as
// of any other news from the server.
inline bool Apply(Application* application,
                  const proto::api::SyncerResponse& response) {
  application->UpdateFromNetwork(response, Source::USER_ACTION);
  return true;
}

inline bool ApplyUnlessError(Application* application,
                             const proto::api::SyncerResponse& response) {
  return !response.has_error() && Apply(application, response);
}

// For calls whose whole answer is what the server changed.
template <typename Request, typename Fill>
bool ForwardUpdate(Application* application,
                   bool (API::*operation)(const Request&,
                                          proto::api::SyncerResponse*),
                   Fill fill) {
  return Forward(application, operation, fill, [&](const auto& answer) {
    return ApplyUnlessError(application, answer);
  });
}

// For answers whose error is for the user to read: the call then succeeds, and
// the response tells.
template <typename Answer, typename Response>
bool ApplyOrTellError(Application* application, const Answer& answer,
                      Response* response) {
  if (!answer.has_error()) return Apply(application, answer.updates());
  if (!answer.error().has_message()) return false;
  response->set_error_message(answer.error().message());
  return true;
}

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_FORWARD_H_
