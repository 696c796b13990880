// The search while the user types, and that for full texts.

#include <set>

#include "handlers.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/forward.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses
using proto::autocomplete::Results;

namespace {

// Of these the server knows more than is stored here.
constexpr uint32_t kServerTypes =
    proto::autocomplete::COMPANY_MEMBER | proto::autocomplete::TAVREL_RECORD;

// Flattens all groups into one set, so it no longer matters in which group, or how often, an id
// was found.
std::set<std::string> EntryIds(const Results& results) {
  std::set<std::string> ids;
  for (const auto& group : results.results()) {
    for (const auto& entry : group.entries()) ids.insert(entry.id());
  }
  return ids;
}

// The entry goes by the id of the fragment. The id of the member's user or of the record itself
// travels separately, as other_id.
void AddEntry(const proto::fragments::Fragment& fragment,
              const std::string& title, const std::string& other_id,
              proto::autocomplete::Type type,
              proto::autocomplete::Type object_type, Results::Result* group) {
  auto* entry = group->add_entries();
  entry->set_id(fragment.id());
  entry->set_type(type);
  entry->set_title(title);
  entry->set_secret_path(other_id);  // where the editor expects it
  entry->set_object_type(object_type);
  *entry->mutable_fragment() = fragment;
}

// Adds what the local search did not find, and answers how much it had found.
int AddServerResults(const proto::api::SearchAutocompleteResponse& answer,
                     const std::set<std::string>& known_ids,
                     Results::Result* group) {
  // Counts only matches with the local results. The known ids are not extended while adding, so a
  // fragment that the server sends twice is added twice and counts as no duplicate.
  int duplicates = 0;
  for (const auto& fragment : answer.results()) {
    // A member without a user id does not pass here. Unless the fragment has a record instead, it
    // is left out and not counted.
    if (fragment.company_member().has_user_id()) {
      const auto& member = fragment.company_member();
      // A local result may carry either id, so both are compared: fragment 'f1' of user 'u1' is a
      // duplicate if 'f1' or 'u1' is known.
      if (known_ids.contains(fragment.id()) ||
          known_ids.contains(member.user_id())) {
        ++duplicates;
      } else {
        AddEntry(fragment, member.name(), member.user_id(),
                 proto::autocomplete::THREAD_FRAGMENT,
                 proto::autocomplete::COMPANY_MEMBER, group);
      }
    } else if (fragment.has_tavrel_record()) {
      const auto& record = fragment.tavrel_record();
      // Records are compared by their own id alone. If just the fragment's id is known, the record
      // is still added.
      if (known_ids.contains(record.id())) {
        ++duplicates;
      } else {
        AddEntry(fragment, record.name(), record.id(),
                 proto::autocomplete::TAVREL_RECORD,
                 proto::autocomplete::TAVREL_RECORD, group);
      }
    }
  }
  return duplicates;
}

}  // namespace

bool Handlers::SearchAutocomplete(const SearchAutocomplete_Request& request,
                                  SearchAutocomplete_Response* response,
                                  Changes*) {
  // Without a number in the request, -1 stands for no limit, both in the local search and in what
  // is sent to the server.
  const int limit = request.has_num_results() ? request.num_results() : -1;
  // The local search takes 32 bits of types. Higher bits are cut off here, so 0x100000020 becomes
  // 0x20, while the server is sent the uncut value.
  const uint32_t mask = static_cast<uint32_t>(request.types());
  // A caller that brings its local results has searched already. They serve below to recognise
  // duplicates and are not copied into the response.
  if (!request.has_local_results()) {
    const std::vector<int> match_types(request.match_types().begin(),
                                       request.match_types().end());
    database_->autocomplete()->Search(request.query(),
                                      response->mutable_results(), mask, limit,
                                      &request.thread_query(), &match_types);
  }
  // Leaving here keeps the duplicate count unset, which tells a search without the server apart
  // from one where the server found no duplicates.
  if (!request.search_server() || !(mask & kServerTypes)) return true;

  const std::set<std::string> known_ids =
      EntryIds(request.has_local_results() ? request.local_results()
                                           : response->results());
  // A server that can't be asked adds nothing, and the search goes on.
  proto::api::SearchAutocompleteResponse found;
  // The outcome is ignored on purpose. The answer is copied only when the call succeeded, so a
  // failed one leaves found empty, even if it was partly filled in.
  Forward(
      application_, &API::SearchAutocomplete,
      [&](auto* out) {
        SET(out, request, query);
        SET(out, request, types);
        out->set_num_results(limit);
        // SET writes the field even if the request lacks it, so the server then gets an empty
        // tavrel_org_id.
        SET(out, request, tavrel_org_id);
      },
      [&](const auto& answer) {
        found = answer;
        return true;
      });
  // The server's entries get a group of their own behind the local ones. It is added even when it
  // stays empty, and its type is the same for members and records, which differ only in the types
  // of their entries.
  Results::Result* group = response->mutable_results()->add_results();
  group->set_type(proto::autocomplete::THREAD_FRAGMENT);
  response->set_duplicate_count(AddServerResults(found, known_ids, group));
  return true;
}

bool Handlers::AutocompleteFindMatches(
    const AutocompleteFindMatches_Request& request,
    AutocompleteFindMatches_Response* response, Changes*) {
  // An empty query succeeds with an empty response, without a look at the index.
  if (!request.query().empty()) {
    database_->autocomplete()->FindMatches(
        request.query(), response, static_cast<uint32_t>(request.types()));
  }
  return true;
}

bool Handlers::FullTextSearch(const FullTextSearch_Request& request,
                              FullTextSearch_Response* response, Changes*) {
  // There is no local search to fall back on, so unlike in SearchAutocomplete a failed call to the
  // server fails the handler.
  return Forward(
      application_, &API::Search,
      [&](auto* out) {
        SET(out, request, query);
        // SET_IF passes on only what the caller has set, so that an absent option stays absent for
        // the server instead of arriving as a default value.
        SET_IF(out, request, num_results);
        SET_IF(out, request, num_results_per_thread);
        SET_IF(out, request, order);
        SET_IF(out, request, snippets);
        SET_IF(out, request, overall_order);
        SET_IF(out, request, search_session_id);
        PUT_IF(out, request, thread_query);
        SET_IF(out, request, show_feature_vectors);
        SET_IF(out, request, index_name);
        // Sent with every search, as the caller's request has no part in it.
        out->set_allow_company_guest_threads(true);
      },
      [&](const auto& answer) {
        for (const auto& found : answer.hits()) {
          auto* hit = response->add_hits();
          SET(hit, found, id);
          SET(hit, found, snippet_rtml);
          // Of the hits below a hit only the ids are handed on. Their snippets, scores and other
          // fields are dropped.
          for (const auto& child : found.hits()) {
            hit->add_child_hit_ids(child.id());
          }
          PUT(hit, found, hit_tokens);
          SET_IF(hit, found, fallback_title);
          SET(hit, found, score);
          for (const auto& feature : found.feature_vector()) {
            auto* copy = hit->add_feature_vector();
            SET(copy, feature, ranking_feature);
            SET(copy, feature, value);
          }
          SET_IF(hit, found, created_usec);
          SET_IF(hit, found, self_last_opened_seconds);
          SET_IF(hit, found, secret_path);
          PUT(hit, found, author_name_highlights);
          PUT(hit, found, modifier_name_highlights);
          PUT(hit, found, modifier_ids);
        }
        SET(response, answer, full_text_search_id);
        SET(response, answer, total_results);
        PUT(response, answer, people_suggestions);
        PUT(response, answer, date_opened_suggestions);
        return true;
      });
}

}  // namespace syncer
