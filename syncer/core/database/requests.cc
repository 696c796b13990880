/*
 * Fills the requests to the server from what the store holds: checkpoints and fragment collections
 * say how far the client has got, checksums what it has, and claimed edits what is to be saved.
 * The methods write into a request that the caller owns, and a checkpoint that is not stored
 * leaves its field unset. FillSavePayloadsRequest differs from the other Fill methods in that it
 * claims the edits it puts in, and so is not const. Saves and parcel requests also carry the
 * secret paths of threads, looked up in the store once the payloads or parcels are known.
 */
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <set>
#include <unordered_map>

#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/id.h"
#include "syncer/core/database/database.h"
#include "syncer/core/types/type.h"

namespace syncer {
namespace {

using google::protobuf::RepeatedPtrField;
using proto::api::ElementData;
using proto::api::LoadObjectState;
using proto::api::RootData;

// A checkpoint, where one is stored.
std::optional<int64_t> ReadNumber(const Preferences& preferences,
                                  const std::string& name) {
  const std::string text = preferences.Get(name);
  // Nothing stored must differ from zero: a stored "0" gives 0 and is sent, while an empty text
  // leaves the field out.
  if (text.empty()) return std::nullopt;
  return atoll(text.c_str());
}

// Appends to what out already has, so a request should be filled once.
void AddFragmentCollections(
    const Storage& storage,
    RepeatedPtrField<proto::fragments::CollectionData>* out) {
  std::vector<proto::fragments::CollectionData> collections;
  storage.ReadFragmentCollections(&collections);
  out->Add(collections.begin(), collections.end());
}

// The thread's id and secret path, for a thread that is reached by a link.
template <typename SecretPath>
void SetSecretPath(const Thread& thread, SecretPath* secret_path) {
  secret_path->set_thread_id(thread.id());
  secret_path->set_secret_path(thread.secret_path());
}

// The threads that the records belong to or place in folders.
std::set<std::string> ThreadIds(const Payload& payload) {
  // A set, so that a thread with many edited records gets one secret path.
  std::set<std::string> ids;
  ForEachPayloadObject(payload, [&](const std::string&, const Type& type,
                                    const AnyRecord& record) {
    const std::string root_id = type.root_id(record);
    // A root may also be a folder, which has no link to send.
    if (ID::Type(root_id) == proto::id::THREAD) ids.insert(root_id);
    return true;
  });
  for (const FolderObject& object : payload.folder_objects()) {
    // The root of such an object can be the folder, so the thread placed in it is found by
    // object_id alone.
    if (object.object_type() == proto::folders::FolderObjectEnum::THREAD) {
      ids.insert(object.object_id());
    }
  }
  // Groups of cells name their thread themselves.
  for (const auto& cells : payload.document_cell_sections()) {
    ids.insert(cells.thread_id());
  }
  return ids;
}

}  // namespace

void Database::FillPartialRequest(proto::api::PartialRequest* request) const {
  if (const auto usec = ReadNumber(*preferences_, "min_updated_usec")) {
    request->set_min_updated_usec(*usec);
  }
  request->set_use_recipe3(true);
  AddFragmentCollections(*storage_,
                         request->mutable_fragment_collection_data());
}

void Database::FillUpdateRequest(proto::api::UpdateRequest* request) const {
  if (const auto usec = ReadNumber(*preferences_, "update_checkpoint_usec")) {
    request->set_checkpoint_usec(*usec);
  }
  // Written by earlier engines alone.
  if (const auto version =
          ReadNumber(*preferences_, "update_checkpoint_version")) {
    request->set_checkpoint_version(static_cast<int32_t>(*version));
  }
  AddFragmentCollections(*storage_,
                         request->mutable_fragment_collection_data());
}

void Database::FillBacklogRequest(proto::api::BacklogRequest* request) const {
  if (const auto usec = ReadNumber(*preferences_, "backlog_updated_usec")) {
    request->set_backlog_updated_usec(*usec);
  }
  request->set_use_element_index(true);
}

void Database::FillRestoreVersionRequest(
    proto::api::RestoreVersionRequest* request,
    const std::string& message_id) const {
  if (const auto usec = ReadNumber(*preferences_, "min_updated_usec")) {
    request->set_min_updated_usec(*usec);
  }
  request->set_message_id(message_id);
  request->set_revert_to_previous(true);
  const auto message = storage_->Read<Message>(message_id, /*follow=*/false);
  // Without the message or its thread the request still goes out, just without a secret path.
  if (!message) return;
  const auto thread =
      storage_->Read<Thread>(message->thread_id(), /*follow=*/false);
  if (thread && thread->has_secret_path()) {
    request->set_secret_path(thread->secret_path());
  }
}

void Database::FillChecksumRequest(
    proto::api::ChecksumRequest* request, const Checksum::Ids& root_ids,
    const RepeatedPtrField<LoadObjectState>& load_object_states) const {
  // Comes first, as the states below are matched to the entries made here.
  checksum_->AddRootData(request, root_ids);
  if (load_object_states.empty()) return;
  // Points into the request, so that what is set through the map lands in its entries.
  std::unordered_map<std::string, RootData*> roots;
  for (RootData& root : *request->mutable_root_data()) {
    roots[root.root_id()] = &root;
  }
  for (const LoadObjectState& state : load_object_states) {
    const auto root = roots.find(state.id());
    // A state whose root is not among root_ids is dropped; no entry is made for it.
    if (root == roots.end()) continue;
    FillElementData(state.id(), state.challenge_ids(),
                    root->second->mutable_element_data());
    root->second->set_user_action_id(state.user_action_id());
    // It is the server's, and may be any number.
    root->second->set_user_action_sequence(
        std::min(state.user_action_sequence(), INT32_MAX - 1) + 1);
  }
}

void Database::FillReceiptChecksumRequest(
    proto::api::ChecksumRequest* request) const {
  checksum_->AddAllRootData(request);
}

// Answers in the order of the store, not of element_ids: first the records with a stored hash,
// sorted by id, then the cells row by row. Ids that are not found are left out.
void Database::FillElementData(
    const std::string& root_id, const Checksum::Ids& element_ids,
    RepeatedPtrField<ElementData>* element_data) const {
  const auto add = [&](const std::string& id, uint64_t part_checksum) {
    ElementData* element = element_data->Add();
    element->set_id(id);
    element->set_part_checksum(part_checksum);
  };
  std::map<std::string, uint64_t> hashes;
  checksum_->ReadObjectHashes(element_ids, &hashes);
  for (const auto& [id, hash] : hashes) add(id, hash);

  // Cells have theirs where they are stored.
  std::map<std::string, std::set<std::string>> cell_ids;  // by row
  // Grouped so that a row's chunk is read once, however many of its cells are asked for.
  for (const std::string& id : element_ids) {
    if (ID::IsCellSectionId(id)) cell_ids[ID::GetRowId(id)].insert(id);
  }
  for (const auto& [row_id, ids] : cell_ids) {
    CellChunk chunk;
    if (!storage_->ReadCellChunk(root_id, row_id, &chunk, /*follow=*/false)) {
      continue;
    }
    for (const auto& row : chunk.rows()) {
      for (const auto& cell : row.cells()) {
        const Section& section = cell.cell_section();
        // The chunk has the other cells of the row too, which were not asked for.
        if (ids.count(section.id())) add(section.id(), section.part_checksum());
      }
    }
  }
}

bool Database::FillSavePayloadsRequest(proto::api::SavePayloadsRequest* request,
                                       Changes* changes) {
  std::string client_id;
  int64_t sequence = 0;
  // When there is nothing to claim, the request is left with empty payloads and without the fields
  // below, and must not be taken for a save.
  if (!storage_->ClaimDirtyObjects(request->mutable_payloads(), &client_id,
                                   &sequence, changes)) {
    return false;
  }
  request->set_compress_request(true);
  request->set_client_sequence_id(client_id);
  request->set_client_sequence(sequence);
  // Reads the ids out of the claimed payloads, so it has to follow the claim.
  for (const std::string& id : ThreadIds(request->payloads())) {
    const auto thread = storage_->Read<Thread>(id, /*follow=*/false);
    if (thread && thread->has_secret_path()) {
      SetSecretPath(*thread, request->add_secret_paths());
    }
  }
  return true;
}

// Looks at the marks of edits alone and reads no record. Edited records and edited rows of cells
// have marks under separate keys, so both kinds are tried.
bool Database::IsDirty() const {
  bool dirty = false;
  storage_->ForEachDirtyKey([&](const leveldb::Slice&) {
    dirty = true;
    // One mark settles it; false asks for no more.
    return false;
  });
  if (dirty) return true;
  storage_->ForEachDirtyChunkKey(
      [&](const leveldb::Slice&, const leveldb::Slice&) {
        dirty = true;
        return false;
      });
  return dirty;
}

bool Database::FillGetParcelsRequest(
    proto::api::GetParcelsRequest* request) const {
  // The result tells whether downloads were queued, whatever becomes of the secret paths.
  const bool found = storage_->ReadParcelDownloads(request->mutable_parcels());
  for (const Parcel& parcel : request->parcels()) {
    // The key of a thumbnail is the id of its document, which leads to the thread. Parcels of
    // other types go without a path.
    if (parcel.type() != Parcel::THUMBNAIL) continue;
    const auto document = storage_->Read<Document>(parcel.key());
    if (!document) continue;
    const auto thread = storage_->Read<Thread>(document->thread_id());
    if (thread && thread->is_guest()) {
      // Added for each parcel: two documents of one guest thread give the same path twice.
      SetSecretPath(*thread, request->add_secret_paths());
    }
  }
  return found;
}

bool Database::ReadElementResourceManifestParcels(
    std::vector<Parcel>* parcels) const {
  return storage_->ReadParcelsOfType(Parcel::ELEMENT_RESOURCE_MANIFEST,
                                     parcels);
}

void Database::AddDebugRoot(const std::string& root_id,
                            proto::api::DebugRootRequest* request) const {
  Root* root = request->add_roots();
  root->set_root_id(root_id);
  // The elements and the receipt are read into the same entry, one after the other.
  storage_->ReadRoot(root_id, root);
  checksum_->ReadRootReceipt(root_id, root);
}

std::string Database::SerializeDebugRootRequest() const {
  proto::api::DebugRootRequest request;
  // Walks the roots that have checksums; their values are not needed, since AddDebugRoot reads
  // each root by its id.
  checksum_->ForEachRoot([&](const std::string& root_id, const ChecksumValue&) {
    AddDebugRoot(root_id, &request);
  });
  return ToBytes(request);
}

bool Database::VerifyRoot(const std::string& root_id) const {
  return checksum_->Verify(storage_.get(), root_id);
}

}  // namespace syncer
