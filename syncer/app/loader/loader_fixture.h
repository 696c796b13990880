#ifndef SYNCER_APP_LOADER_LOADER_FIXTURE_H_
#define SYNCER_APP_LOADER_LOADER_FIXTURE_H_

#include <algorithm>
#include <string>

#include "syncer/app/handlers/handler_fixture.h"

namespace syncer {

// The id of this kind and number: Id("mmmAD", 7) is "mmmAD000007".
inline std::string Id(const std::string& kind, int number) {
  const std::string digits = std::to_string(number);
  return kind + std::string(11 - kind.size() - digits.size(), '0') + digits;
}

// From the first number to the last one, downwards when that is smaller.
inline Texts Ids(const std::string& kind, int first, int last) {
  Texts ids;
  for (int i = std::min(first, last); i <= std::max(first, last); ++i) {
    ids.push_back(Id(kind, i));
  }
  if (last < first) std::reverse(ids.begin(), ids.end());
  return ids;
}

// The ids of Tavrel records and their organizations have 15 characters.
constexpr char kOrganization[] = "ooooooooooooooo";
inline std::string RecordId(int number) { return Id("rrrr", number) + "rrrr"; }

// The signed-in user's view of a record, in a thread if one is given.
inline std::string ViewId(int number, const std::string& thread_id = "") {
  return std::string("tr-v:") + kOrganization + "/" + RecordId(number) +
         "/uuuAE000001" + (thread_id.empty() ? "" : "/" + thread_id);
}

// For what the editor gets when it asks for data.
class LoaderTest : public HandlerTest {
 protected:
  // Asks with a LoadData.Request in text form.
  void Load(const std::string& request) {
    proto::handlers::LoadData_Request load;
    proto::handlers::LoadData_Response response;
    *load.mutable_load_data_request() = Record<LoadData::Request>(request);
    EXPECT_TRUE(engine_.Call(&Handlers::LoadData, load, &response));
    response_ = response.load_data_response();
  }

  // Marks a thread as complete.
  void MarkSafe(const std::string& thread_id) {
    EXPECT_TRUE(engine_.database->checksum()->MarkRootIdSafeToOpen(thread_id));
  }

  // The ids of one list of the records that came, such as "threads". An empty
  // record has none.
  Texts Loaded(const std::string& list) const {
    const Payload& payload = response_.objects();
    const auto* field = Payload::descriptor()->FindFieldByName(list);
    Texts ids;
    const int size = payload.GetReflection()->FieldSize(payload, field);
    for (int i = 0; i < size; ++i) {
      const auto& record =
          payload.GetReflection()->GetRepeatedMessage(payload, field, i);
      ids.push_back(record.GetReflection()->GetString(
          record, record.GetDescriptor()->FindFieldByName("id")));
    }
    return ids;
  }

  // The names of the indexes that came.
  Texts Indexes() const {
    Texts names;
    for (const auto& index : response_.indexes()) names.push_back(index.name());
    return names;
  }

  // What waits to be fetched, as "type key version".
  Texts ParcelDownloads() {
    google::protobuf::RepeatedPtrField<Parcel> parcels;
    engine_.database->storage()->ReadParcelDownloads(&parcels);
    Texts texts;
    for (const Parcel& parcel : parcels) {
      texts.push_back(Parcel::Type_Name(parcel.type()) + " " + parcel.key() +
                      " " + parcel.version());
    }
    return texts;
  }

  // Applies what the server sends, a Payload in text form.
  void Receive(const std::string& payload) {
    proto::api::SyncerResponse response;
    *response.mutable_payloads() = Record<Payload>(payload);
    EXPECT_TRUE(
        engine_.application->UpdateFromNetwork(response, Source::PARTIAL));
  }

  LoadData::Response response_;
};

}  // namespace syncer

#endif  // SYNCER_APP_LOADER_LOADER_FIXTURE_H_
