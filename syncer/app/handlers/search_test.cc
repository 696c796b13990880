/*
 * Checks how the search joins local results with those of the server, and what the local index
 * finds by itself. Server answers are replaced by functions, and requests are written as text,
 * with the types as a bit mask. Some tests bring their own local results, which skips the local
 * search and makes the comparison of ids visible alone. Others store records first and let the
 * index find them. The last test closes and opens the engine to see that the index comes back the
 * same.
 */
#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/base/bytes.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class SearchTest : public HandlerTest {
 protected:
  SearchAutocomplete_Response Search(const std::string& request) {
    return Call(&Handlers::SearchAutocomplete, request);
  }

  // The ids of the results.
  Texts Found(const std::string& request) {
    const auto response = Search(request);
    Texts ids;
    for (const auto& group : response.results().results()) {
      for (const auto& entry : group.entries()) ids.push_back(entry.id());
    }
    return ids;
  }
};

TEST_F(SearchTest, GoesOnWithoutTheServer) {
  // Half an answer counts as none.
  engine_.api.on().SearchAutocomplete = [](const auto&, auto* answer) {
    // The answer is filled in before the call fails. If the handler used it, an entry for this
    // user would show up in the result.
    answer->add_results()->mutable_company_member()->set_user_id("uuuAE000002");
    return false;
  };
  // The response is compared byte for byte, so a group without entries and a count of zero must
  // both be present. The final zero byte is added as a string of its own because a literal
  // converted to a string would end before it.
  EXPECT_EQ(ToBytes(Search("types: 0x20 search_server: true local_results {}")),
            "\x12\x06\x0a\x04\x08\x80\x80\x01\x18" + std::string(1, '\0'));
  // The types are the same, but search_server is not set, so the handler returns before it adds
  // the group or the count.
  EXPECT_EQ(HandlerText(Search("types: 0x20 local_results {}")), "");
}

TEST_F(SearchTest, AddsWhatOnlyTheServerKnows) {
  proto::api::SearchAutocompleteRequest sent;
  engine_.api.on().SearchAutocomplete = [&sent](const auto& request,
                                                auto* answer) {
    // Keeps a copy of the request, since it is compared only after the call has ended.
    sent = request;
    *answer = Record<proto::api::SearchAutocompleteResponse>(
        "results { id: 'f1' company_member { name: 'a' user_id: 'u1' } } "
        "results { id: 'f2' company_member { name: 'b' user_id: 'u2' } } "
        "results { id: 'f2' company_member { name: 'b' user_id: 'u2' } } "
        "results { id: 'f3' company_member { name: 'c' user_id: 'u3' } } "
        "results { id: 'f4' company_member { name: 'd' } } "
        "results { id: 'f5' tavrel_record { id: 'r5' name: 'e' } } "
        "results { id: 'f6' tavrel_record { id: 'r6' name: 'f' } }");
    return true;
  };
  // Each known id tries another case: 'u1' is a user, 'f3' the fragment of a member, 'f5' the
  // fragment of a record and 'r6' a record itself. The types have a bit above the lower 32, which
  // must reach the server: 4294967296 + 32 = 4294967328.
  const SearchAutocomplete_Response response = Search(
      "query: 'q' types: 0x100000020 search_server: true local_results { "
      "results { entries { id: 'u1' } entries { id: 'f3' } } "
      "results { entries { id: 'f5' } entries { id: 'r6' } } }");
  // The server gets all types, and no limit when there is none.
  EXPECT_EQ(sent.ShortDebugString(),
            "query: \"q\" types: 4294967328 num_results: -1 tavrel_org_id: "
            "\"\"");
  // The duplicates are 'f1' by its user 'u1', 'f3' by its own id and 'f6' by its record 'r6'. The
  // member 'f4' has no user id and is not counted.
  EXPECT_EQ(response.duplicate_count(), 3);
  // The local results of the request are not repeated, so the server's group is the only one.
  ASSERT_EQ(response.results().results_size(), 1);
  std::string entries;
  for (const auto& entry : response.results().results(0).entries()) {
    entries += entry.id() + " " + std::to_string(entry.type()) + " " +
               entry.title() + " " + entry.secret_path() + " " +
               std::to_string(entry.object_type()) + "\n";
  }
  // 'f2' came twice and stays twice. 'f5' is added although that id is known, because for records
  // only 'r5' would count. Members have different numbers for type and object type, records the
  // same one twice.
  EXPECT_EQ(entries,
            "f2 16384 b u2 32\nf2 16384 b u2 32\nf5 16777216 e r5 16777216\n");
}

TEST_F(SearchTest, AddsNothingThatItFoundHere) {
  Store<User>({"id: 'uuuAE000002' name: 'Sam'"});
  engine_.api.on().SearchAutocomplete = [](const auto&, auto* answer) {
    *answer = Record<proto::api::SearchAutocompleteResponse>(
        "results { id: 'f1' company_member { user_id: 'uuuAE000002' } }");
    return true;
  };
  // The mask 0x22 includes 0x20, for which the server is asked. Its fragment 'f1' belongs to the
  // user who was found here, so it adds nothing.
  EXPECT_EQ(Found("query: 'sam' types: 0x22 search_server: true"),
            Texts{"uuuAE000002"});
  // Where records alone are looked for, the server is asked too.
  EXPECT_EQ(Found("query: 'sam' types: 0x1000000 search_server: true"),
            Texts{"f1"});
}

TEST_F(SearchTest, FindsLocalRecords) {
  Store<Folder>({"id: 'fffAO000001' title: 'Budget'"});
  const auto response = Search("query: 'bud' types: 8");
  ASSERT_EQ(response.results().results_size(), 1);
  EXPECT_EQ(response.results().results(0).entries(0).id(), "fffAO000001");
  // The server was not asked for, so the count is absent and not zero.
  EXPECT_FALSE(response.has_duplicate_count());

  AutocompleteFindMatches_Request request;
  request.set_types(8);
  request.set_query("the budget of");
  AutocompleteFindMatches_Response matches;
  EXPECT_TRUE(
      engine_.Call(&Handlers::AutocompleteFindMatches, request, &matches));
  // Only the word that matches the folder's title comes back, in lower case, and not the words
  // around it.
  EXPECT_EQ(HandlerText(matches), "matched_tokens: \"budget\"");
}

TEST_F(SearchTest, HeedsAllConditions) {
  const std::string budget =
      " thread_class: DOCUMENT author_id: 'uuuAE000002' "
      "inbox_record { effective_title: 'Budget' }";
  Store<Thread>({"id: 'tttAA000001'" + budget, "id: 'tttAA000002'" + budget});
  Store<User>({"id: 'uuuAE000002' name: 'Sam'"});
  // Both documents have the same title and author, so the counts differ only by the conditions.
  // The limit cuts two matches to one, and a thread query for child contents finds documents by
  // their author even without match_types.
  const std::pair<std::string, size_t> cases[] = {
      {"query: 'bud'", 2},
      {"query: 'bud' num_results: 1", 1},
      // Documents are found by their authors only when asked for.
      {"query: 'sam'", 0},
      {"query: 'sam' match_types: AUTHOR", 2},
      {"query: 'sam' thread_query { has_child_contents {} }", 2}};
  for (const auto& [request, count] : cases) {
    EXPECT_EQ(Found(request + " types: 0x10").size(), count) << request;
  }
}

// The index is not stored: each start builds it from the records.
TEST_F(SearchTest, FindsTheSameAfterAStart) {
  Store<User>({"id: 'uuuAE000002' name: 'Sam Abel'",
               "id: 'uuuAE000003' name: 'Sam Best'",
               "id: 'uuuAE000004' name: 'Sam Cole'"});
  // The contacts give two of the users an affinity. The third has no contact and is expected last,
  // behind 0.9 and 0.5.
  Store<Contact>({"id: 'cccAJ000003' user_id: 'uuuAE000003' affinity: 0.9",
                  "id: 'cccAJ000004' user_id: 'uuuAE000004' affinity: 0.5"});
  Store<Workgroup>({"id: 'wwwAR000001' name: 'Sales'"});
  Store<Folder>({"id: 'fffAO000001' title: 'Salaries'"});
  Store<Thread>(
      {"id: 'tttAA000001' thread_class: DOCUMENT "
       "inbox_record { effective_title: 'Salad' }"});
  Store<CompanyMember>(
      {"id: 'mmmAd000001' user_id: 'uuuAE000005' name: 'Sally'"});
  Store<InvitedCompanyMember>(
      {"id: 'iiiAh000001' is_lightweight_user: true "
       "provisioning_data { name: 'Sarah' }"});
  Store<ElementConfig>({"id: 'eeeAj000001' name: 'Samples'"});
  Store<ServiceImport>(
      {"id: 'sssAZ000001' contacts { name: 'Sandy' emails: 's@x' }"});
  // Everything stored here has a name or title that starts with 'sa', so each search also shows
  // that its type keeps the others out. A contact from an address book is found under its email
  // address, not under the id of the import.
  const std::pair<proto::autocomplete::Type, Texts> cases[] = {
      // By the affinity of their contacts.
      {proto::autocomplete::PERSON,
       {"uuuAE000003", "uuuAE000004", "uuuAE000002"}},
      {proto::autocomplete::WORKGROUP, {"wwwAR000001"}},
      {proto::autocomplete::FOLDER, {"fffAO000001"}},
      {proto::autocomplete::DOCUMENT, {"tttAA000001"}},
      {proto::autocomplete::COMPANY_MEMBER, {"mmmAd000001"}},
      {proto::autocomplete::INVITED_COMPANY_MEMBER, {"iiiAh000001"}},
      {proto::autocomplete::ELEMENT, {"eeeAj000001"}},
      {proto::autocomplete::ADDRESS_BOOK_CONTACT, {"s@x"}}};
  // The first round searches the index as it grew while records were stored. The second must find
  // the same ids in the same order after the engine was opened again.
  for (const char* when : {"as they came", "after a start"}) {
    for (const auto& [type, ids] : cases) {
      EXPECT_EQ(Found("query: 'sa' types: " + std::to_string(type)), ids)
          << when;
    }
    engine_.Close();
    engine_.Open();
  }
}

}  // namespace
}  // namespace syncer
