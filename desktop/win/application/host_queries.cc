// What the host asks of the user's data.

#include "desktop/win/application/host_messages.h"
#include "desktop/win/application/workspace.h"
#include "handlers.pb.h"
#include "syncer.pb.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/base/id.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/types/predicates.h"
#include "wexa/application_bridge.h"

using ElementFrameRequest = proto::handlers::GetElementFrame_Request;

namespace {

// The company's data is part of the stored user, so no Company object is loaded. Null when the
// user isn't stored or has no such data.
std::optional<syncer::User::CompanyData> GetCompany(
    syncer::Database* database) {
  const auto user = database->LoadObject<syncer::User>(database->user_id());
  if (!user || !user->has_company_data()) return std::nullopt;
  return user->company_data();
}

// Whether the company forbids what `allowed` tells of it. Objects that are no
// company, or not stored, are restricted.
bool IsRestricted(syncer::Database* database,
                  const std::optional<std::string>& object_id,
                  bool (syncer::Company::*allowed)() const) {
  // No id means no company and so no rule: this is the one case that is let through without a look
  // at the database.
  if (!object_id) return false;
  // The id itself tells the type, so an object of another type is never loaded as a Company.
  if (syncer::ID::Type(*object_id) != proto::id::COMPANY) return true;
  const auto company = database->LoadObject<syncer::Company>(*object_id);
  return !company || !((*company).*allowed)();
}

// Splits at commas, trims nothing and keeps empty parts: "a,,b" gives "a", "" and "b", and an
// empty text gives one empty part.
void AddParts(const std::string& text,
              google::protobuf::RepeatedPtrField<std::string>* parts) {
  size_t begin = 0;
  for (size_t end; (end = text.find(',', begin)) != std::string::npos;
       begin = end + 1) {
    parts->Add(text.substr(begin, end - begin));
  }
  // What follows the last comma, or the whole text without one. For "a," `begin` is 2, the length
  // of the text, where substr still answers an empty string.
  parts->Add(text.substr(begin));
}

// False when a parameter is missing or there is no such frame.
bool FillElementFrameRequest(
    const std::map<std::string, std::optional<std::string>>& params,
    ElementFrameRequest* request) {
  bool complete = true;
  // Looks up a parameter. A missing key, or a null where none is allowed, clears `complete` and
  // yields an empty string instead of null. So the callers below can dereference the result
  // unchecked, and one run logs each required key that is missing.
  const auto get = [&](const char* key, bool may_be_null = false) {
    const auto param = params.find(key);
    if (param != params.end() && (param->second || may_be_null)) {
      return param->second;
    }
    LOG(ERROR) << "No " << key << " for the frame of an element";
    complete = false;
    return std::optional<std::string>("");
  };
  request->set_element_config_id(*get("element_config_id"));
  // A null is accepted here and leaves the field unset, but the key must be there: without it the
  // request is refused at the end.
  if (const auto href = get("dev_base_href", /*may_be_null=*/true)) {
    request->set_dev_base_href(*href);
  }
  request->set_elements_js_url(*get("elements_js_url"));
  request->set_elements_module_loader_js_url(
      *get("elements_module_loader_js_url"));
  request->set_elements_css_url(*get("elements_css_url"));
  request->set_cdn_base_url(*get("cdn_base_url"));
  request->set_base_href(*get("base_href"));
  AddParts(*get("img_src"), request->mutable_img_src());
  // Not looked up through `get`, which would count its absence as an error. Missing, null and
  // empty all add no language.
  const auto language = params.find("language");
  if (language != params.end() && !language->second.value_or("").empty()) {
    request->add_language_codes(*language->second);
  }
  // Null adds no domain, while an empty text adds one empty entry, as AddParts keeps empty parts.
  if (const auto domains = get("extra_domains", /*may_be_null=*/true)) {
    AddParts(*domains, request->mutable_extra_domains());
  }
  // The match is exact. The empty string that stands in for a missing key matches neither name and
  // is refused as well.
  const std::string frame_type = *get("frame_type");
  if (frame_type == "controller-frame") {
    request->set_frame_type(ElementFrameRequest::CONTROLLER_FRAME);
  } else if (frame_type == "view-frame") {
    request->set_frame_type(ElementFrameRequest::VIEW_FRAME);
  } else {
    return false;
  }
  return complete;
}

}  // namespace

bool ApplicationBridge::DatabaseIsEmpty() {
  // __func__ is the bare method name, here "DatabaseIsEmpty". WorkspaceFor needs it for ending the
  // process when the call comes too early or too late, so each method has to pass its own.
  return WorkspaceFor(__func__)->database->Empty();
}

bool ApplicationBridge::HasUnseenSignals() {
  syncer::Workspace* const workspace = WorkspaceFor(__func__);
  CHECK(IsMainThread());
  return workspace->database->local_indexes()->SignalsNumUnseen() > 0;
}

std::vector<std::pair<std::string, std::string>>
ApplicationBridge::GetHostDictionary() {
  const syncer::Host& host = *WorkspaceFor(__func__)->host;
  // The strings are copied out of the workspace, so the result stays valid after Destroy.
  return {{"api_base_url", host.api_base_url()},
          {"web_base_url", host.web_base_url()},
          {"cdn_base_url", host.cdn_base_url()},
          {"elements_base_host", host.elements_base_host()}};
}

std::optional<std::string> ApplicationBridge::GetCompanyName() {
  const auto company = GetCompany(WorkspaceFor(__func__)->database.get());
  // A company without a name answers null, not an empty string.
  if (!company || !company->has_name()) return std::nullopt;
  return company->name();
}

std::optional<std::string> ApplicationBridge::GetCompanyId() {
  const auto company = GetCompany(WorkspaceFor(__func__)->database.get());
  if (!company || !company->has_id()) return std::nullopt;
  return company->id();
}

bool ApplicationBridge::ShouldOpenObjectInMole(const std::string& object_id) {
  syncer::Workspace* const workspace = WorkspaceFor(__func__);
  // The workspace is fetched before this test, so a call at the wrong time ends the process
  // whatever the id. An id of another type is answered without loading anything, and a thread that
  // isn't stored counts as no chat.
  if (syncer::ID::Type(object_id) != proto::id::THREAD) return false;
  const auto thread =
      workspace->database->LoadObject<syncer::Thread>(object_id);
  return thread && syncer::IsChat(thread->thread_class());
}

bool ApplicationBridge::ImportIsRestricted(
    const std::optional<std::string>& object_id) {
  // IsRestricted negates the accessor it is given: where allow_file_import() is true, the answer
  // is false.
  return IsRestricted(WorkspaceFor(__func__)->database.get(), object_id,
                      &syncer::Company::allow_file_import);
}

bool ApplicationBridge::ExportIsRestricted(
    const std::optional<std::string>& object_id) {
  return IsRestricted(WorkspaceFor(__func__)->database.get(), object_id,
                      &syncer::Company::allow_file_export);
}

std::string ApplicationBridge::GetLinkedAccountInitializationData(bool clear) {
  std::string js_message;
  // The answer needs no look: on failure `js_message` stays as it was, and the host gets an empty
  // string.
  syncer::GetLinkedAccountUpdateMessage(WorkspaceFor(__func__)->database.get(),
                                        clear, &js_message);
  return js_message;
}

std::optional<std::pair<std::string, std::string>>
ApplicationBridge::GetElementFrame(
    const std::map<std::string, std::optional<std::string>>& params) {
  syncer::Workspace* const workspace = WorkspaceFor(__func__);
  ElementFrameRequest request;
  // Incomplete parameters end here, before the handler is asked.
  if (!FillElementFrameRequest(params, &request)) return std::nullopt;
  proto::handlers::GetElementFrame_Response response;
  syncer::Changes changes(syncer::Changes::EDITOR);
  if (!workspace->application->handlers()->GetElementFrame(request, &response,
                                                           &changes)) {
    return std::nullopt;
  }
  // Two strings, so their order is part of the contract: the page first, then its policy.
  return std::pair(response.html(), response.csp());
}

std::string ApplicationBridge::GetElementResourceFilePath(
    const std::string& element_config_id, const std::string& version,
    const std::string& path) {
  std::string file_path;
  // `file_path` starts out empty, so a call that sets nothing yields the empty path.
  WorkspaceFor(__func__)->application->GetResourceFilePath(
      element_config_id, version, path, &file_path);
  return file_path;
}
