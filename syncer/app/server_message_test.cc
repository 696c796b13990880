/*
 * Builds server answers whose records are nested to a chosen depth, and checks what
 * ParseServerMessage keeps of them. The helpers count levels below the record itself, since that
 * is what its limits refer to; the levels around the record come on top. The first two tests look
 * at the parsed message alone. The last one takes it through an engine, to the editor and back to
 * the server, and checks that every message built on the way can still be parsed.
 */
#include "syncer/app/server_message.h"

#include <gtest/gtest.h>

#include "bridge.pb.h"
#include "syncer/core/base/bytes.h"
#include "testing/engine.h"
#include "testing/log_lines.h"

namespace syncer {
namespace {

using proto::api::SyncerResponse;

// A reply in a chat with so many levels below it, in the part that the next
// reply takes over.
Message NestedMessage(int levels) {
  auto message = Record<Message>(
      "id: 'mmmAD000002' root_id: 'tttAA000001' thread_id: 'tttAA000001' "
      "sequence: 2 text: 'secret' annotation { id: 'mmmAD000001' }");
  auto* element = message.mutable_annotation()
                      ->mutable_snippet()
                      ->add_sections()
                      ->add_parsed_rtml();
  // The annotation, its snippet, the section and the first element are levels 1 to 4, so 10 levels
  // take six child elements more. Fewer than 4 can't be had.
  for (int level = 4; level < levels; ++level) {
    element = element->add_child_elements();
  }
  return message;
}

Section NestedSection(int levels) {
  Section section;
  auto* element = section.add_parsed_rtml();
  // The first element is level 1 here, so 10 levels take nine child elements.
  for (int level = 1; level < levels; ++level) {
    element = element->add_child_elements();
  }
  return section;
}

// The message stands two levels below the thread, in the snippet of its inbox record. A message of
// 93 levels thus makes a thread of 95, which is just the limit for threads.
Thread ThreadShowing(const Message& message) {
  auto thread = Record<Thread>(
      "id: 'tttAA000001' root_id: 'tttAA000001' sequence: 1 "
      "inbox_position: 1");
  *thread.mutable_inbox_record()->mutable_snippet_message() = message;
  return thread;
}

// An answer with one record of a depth wherever one may stand, each between two
// others; those alone if the depth is 0.
proto::api::ObjectResponse Answer(int levels) {
  proto::api::ObjectResponse answer;
  answer.set_id("tttAA000001");
  Payload* payload = answer.mutable_syncer_response()->mutable_payloads();
  payload->set_min_updated_usec(1);
  auto* cells = payload->add_document_cell_sections();
  cells->set_thread_id("tttAA000001");
  payload->add_threads()->set_id("first");
  payload->add_messages()->set_id("first");
  cells->add_cell_sections()->set_id("first");
  // The transient sections are judged as one record, not searched for smaller ones. Their section
  // is already two levels down, so it gets two levels less and the whole is as deep as the others.
  if (levels > 0) {
    *payload->add_threads() = ThreadShowing(NestedMessage(levels));
    *payload->add_messages() = NestedMessage(levels);
    *cells->add_cell_sections() = NestedSection(levels);
    *payload->mutable_transient_sections()
         ->mutable_document_data()
         ->add_sections() = NestedSection(levels - 2);
  }
  payload->add_threads()->set_id("last");
  payload->add_messages()->set_id("last");
  cells->add_cell_sections()->set_id("last");
  return answer;
}

TEST(ServerMessage, LosesOnlyTheRecordsThatAreNestedTooDeep) {
  // The thread's message starts five levels down in the answer. With 10 levels it ends at 15, and
  // the first parse, which takes 91, succeeds. With 90 it ends at 95, so the records are checked
  // one by one and all stay. With 195 it ends at 200, the most that can be read at all. From 91 to
  // 93 only messages and threads would stay, so no case lies there.
  const struct {
    int levels;
    bool are_kept;
  } cases[] = {{10, true}, {90, true}, {94, false}, {97, false}, {195, false}};
  for (const auto& c : cases) {
    const LogLines log;
    proto::api::ObjectResponse parsed;
    ASSERT_TRUE(ParseServerMessage(ToBytes(Answer(c.levels)), &parsed));
    // The bytes also show that the records on both sides of a lost one stay, in their order.
    EXPECT_TRUE(ToBytes(parsed) == ToBytes(Answer(c.are_kept ? c.levels : 0)))
        << c.levels;
    // One error each for the thread, the message, the cell section and the transient sections.
    EXPECT_EQ(log.errors().size(), c.are_kept ? 0 : 4) << c.levels;
    for (const std::string& line : log.errors()) {
      EXPECT_EQ(line.find("secret"), line.npos) << line;
    }
  }
}

TEST(ServerMessage, HalfOfItIsNone) {
  proto::api::ObjectResponse parsed;
  for (const int levels : {10, 97}) {
    const std::string bytes = ToBytes(Answer(levels));
    EXPECT_FALSE(
        ParseServerMessage(bytes.substr(0, bytes.size() - 1), &parsed));
    // Neither this byte nor the next one begins a field, and a parser may just stop there. The
    // answer is refused because the input has to be consumed to its end.
    EXPECT_FALSE(ParseServerMessage(bytes + '\0', &parsed));
    EXPECT_FALSE(ParseServerMessage(bytes + '\x0c', &parsed));
  }
  EXPECT_TRUE(ParseServerMessage("", &parsed));
  EXPECT_EQ(ToBytes(parsed), "");
}

// Parsers take 100 levels, those of the server and the editor too.
TEST(ServerMessage, WhatItLetsInCanBeSavedAndShown) {
  for (const int levels : {90, 91, 93, 94, 97}) {
    for (const bool is_bulk : {false, true}) {
      Engine engine;
      engine.Store(Record<User>("id: 'uuuAE000001'"));
      // There is a thread to read and reply in even if the one in the answer is left out.
      engine.Store(ThreadShowing({}));
      SyncerResponse sent, received;
      Payload* payload = sent.mutable_payloads();
      *payload->add_threads() = ThreadShowing(NestedMessage(levels));
      // Newer than the stored thread, which has sequence 1.
      payload->mutable_threads(0)->set_sequence(2);
      *payload->add_messages() = NestedMessage(levels);
      ASSERT_TRUE(is_bulk ? ParseServerMessage(ToBytes(*payload),
                                               received.mutable_payloads())
                          : ParseServerMessage(ToBytes(sent), &received));
      // 93 is the limit for a message, by itself or shown in a thread, and it is the same whether
      // the payload comes alone or one level down in a response.
      EXPECT_EQ(received.payloads().messages_size(), levels <= 93);
      ASSERT_TRUE(
          engine.application->UpdateFromNetwork(received, Source::PARTIAL));

      proto::handlers::ThreadMarkAsRead_Request reading;
      reading.set_thread_id("tttAA000001");
      EXPECT_TRUE(engine.Call(&Handlers::ThreadMarkAsRead, reading));
      proto::handlers::SendMessage_Request reply;
      reply.mutable_message()->set_thread_id("tttAA000001");
      reply.mutable_message()->set_text("a");
      // The annotation of the nested message: the reply takes it over, and its depth with it, into
      // a message that is yet to be saved.
      reply.set_annotation_id("mmmAD000001");
      EXPECT_TRUE(engine.Call(&Handlers::SendMessage, reply));

      proto::bridge::ToJs shown;
      engine.changes.SerializeForJs(
          shown.mutable_update_from_network()->mutable_changes());
      // Parsing with the default limit of 100 stands in for the editor. A thread four levels down
      // that shows a message of 93 levels ends at 4 + 2 + 93 = 99.
      EXPECT_TRUE(shown.ParsePartialFromString(ToBytes(shown))) << levels;
      proto::api::SavePayloadsRequest save;
      EXPECT_TRUE(
          engine.database->FillSavePayloadsRequest(&save, &engine.changes));
      EXPECT_TRUE(save.ParsePartialFromString(ToBytes(save))) << levels;
      EXPECT_EQ(save.payloads().threads_size(), 1);
      EXPECT_EQ(save.payloads().messages_size(), 1);
      // What the answer leaves out counts as refused.
      SyncerResponse answer;
      *answer.mutable_payloads() = save.payloads();
      ASSERT_TRUE(ParseServerMessage(ToBytes(answer), &received));
      EXPECT_TRUE(ToBytes(received) == ToBytes(answer)) << levels;
    }
  }
}

}  // namespace
}  // namespace syncer
