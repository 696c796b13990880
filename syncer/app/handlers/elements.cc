// Elements: the small applications inside documents.

#include "handlers.pb.h"
#include "rollouts.pb.h"
#include "syncer.pb.h"
#include "syncer/app/element_resource_store.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/element_frame.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/server_message.h"
#include "syncer/core/base/log.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

namespace {

// Shows a parcel and what it holds apart from each other.
void Unpack(Parcel* parcel, ElementResourceManifest* manifest) {
  ParseServerMessage(parcel->data(), manifest);
  // Has to follow the parsing, which reads these bytes. They go even if the parsing failed, as its
  // result is not looked at.
  parcel->clear_data();
}

}  // namespace

bool Handlers::GetElementFrame(const GetElementFrame_Request& request,
                               GetElementFrame_Response* response, Changes*) {
  proto::rollouts::RolloutState rollout_state;
  database_->preferences()->GetRolloutState(&rollout_state);
  // What counts is whether the version is present, not its value: an explicit 0 passes. A
  // controller frame needs none.
  if (rollout_state.zarn_apps_versioning() &&
      request.frame_type() == GetElementFrame_Request::VIEW_FRAME &&
      !request.has_version_number()) {
    LOG(ERROR) << "v is a required param when using zarn_apps_versioning";
    return false;
  }
  const std::string& id = request.element_config_id();
  const auto config = database_->storage()->Read<ElementConfig>(id, false);
  Parcel parcel;
  ElementResourceManifest manifest;
  // The order matters: the config is dereferenced below only once it is known to exist, and the
  // manifest is parsed only from a parcel that was read. The response is filled after all checks,
  // so a failed call leaves it untouched.
  if (!config ||
      !database_->storage()->ReadParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, id,
                                        &parcel) ||
      !ParseServerMessage(parcel.data(), &manifest)) {
    return false;
  }
  // Page and policy come from the same request and the same manifest, so that the policy fits the
  // files that the page names.
  response->set_html(ElementFramePage(request, *config, manifest));
  response->set_csp(ElementFramePolicy(request, manifest));
  return true;
}

bool Handlers::GetElementResourceFilePath(
    const GetElementResourceFilePath_Request& request,
    GetElementResourceFilePath_Response* response, Changes*) {
  // Without an application there is no store to ask, and the call fails. Otherwise the path is
  // written straight into the response.
  return application_ && application_->GetResourceFilePath(
                             request.element_config_id(), request.version(),
                             request.path(), response->mutable_file_path());
}

// Gathers what is known of an element and succeeds even if that is nothing; parts that are not
// found are simply not filled in.
bool Handlers::DebugElementConfig(const DebugElementConfig_Request& request,
                                  DebugElementConfig_Response* response,
                                  Changes*) {
  const std::string& id = request.element_config_id();
  const Storage* storage = database_->storage();
  // Asking for the mutable field already sets it, so the response has an empty manifest_parcel
  // when there is no manifest.
  if (storage->ReadParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, id,
                          response->mutable_manifest_parcel())) {
    Unpack(response->mutable_manifest_parcel(), response->mutable_manifest());
  }
  // Read into a local first, so that the pending fields stay unset when nothing is pending.
  Parcel pending;
  if (storage->ReadPendingParcel(Parcel::ELEMENT_RESOURCE_MANIFEST, id,
                                 &pending)) {
    *response->mutable_pending_manifest_parcel() = pending;
    Unpack(response->mutable_pending_manifest_parcel(),
           response->mutable_pending_manifest());
  }
  // The resource hashes need the application's store, the parcels above do not, so they are shown
  // either way.
  if (!application_) return true;
  ElementResourceStore* store = application_->element_resource_store();
  ElementResourceStore::Hashes hashes;
  store->GetHashes(id, &hashes);
  for (const auto& [path, hash] : hashes) {
    auto* resource = response->add_resource_hashes();
    resource->set_path(path);
    resource->set_hash(hash);
    // Looked up by hash, not by path: a resource can be listed here while its file is not on the
    // disk.
    resource->set_local_file_exists(store->LocalFileExists(id, hash));
  }
  return true;
}

bool Handlers::ElementLeaveFeedback(const ElementLeaveFeedback_Request& request,
                                    ElementLeaveFeedback_Response*, Changes*) {
  // The last function accepts any answer without reading it, and the response has no name here, so
  // the caller learns only whether the call succeeded.
  return Forward(
      application_, &API::ElementLeaveFeedback,
      [&](auto* out) {
        SET(out, request, element_config_id);
        SET(out, request, feedback);
        SET(out, request, contact_email);
        SET(out, request, version_number);
      },
      [](const auto&) { return true; });
}

}  // namespace syncer
