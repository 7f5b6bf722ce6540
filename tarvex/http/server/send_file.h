#pragma once

#include <string>

#include "tarvex/http/server/response.h"
#include "tarvex/platform/file.h"

namespace Tarvex::Http {

// Sends a file as the body of a response, with the length that it has now, and completes the
// response: holds no thread while the client takes its time. A file that grows meanwhile is cut
// there; after one that shrinks the connection closes. Throws when the file cannot be opened.
void SendFile(const std::string& path, Response* response);

// The same from the file's position on, piece by piece through memory, for any response whose
// length was announced.
void SendPieces(Platform::FileDescriptor file, Response* response);

}  // namespace Tarvex::Http
