/*
 * Finds the handler for a request's path and takes the service from registration through accepting
 * to its end. Registration fills a route table under the mutex. Start publishes that same table in
 * _served, where requests read it without the lock, and hands the socket to the accept loop. The
 * loop comes back through OnReady, which makes a connection for a new stream, and through
 * OnAcceptFailed. Stop takes socket and table away, so a stopped service cannot be started again.
 */
#include "tarvex/http/server/http_svc_impl.h"

#include <algorithm>

#include "tarvex/core/app_settings.h"
#include "tarvex/http/message/target_path.h"
#include "tarvex/http/server/http_connection.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

using Platform::MutexLock;
using Service::Logger;
using Service::LogTo;

namespace {

using Handlers = std::map<std::string, Ref<RequestHandler>>;

// The nearest one on the way up from the target that `find` knows, or the end.
template <typename Find>
Handlers::const_iterator FindNearest(const Handlers& handlers, std::string target,
                                     const Find& find) {
   // /sdk/x?y is tried as it is, then as /sdk/x and as /sdk; then the text is empty and the search
   // ends. /sdk/ is not on that way.
   while (!target.empty()) {
      if (const auto found = find(target); found != handlers.end()) {
         return found;
      }
      // A last slash goes alone, so /sdk/ leads to /sdk. A lone / is cut at 0 by the other branch,
      // which ends the loop.
      if (target.size() > 1 && target.back() == '/') {
         target.pop_back();
      } else {
         const size_t cut = target.find_last_of("/?#");
         target.resize(cut == target.npos ? 0 : cut);
      }
   }
   return handlers.end();
}

}  // namespace

Ref<RequestHandler> HttpRoutes::Find(const std::string& uri) const {
   // Files are found without the first slash, too.
   const bool hasSlash = uri.find_first_of("/\\?#") == 0 || uri.empty();
   const std::string target = GetComparedTarget(hasSlash ? uri : "/" + uri);
   const auto get = [this](Handlers::const_iterator found) {
      return found == handlers.end() ? defaultHandler : found->second;
   };
   const auto findExact = [this](const std::string& path) { return handlers.find(path); };
   const Ref<RequestHandler> found = get(FindNearest(handlers, target, findExact));
   // The second search is for targets that the found handler answers with a function. Others keep
   // the first result, even where a registered path differs just in case.
   if (UrlHandler function; handlers.empty() || !found || !found->FindUrlHandler(uri, function)) {
      return found;
   }
   // A function answers in any case, and so does whoever guards its path. A query is none, and may
   // have thousands of slashes.
   return get(FindNearest(handlers, target, [&](const std::string& path) {
      // An exact path wins over one in other case. The scan may walk the whole table at each step,
      // so it is left out until query and fragment are cut off.
      const auto exact = findExact(path);
      return exact != handlers.end() || path.find_first_of("?#") != path.npos
                   ? exact
                   : std::find_if(handlers.begin(), handlers.end(), [&](const auto& handler) {
                        return Ascii_EqualIgnoringCase(handler.first, path);
                     });
   }));
}

// Without a logger the default one becomes the parent. The table exists from the start, as
// GetDefaultRequestHandler and ToString use it unchecked.
HttpSvcImpl::HttpSvcImpl(System::ServerSocket* socket, Logger* logger, Service::Config::View* view,
                         const std::vector<ResponseHeaderDefinition>& headers)
      : _logger([logger] {
           Logger* const parent = logger ? logger : Service::GetDefaultLoggerSafe();
           return parent->CreateLogger(parent->GetSubsystemName() + ".HTTPService");
        }()),
        _connectionLogger(_logger->CreateLogger(_logger->GetSubsystemName() + ".HttpConnection")),
        _config(std::make_shared<const HttpSvcConfig>(view, _logger.Get(), headers)),
        _socket(socket),
        _routes(std::make_shared<HttpRoutes>()) {}

const char* HttpSvcImpl::GetStateName(OpState state) {
   return state == OpState::kStarted ? "started" : state == OpState::kReady ? "ready" : "not-ready";
}

// Runs the change under the mutex, so it must not call back into the service. Without a socket, as
// after Stop, the change is made but the state stays kNotReady.
void HttpSvcImpl::Register(const std::function<void(HttpRoutes&)>& change) {
   const MutexLock lock(_mutex);
   if (_state == OpState::kStarted) {
      throw AlreadyInitializedException();
   }
   change(*_routes);
   if (_socket) {
      _state = OpState::kReady;
   }
}

void HttpSvcImpl::SetDefaultRequestHandler(RequestHandler* handler) {
   Register([&](HttpRoutes& routes) { routes.defaultHandler = handler; });
}

void HttpSvcImpl::SetRequestHandler(const std::string& path, RequestHandler* handler) {
   // Paths that compare alike share one entry: the later handler replaces the earlier.
   Register([&](HttpRoutes& routes) { routes.handlers[GetComparedTarget(path)] = handler; });
}

RequestHandler* HttpSvcImpl::GetDefaultRequestHandler() {
   const MutexLock lock(_mutex);
   // A bare pointer: the table holds the reference, and Stop lets go of the table.
   return _routes->defaultHandler.Get();
}

void HttpSvcImpl::Start() {
   Ref<System::ServerSocket> socket;
   {
      const MutexLock lock(_mutex);
      if (_state == OpState::kStarted) {
         LogTo(_logger.Get(), Logger::kInfo, "Request to start ignored, already started");
         return;
      }
      // Also the case after Stop, which has taken the socket.
      if (!_socket) {
         throw Exception("ServerSocket not set");
      }
      if (_state == OpState::kNotReady) {
         throw Exception("No RequestHandler has been set");
      }
      // A reference of its own, since Stop may clear _socket as soon as the lock is released.
      socket = _socket;
      _state = OpState::kStarted;
      _served.store(_routes);
      _isStarted = true;
   }
   // Called without the lock, because OnAcceptFailed takes it.
   AcceptNext(socket.Get(), _config->acceptRetryDelay);
   LogTo(_logger.Get(), Logger::kInfo, "Http Service started: %1",
         static_cast<const Object*>(socket.Get()));
}

void HttpSvcImpl::Stop() {
   Ref<System::ServerSocket> socket;
   std::shared_ptr<const HttpRoutes> released;  // handlers go without the lock
   {
      const MutexLock lock(_mutex);
      // Emptied before Close, so that the failures which follow are logged as kVerbose and a
      // second Stop finds nothing to close.
      socket = std::exchange(_socket, nullptr);
      released = std::exchange(_routes, std::make_shared<HttpRoutes>());
      // Whoever fetched the table before keeps it alive through his shared pointer.
      _served.store(nullptr);
      _isStarted = false;
      if (_state == OpState::kStarted) {
         LogTo(_logger.Get(), Logger::kVerbose, "Stopped HTTP service");
      }
      _state = OpState::kNotReady;
   }
   if (socket) {
      socket->Close();
   }
}

void HttpSvcImpl::OnAcceptFailed(const Exception& exception, bool isFinal) {
   const MutexLock lock(_mutex);
   // A final one follows from Stop, or from Close of the host's socket.
   LogTo(_logger.Get(), isFinal ? Logger::kVerbose : GetFaultLevel(),
         "accept failure %1 on socket %2", &exception, static_cast<const Object*>(_socket.Get()));
   if (isFinal) {
      LogTo(_logger.Get(), Logger::kInfo, "Socket closed, not issuing another Accept");
   }
}

Logger::LogLevel HttpSvcImpl::GetFaultLevel() const {
   return _socket ? Logger::kError : Logger::kVerbose;
}

void HttpSvcImpl::OnReady(System::Stream* stream, Exception* exception) {
   if (exception || !stream) {
      // The client's doing, and told with his address by the socket, which still had the stream.
      LogTo(_logger.Get(), Logger::kTrivia, "accept failure %1 on stream %2",
            exception ? exception->what() : "", static_cast<const Object*>(stream));
      return;
   }
   try {
      // This reference ends with the statement. From then on the connection lives by what Start
      // has left holding it.
      MakeRef<HttpConnection>(this, stream)->Start();
   } catch (const Exception& fault) {
      LogTo(_logger.Get(), Logger::kError, "First read failed on stream %1: %2",
            static_cast<const Object*>(stream), &fault);
   }
}

std::string HttpSvcImpl::ToString() const {
   const MutexLock lock(_mutex);
   return ASPrint(
         "HttpSvcImpl @0x%1 {_logger=0x%2, _socket=0x%3, _defaultRequestHandler=0x%4, _opState=%5 "
         "}",
         static_cast<const void*>(this), static_cast<const void*>(_logger.Get()),
         static_cast<const void*>(_socket.Get()),
         static_cast<const void*>(_routes->defaultHandler.Get()), GetStateName(_state));
}

void CreateHttpSvc(System::ServerSocket* socket, Logger* logger,
                   const std::vector<ResponseHeaderDefinition>& headers, Ref<HttpSvc>& out) {
   // The settings view is a temporary that lasts until the constructor has returned.
   out = MakeRef<HttpSvcImpl>(socket, logger, Service::GetAppSettings("tarvex/http").Get(),
                              headers);
}

}  // namespace Tarvex::Http
