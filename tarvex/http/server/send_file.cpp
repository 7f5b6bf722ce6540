/*
 * Sends a file as a response body in one of three ways, chosen by its size and the kind of
 * response. A file that fits in the write buffer beside the head is read whole and written at
 * once; a larger one goes to ResponseImpl, or for other responses to a FileSender. That one
 * alternates between reading a piece and writing it asynchronously, until an empty piece completes
 * the response. Buffers for pieces come from a shared pool under a mutex.
 */
#include "tarvex/http/server/send_file.h"

#include <memory>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/http/server/response_impl.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Http {

namespace {

// Each client that takes its time holds one.
constexpr size_t kPieceSize = 65'536;

using Piece = std::unique_ptr<char[]>;

// Those that are free. Memory of this size would go back to the system with each file, and come
// again page by page.
class SparePieces {
public:
   Piece Take() {
      {
         const Platform::MutexLock lock(_mutex);
         if (!_pieces.empty()) {
            Piece piece = std::move(_pieces.back());
            _pieces.pop_back();
            return piece;
         }
      }
      return std::make_unique_for_overwrite<char[]>(kPieceSize);
   }
   void Add(Piece piece) {
      constexpr size_t kMost = 64;
      const Platform::MutexLock lock(_mutex);
      // At most 64 pieces of 65,536 bytes stay, 4 MiB in all; a further one is freed when this
      // call returns.
      if (_pieces.size() < kMost) {
         _pieces.push_back(std::move(piece));
      }
   }

private:
   Platform::Mutex _mutex;
   std::vector<Piece> _pieces TARVEX_GUARDED_BY(_mutex);
};

SparePieces& GetSparePieces() {
   // Never destroyed, so a FilePiece that ends while the process exits still finds the pool.
   static auto& pieces = *new SparePieces;
   return pieces;
}

size_t ReadPiece(const Platform::FileDescriptor& file, char* piece, size_t size) {
   size_t length = 0;
   if (!Platform::ReadFile(file.Get(), piece, size, length)) {
      throw SystemException();
   }
   return length;
}

// For responses of other kinds than our server's.
class FileSender : public ObjectImpl {
public:
   FileSender(Platform::FileDescriptor file, Response* response)
         : _file(std::move(file)), _response(response) {}

   void SendNext() {
      try {
         const std::string_view piece = _piece.Read(_file);
         if (piece.empty()) {
            _response->Complete();
            return;
         }
         // The callback's reference keeps this object alive, and with it the piece being written.
         // The next read overwrites that piece, so it has to wait for the callback.
         _response->AsyncWrite(piece.data(), static_cast<int64_t>(piece.size()),
                               [self = Ref<FileSender>(this)](Response*, Exception* exception) {
                                  self->OnWritten(exception);
                               });
      } catch (const std::exception& fault) {
         // After the first piece this runs in a write's callback, where the caller of SendFile can
         // catch nothing.
         Service::LogDefault(Service::Logger::kError, "Cannot send the rest of a file: %1",
                             fault.what());
         _response->Close();
      }
   }

private:
   void OnWritten(Exception* exception) {
      if (!exception && !_response->IsResponseComplete()) {
         SendNext();
      }
   }

   const Platform::FileDescriptor _file;
   const Ref<Response> _response;
   FilePiece _piece;
};

}  // namespace

FilePiece::FilePiece() : _data(GetSparePieces().Take()) {}

FilePiece::~FilePiece() {
   GetSparePieces().Add(std::move(_data));
}

// The view points into the one buffer, so it holds until the next Read or the end of this object.
std::string_view FilePiece::Read(const Platform::FileDescriptor& file) {
   return {_data.get(), ReadPiece(file, _data.get(), kPieceSize)};
}

void SendFile(const std::string& path, Response* response) {
   // What a web server shows is nobody's to lock.
   Platform::FileDescriptor file = Platform::OpenFile(
         path, Platform::kOpenRead | Platform::kOpenAnything, Platform::OpenAction::kOpen);
   Platform::FileStatus status;
   if (!file || !Platform::GetFileStatus(file.Get(), status)) {
      throw SystemException();
   }
   response->SetContentLength(static_cast<int64_t>(status.size));
   if (status.size <= GetBufferSize() - kBufferReserve) {
      // In one write with the head.
      std::string text(status.size, '\0');
      // A file that shrank from 1,000 to 900 bytes since its status was taken gives 900 here,
      // without zeros to fill up the announced 1,000.
      text.resize(ReadPiece(file, text.data(), text.size()));
      response->Write(text.data(), static_cast<int32_t>(text.size()));
      response->Complete();
   } else if (auto* const own = dynamic_cast<ResponseImpl*>(response)) {
      own->SendFile(std::move(file));
   } else {
      MakeRef<FileSender>(std::move(file), response)->SendNext();
   }
}

}  // namespace Tarvex::Http
