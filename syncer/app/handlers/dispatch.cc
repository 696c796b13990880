// From the number of a call and its bytes to the method that answers it.

#include <google/protobuf/io/coded_stream.h>

#include "handlers.pb.h"
#include "handlers_enum.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"

namespace syncer {

using proto::handlers::Handler;

namespace {

// No message is parsed deeper than 100 levels, and what a request holds lies a
// few levels deeper where it is stored or sent. It would take with it what is
// stored beside it.
constexpr int kDeepestRequest = 80;

bool ParseRequest(const std::string& bytes,
                  google::protobuf::MessageLite* request) {
  google::protobuf::io::CodedInputStream input(
      reinterpret_cast<const uint8_t*>(bytes.data()),
      static_cast<int>(bytes.size()));
  input.SetRecursionLimit(kDeepestRequest);
  return request->ParseFromCodedStream(&input) && input.ConsumedEntireMessage();
}

template <typename Request, typename Response>
bool Run(Handlers* handlers, Handler handler,
         bool (Handlers::*method)(const Request&, Response*, Changes*),
         const std::string& serialized_request,
         std::string* serialized_response, Changes* changes) {
  CHECK(serialized_response);
  CHECK(serialized_response->empty());
  Request request;
  if (!ParseRequest(serialized_request, &request)) {
    // Its bytes may hold what people wrote, so they stay out of the log.
    LOG(ERROR) << "Could not parse " << proto::handlers::Handler_Name(handler)
               << " handler request: " << serialized_request.size() << " bytes";
    return false;
  }
  // The editor gets everything that the call touches.
  changes->set_cache_policy(Changes::ALL_OBJECTS);
  Response response;
  if (!(handlers->*method)(request, &response, changes)) return false;
  *serialized_response = ToBytes(response);
  return true;
}

}  // namespace

bool Handlers::Call(Handler handler, const std::string& request,
                    std::string* serialized_response, Changes* changes) {
  switch (handler) {
#define SYNCER_RUN_METHOD(value, method)                                       \
  case proto::handlers::value:                                                 \
    return Run(this, handler, &Handlers::method, request, serialized_response, \
               changes);
    SYNCER_HANDLERS(SYNCER_RUN_METHOD)
#undef SYNCER_RUN_METHOD

    // The editor of another platform calls these.
    case proto::handlers::LOG_EXPERIMENT:
    case proto::handlers::GET_REPORT_LOOKUP_COLUMNS_FOR_SUBSCRIPTION:
    case proto::handlers::CREATE_COLLAB_DOCUMENT:
    case proto::handlers::UPDATE_DOPE_DATA:
    case proto::handlers::GET_DOPE_DATA_EDITS:
    case proto::handlers::CREATE_NEW_DOPE_TABLE:
      LOG(ERROR) << "Handler not implemented: "
                 << proto::handlers::Handler_Name(handler);
      return false;
  }
  return false;
}

// The editor may call it, but there is nothing to do.
bool Handlers::UpdateObjectTag(const proto::handlers::UpdateObjectTag_Request&,
                               proto::handlers::UpdateObjectTag_Response*,
                               Changes*) {
  return true;
}

bool Handlers::AsksServer(Handler handler) {
  switch (handler) {
#define SYNCER_CASE(value, method) case proto::handlers::value:
    SYNCER_SERVER_HANDLERS(SYNCER_CASE)
#undef SYNCER_CASE
    return true;
    default:
      return false;
  }
}

}  // namespace syncer
