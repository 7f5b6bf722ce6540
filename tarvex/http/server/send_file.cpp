#include "tarvex/http/server/send_file.h"

#include <algorithm>
#include <memory>

#include "tarvex/core/logger.h"
#include "tarvex/http/server/server_settings.h"
#include "tarvex/platform/file.h"

namespace Tarvex::Http {

namespace {

// Each client that takes its time holds one.
constexpr uint64_t kPieceSize = 65'536;

class FileSender : public ObjectImpl {
public:
   FileSender(Platform::FileDescriptor file, uint64_t size, Response* response)
         : _file(std::move(file)),
           _left(size),
           _response(response),
           _piece(std::make_unique_for_overwrite<char[]>(std::min(size, kPieceSize))) {}

   void SendNext() {
      const size_t length = ReadPiece();
      if (length == 0) {
         _response->Complete();
         return;
      }
      const Ref<FileSender> self(this);
      _response->AsyncWrite(
            _piece.get(), static_cast<int64_t>(length),
            [self](Response*, Exception* exception) { self->OnWritten(exception); });
   }

   // What fits into one block goes without waiting.
   void SendAtOnce() {
      _response->Write(_piece.get(), static_cast<int32_t>(ReadPiece()));
      _response->Complete();
   }

private:
   size_t ReadPiece() {
      size_t length = 0;
      if (!Platform::ReadFile(_file.Get(), _piece.get(), std::min(_left, kPieceSize), length)) {
         throw SystemException();
      }
      _left -= length;
      return length;
   }

   void OnWritten(Exception* exception) {
      if (exception || _left == 0) {
         return;  // the client has gone, or has all
      }
      try {
         SendNext();
      } catch (const std::exception& fault) {
         Service::LogDefault(Service::Logger::kError, "Cannot send the rest of a file: %1",
                             fault.what());
         _response->Close();
      }
   }

   const Platform::FileDescriptor _file;
   uint64_t _left;
   const Ref<Response> _response;
   const std::unique_ptr<char[]> _piece;
};

}  // namespace

void SendFile(const std::string& path, Response* response) {
   // What a web server shows is nobody's to lock.
   Platform::FileDescriptor file = Platform::OpenFile(
         path, Platform::kOpenRead | Platform::kOpenUnshared, Platform::OpenAction::kOpen);
   Platform::FileStatus status;
   if (!file || !Platform::GetFileStatus(file.Get(), status)) {
      throw SystemException();
   }
   response->SetContentLength(static_cast<int64_t>(status.size));
   if (status.size == 0) {
      response->Complete();
      return;
   }
   const auto sender = MakeRef<FileSender>(std::move(file), status.size, response);
   if (status.size <= GetBufferSize() - kBufferReserve) {
      sender->SendAtOnce();
   } else {
      sender->SendNext();
   }
}

}  // namespace Tarvex::Http
