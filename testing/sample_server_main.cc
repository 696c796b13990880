// The sample server as a program: writes its address and serves until it is
// ended.
//
//   sample_server FOLDER
//
// A file NAME.txt in the folder is the answer of the endpoint NAME, in text
// form. It is read anew for each request. Endpoints without a file, and always
// "save-payloads", answer as the sample server does.

#include <google/protobuf/io/zero_copy_stream_impl.h>
#include <google/protobuf/text_format.h>
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <string>

#include "api.pb.h"
#include "syncer/app/endpoints.h"
#include "syncer/core/base/bytes.h"
#include "testing/sample_server.h"

namespace {

using syncer::SampleServer;

template <typename Response>
void AnswerFromFile(const std::string& path, const char* name,
                    SampleServer* server) {
  server->Handle(name, [=](const SampleServer::Request& request) {
    std::ifstream file(path);
    if (!file) return server->DefaultReply(request);
    google::protobuf::io::IstreamInputStream text(&file);
    Response response;
    if (!google::protobuf::TextFormat::Parse(&text, &response)) {
      std::cerr << path << " holds no answer\n";
      return SampleServer::Reply{.status = 500};
    }
    return SampleServer::Reply{.body = syncer::ToBytes(response)};
  });
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "usage: sample_server FOLDER\n";
    return 2;
  }
  const std::string folder = argv[1];
  SampleServer server;
#define ANSWER_FROM_FILE(operation, endpoint, Request, Response)               \
  AnswerFromFile<proto::api::Response>(folder + "/" endpoint ".txt", endpoint, \
                                       &server);
  SYNCER_ENDPOINTS(ANSWER_FROM_FILE)
#undef ANSWER_FROM_FILE
  std::cout << server.url() << std::endl;
  while (true) pause();
}
