#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "tarvex/http/server/response.h"
#include "tarvex/platform/file.h"

namespace Tarvex::Http {

// Sends a file as the body of a response, with the length that it has now, and completes the
// response: holds no thread while the client takes its time. A file that grows meanwhile is cut
// there; after one that shrinks the connection closes. Throws when the file cannot be opened.
void SendFile(const std::string& path, Response* response);

// A piece of a file on its way through memory.
class FilePiece {
public:
   FilePiece();
   FilePiece(const FilePiece&) = delete;
   FilePiece& operator=(const FilePiece&) = delete;
   ~FilePiece();

   // From the file's position on; empty at its end. Throws when it cannot be read.
   std::string_view Read(const Platform::FileDescriptor& file);

private:
   std::unique_ptr<char[]> _data;
};

}  // namespace Tarvex::Http
