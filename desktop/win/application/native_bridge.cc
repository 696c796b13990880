// The host's side of a window. Each operation is counted while it runs, so that
// ShutDown can wait for it. The editor's side is in editor_window.cc.

#include "wexa/native_bridge.h"

#include "bridge.pb.h"
#include "desktop/win/application/editor_window.h"
#include "syncer/core/base/log.h"

using proto::bridge::ToJs;
using syncer::CallsInFlight;

NativeBridge::NativeBridge(syncer::Workspace* workspace, std::intptr_t handle)
    : window_(std::make_unique<syncer::EditorWindow>(this, workspace, handle)) {
}

NativeBridge::~NativeBridge() {
  const bool destroyed_by_its_delegate = window_->calls()->HasOwn();
  CHECK(!destroyed_by_its_delegate);
  window_->calls()->Close();
  window_->calls()->Wait();
}

void NativeBridge::ShutDown() {
  window_->calls()->Close();
  // Within a delegate, the calls in flight may be waiting for this thread.
  if (!CallsInFlight::WithinAny()) window_->calls()->Wait();
}

void NativeBridge::jsInitialized() {
  const CallsInFlight::Call call(window_->calls(), "jsInitialized");
  if (call && InitializeDelegate) InitializeDelegate();
}

void NativeBridge::handleMessageBinaryWithCode(const std::string& binary,
                                               int code) {
  const CallsInFlight::Call call(window_->calls(),
                                 "handleMessageBinaryWithCode");
  if (call) window_->HandleMessage(binary, code);
}

std::string NativeBridge::FromJsOpName(int code) {
  return std::to_string(code);
}

bool NativeBridge::InvokeOp(const std::string& /*name*/, int op,
                            bool blocking) {
  const CallsInFlight::Call call(window_->calls(), "InvokeOp");
  if (!call) return true;
  if (!proto::bridge::ToJs_Op_IsValid(op)) {
    LOG(WARN) << "BRIDGE Unknown operation " << op;
    return false;
  }
  ToJs message;
  message.set_op(static_cast<proto::bridge::ToJs_Op>(op));
  window_->Send(message, blocking);
  return true;
}

void NativeBridge::InvokeJsKeyboardShortcut(const std::string& key,
                                            Modifiers mods) {
  const CallsInFlight::Call call(window_->calls(), "InvokeJsKeyboardShortcut");
  if (!call) return;
  ToJs message;
  message.set_op(ToJs::INVOKE_KEYBOARD_SHORTCUT);
  message.mutable_invoke_keyboard_shortcut()->set_key(key);
  message.mutable_invoke_keyboard_shortcut()->set_modifiers(
      mods & (SHIFT | ALT | META | CTRL));
  window_->Send(message);
}

void NativeBridge::FocusMessage(const std::string& message_id) {
  const CallsInFlight::Call call(window_->calls(), "FocusMessage");
  if (!call) return;
  ToJs message;
  message.set_op(ToJs::FOCUS_MESSAGE);
  message.mutable_focus_message()->set_message_id(message_id);
  window_->Send(message);
}

void NativeBridge::OpenChatMole(const std::string& thread_id,
                                const OptionalString& message_id) {
  const CallsInFlight::Call call(window_->calls(), "OpenChatMole");
  if (!call) return;
  ToJs message;
  message.set_op(ToJs::OPEN_CHAT_MOLE);
  message.mutable_open_chat_mole()->set_thread_id(thread_id);
  if (message_id) {
    message.mutable_open_chat_mole()->set_message_id(*message_id);
  }
  window_->Send(message);
}

void NativeBridge::ExportedToFile(int request_id, bool success) {
  const CallsInFlight::Call call(window_->calls(), "ExportedToFile");
  if (call) window_->ExportedToFile(request_id, success);
}

void NativeBridge::PrintedDocument(int request_id, bool success) {
  const CallsInFlight::Call call(window_->calls(), "PrintedDocument");
  if (call) window_->PrintedDocument(request_id, success);
}

void NativeBridge::ImportedFile(int request_id,
                                const OptionalString& fetch_bytes, bool error) {
  const CallsInFlight::Call call(window_->calls(), "ImportedFile");
  if (call) window_->ImportedFile(request_id, fetch_bytes, error);
}
