/*
 * Checks looking up contacts by user or chat, holding the contacts of the device, and removing a
 * contact. Records are stored first, the handlers are called with requests written as text, and
 * then the response or the written records are compared as text. The handlers that ask the server
 * are not called here.
 */
#include <set>

#include "syncer/app/handlers/handler_fixture.h"
#include "syncer/core/base/bytes.h"
#include "testing/handler_text.h"

namespace syncer {
namespace {

using namespace proto::handlers;  // the requests and responses

class ContactsTest : public HandlerTest {};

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
    // The cases that find nothing still go through Call, as an empty response is a valid answer.
    EXPECT_EQ(HandlerText(Call(&Handlers::ContactGet, c.request)), c.response)
        << c.request;
  }
}

TEST_F(ContactsTest, OfTheDeviceAreHeldUntilTheNextOnes) {
  Call(&Handlers::SaveDeviceContacts,
       "contacts { name: 'a' emails: 'a@x' phone_numbers: '1' }");
  ChangesData data;
  // New device contacts must be announced as changes of these two indexes and no others, although
  // nothing was stored by an edit.
  engine_.changes.Serialize(&data);
  std::set<std::string> indexes;
  for (const auto& index : data.indexes()) indexes.insert(index.index_id());
  EXPECT_EQ(indexes, (std::set<std::string>{"AddressBookContact/affinity",
                                            "AddressBookContact/site"}));
  // The first info is unknown and must not keep the others from being found. The phone number and
  // the e-mail address lead to the same contact.
  const std::string found =
      HandlerText(Call(&Handlers::AddressBookContactGet,
                       "infos: 'b@x' infos: '1' infos: 'a@x'"));
  EXPECT_NE(found.find("name: \"a\""), std::string::npos);
  EXPECT_EQ(found.find("b@x"), std::string::npos);
  // Handing over no contacts drops the earlier ones.
  Call(&Handlers::SaveDeviceContacts, "");
  EXPECT_EQ(HandlerText(Call(&Handlers::AddressBookContactGet, "infos: 'a@x'")),
            "");
}

TEST_F(ContactsTest, RemovesContactsAndNothingElse) {
  Store<Contact>({"id: 'cccAJ000001'"});
  Store<Thread>({"id: 'tttAA000001' title: 'a'"});
  // The bytes of the whole record, so that any change to the thread would show, a stray mark
  // included.
  const std::string thread = ToBytes(*engine_.Read<Thread>("tttAA000001"));
  // An id of another type, one without a record, and none at all.
  for (const char* request :
       {"contact_id: 'tttAA000001'", "contact_id: 'cccAJ000002'", ""}) {
    EXPECT_FALSE(Succeeds(&Handlers::RemoveContact, request)) << request;
  }
  EXPECT_EQ(ToBytes(*engine_.Read<Thread>("tttAA000001")), thread);

  Call(&Handlers::RemoveContact, "contact_id: 'cccAJ000001'");
  // The removed contact is still written as a record, with the flag and the mark of its field.
  EXPECT_EQ(Written(), Texts{"contacts id: 'cccAJ000001' sequence: 1 "
                             "deleted: true dirty: 3"});
}

}  // namespace
}  // namespace syncer
