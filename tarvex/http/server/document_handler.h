#pragma once

#include <map>
#include <string>
#include <unordered_map>

#include "tarvex/http/server/request_handler.h"

namespace Tarvex::Http {

// A handler that serves the files of a directory to GET and HEAD; a folder by its "index.html". The
// MIME types, by extension in lower case, add to the usual ones or replace them. Functions for
// single paths (AddUrlHandler) come before files and get GET and HEAD, too; only paths in lower
// case are found.
//
// The request's whole path is looked up, also the part that the handler is registered for: at
// "/docs" it serves the directory's folder "docs". Links are followed: what is linked into the
// directory is served. Ranges are not served.
TARVEX_API void CreateHTTPDocRequestHandler(const std::string& directory,
                                            const std::map<std::string, std::string>& mimeTypes,
                                            Ref<RequestHandler>& out);
// The same with several directories, by the beginning of the paths that each of them serves.
TARVEX_API void CreateHTTPDocRequestHandler(
      const std::unordered_map<std::string, std::string>& directories,
      const std::map<std::string, std::string>& mimeTypes, Ref<RequestHandler>& out);

}  // namespace Tarvex::Http
