#include <set>

#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/base/bytes.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class ContactsTest : public HandlerTest {
 protected:
  template <typename Request, typename Response>
  std::string Answer(bool (Handlers::*method)(const Request&, Response*,
                                              Changes*),
                     const std::string& request) {
    Response response;
    EXPECT_TRUE(
        engine_.Call(method, HandlerMessage<Request>(request), &response));
    return HandlerText(response);
  }
};

TEST_F(ContactsTest, AreFoundByTheirUserOrChat) {
  Store<Contact>(
      {"id: 'cccAJ000001' user_id: 'uuuAE000002' thread_id: 'tttAA000001'"});
  const struct {
    const char* request;
    const char* response;
  } cases[] = {
      {"user_id: 'uuuAE000002'", "contact_id: \"cccAJ000001\""},
      {"thread_id: 'tttAA000001'", "contact_id: \"cccAJ000001\""},
      // A user alone counts.
      {"user_id: 'uuuAE000003' thread_id: 'tttAA000001'", ""},
      {"", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Answer(&Handlers::ContactGet, c.request), c.response)
        << c.request;
  }
}

TEST_F(ContactsTest, OfTheDeviceAreHeldUntilTheNextOnes) {
  Answer(&Handlers::SaveDeviceContacts,
         "contacts { name: 'a' emails: 'a@x' phone_numbers: '1' }");
  ChangesData data;
  engine_.changes.Serialize(&data);
  std::set<std::string> indexes;
  for (const auto& index : data.indexes()) indexes.insert(index.index_id());
  EXPECT_EQ(indexes, (std::set<std::string>{"AddressBookContact/affinity",
                                            "AddressBookContact/site"}));
  const std::string found = Answer(&Handlers::AddressBookContactGet,
                                   "infos: 'b@x' infos: '1' infos: 'a@x'");
  EXPECT_NE(found.find("name: \"a\""), std::string::npos);
  EXPECT_EQ(found.find("b@x"), std::string::npos);
  Answer(&Handlers::SaveDeviceContacts, "");
  EXPECT_EQ(Answer(&Handlers::AddressBookContactGet, "infos: 'a@x'"), "");
}

TEST_F(ContactsTest, RemovesContactsAndNothingElse) {
  Store<Contact>({"id: 'cccAJ000001'"});
  Store<Thread>({"id: 'tttAA000001' title: 'a'"});
  const std::string thread = ToBytes(*engine_.Read<Thread>("tttAA000001"));
  RemoveContact_Request request;
  for (const char* id : {"tttAA000001", "cccAJ000002", ""}) {
    request.set_contact_id(id);
    EXPECT_FALSE(engine_.Call(&Handlers::RemoveContact, request)) << id;
  }
  EXPECT_EQ(ToBytes(*engine_.Read<Thread>("tttAA000001")), thread);

  request.set_contact_id("cccAJ000001");
  EXPECT_TRUE(engine_.Call(&Handlers::RemoveContact, request));
  EXPECT_EQ(Written(), Texts{"contacts id: 'cccAJ000001' sequence: 1 "
                             "deleted: true dirty: 3"});
}

}  // namespace
}  // namespace syncer
