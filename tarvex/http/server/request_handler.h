#pragma once

#include <functional>
#include <string>

#include "tarvex/core/logger.h"
#include "tarvex/core/object.h"
#include "tarvex/http/server/request.h"
#include "tarvex/http/server/response.h"

namespace Tarvex::Http {

// Answers a request, before it returns or later.
using UrlHandler = std::function<void(Request*, Response*)>;

// Serves the requests below a path. Called on pool threads, many at once. A handler may keep both
// objects and answer later, from any thread.
//
// What it throws, of any type, is logged as an error, "Ill-formed header", and the client's
// connection closes unless it has been answered. The same goes for the callbacks of its request and
// response, but not for work that it posts: there an exception ends the process (WorkQueue).
class TARVEX_API RequestHandler : public virtual Object {
public:
   virtual void HandleDelete(Request* request, Response* response) = 0;
   virtual void HandlePost(Request* request, Response* response) = 0;
   virtual void HandleHead(Request* request, Response* response) = 0;
   virtual void HandleGet(Request* request, Response* response) = 0;
   virtual void HandlePut(Request* request, Response* response) = 0;

   // Functions for single paths below the handler's own. A path that has one keeps it. The server
   // calls FindUrlHandler alone, to see who guards such a path. A handler without such functions
   // leaves them empty.
   virtual void AddUrlHandler(const std::string& path, const UrlHandler& handler) = 0;
   virtual void RemoveUrlHandler(const std::string& path) = 0;
   virtual bool FindUrlHandler(const std::string& target, UrlHandler& out) = 0;
};

// A handler that also serves OPTIONS and PATCH, which others are never asked for.
class TARVEX_API RequestHandlerEx : public virtual RequestHandler {
public:
   virtual void HandleOptions(Request* request, Response* response) = 0;
   virtual void HandlePatch(Request* request, Response* response) = 0;
};

}  // namespace Tarvex::Http
