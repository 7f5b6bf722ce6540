/*
 * Answers GET and HEAD requests from functions registered for single paths or else from files
 * below the configured directories. A request body is read away first, then Answer looks for a
 * path function, and only without one does DocumentRoots choose a directory for Serve. Serve turns
 * the rest of the path into a file name, checks that it stays within the directory and sends the
 * file, a redirect or an error. Requests share the map of path functions, which the object's lock
 * guards; the other members are only read after construction.
 */
#include "tarvex/http/server/document_handler.h"

#include "tarvex/core/app_settings.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/string_util.h"
#include "tarvex/http/message/constants.h"
#include "tarvex/http/message/target_path.h"
#include "tarvex/http/server/discard_body.h"
#include "tarvex/http/server/document_roots.h"
#include "tarvex/http/server/request_handler_mixin.h"
#include "tarvex/http/server/send_file.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;

namespace {

constexpr char kIndexFile[] = "index.html";

// Keys are in lower case and without the dot, the form in which GetMimeType looks them up.
constexpr std::pair<const char*, std::string_view> kMimeTypes[] = {
      {"txt", MediaType::kPlain},     {"html", MediaType::kHtml},
      {"htm", MediaType::kHtml},      {"xsd", MediaType::kXml},
      {"wsdl", MediaType::kXml},      {"xml", MediaType::kXml},
      {"xsl", MediaType::kXml},       {"jpeg", MediaType::kJpeg},
      {"jpg", MediaType::kJpeg},      {"gif", MediaType::kGif},
      {"svg", MediaType::kSvg},       {"ttf", MediaType::kFontSfnt},
      {"woff", MediaType::kFontWoff}, {"exe", MediaType::kOctetStream},
      {"pdf", MediaType::kPdf},       {"css", MediaType::kCss},
      {"doc", MediaType::kWord},      {"ico", MediaType::kIcon},
      {"png", MediaType::kPng},       {"js", MediaType::kJavaScript},
      {"zip", MediaType::kZip},
};

// Only the last dot of the name counts, so "a.tar.gz" gives "gz", and a name without a dot gives
// an empty text. The result points into the argument, which has to outlive it.
std::string_view GetExtension(std::string_view path) {
   const std::string_view name = Platform::PathName(path);
   const size_t dot = name.rfind('.');
   return dot == name.npos ? "" : name.substr(dot + 1);
}

// Where a request for a folder without its last slash has to go. A target that begins with two
// slashes, of either kind to a browser, would name another host. The path ends also at an escaped
// "?" or "#", as our own reading has it.
std::string AddSlash(std::string target) {
   size_t end = target.size();
   for (const char* const mark : {"?", "#", "%3f", "%3F", "%23"}) {
      // A mark that is missing gives npos, which the minimum ignores, so the end is the earliest
      // mark or the size of the text.
      end = std::min(end, target.find(mark));
   }
   target.insert(end, 1, '/');
   if (target.starts_with('/')) {
      // "//h/a?x" has become "//h/a/?x" by now and ends as "/h/a/?x". The minimum serves targets
      // made of slashes alone, where the search finds nothing: "///" is cut to "/".
      target.erase(1, std::min(target.find_first_not_of("/\\"), target.size()) - 1);
   }
   return target;
}

class DocumentHandler : public System::RWLockableObjectImpl, public RequestHandlerMixin {
public:
   DocumentHandler(const std::unordered_map<std::string, std::string>& directories,
                   const std::map<std::string, std::string>& mimeTypes,
                   bool enableChunkedResponses);

   void HandleGet(Request* request, Response* response) override {
      HandleGetOrHead(request, response, "GET");
   }
   void HandleHead(Request* request, Response* response) override {
      HandleGetOrHead(request, response, "HEAD");
   }
   void AddUrlHandler(const std::string& path, const UrlHandler& handler) override;
   void RemoveUrlHandler(const std::string& path) override;
   bool FindUrlHandler(const std::string& target, UrlHandler& out) override;

private:
   using UrlHandlers = std::map<std::string, UrlHandler>;

   // The iterator is good only as long as the caller holds the lock.
   UrlHandlers::const_iterator Find(const std::string& target) const TARVEX_REQUIRES_SHARED(this);

   // `method` is only the word for the log. It must be a string literal, because the pointer is
   // kept until the body has been read.
   void HandleGetOrHead(Request* request, Response* response, const char* method);
   void Answer(Request* request, Response* response, const char* method);
   // `directory` and `rest` as DocumentRoots found them.
   void Serve(Request* request, Response* response, const char* method, std::string_view directory,
              std::string_view rest);
   void Refuse(Response* response, const char* method, const std::string& target);
   std::string GetMimeType(const std::string& extension) const;

   const DocumentRoots _docRoots;
   std::map<std::string, std::string> _mimeTypes;
   const Ref<Logger> _logger;
   const bool _enableChunkedResponses;
   UrlHandlers _urlHandlers TARVEX_GUARDED_BY(this);
};

DocumentHandler::DocumentHandler(const std::unordered_map<std::string, std::string>& directories,
                                 const std::map<std::string, std::string>& mimeTypes,
                                 bool enableChunkedResponses)
      : _docRoots(directories),
        _mimeTypes(mimeTypes),
        _logger(Service::CreateLogger("HTTP server")),
        _enableChunkedResponses(enableChunkedResponses) {
   // insert leaves existing keys alone, so the caller's types win over the table. Their keys have
   // to be in lower case to be found.
   _mimeTypes.insert(std::begin(kMimeTypes), std::end(kMimeTypes));
   SetLogger(_logger.Get());
   std::string names;
   for (const auto& [prefix, directory] : directories) {
      names += names.empty() ? "" : ";";
      names += directory;
   }
   LogTo(_logger.Get(), Logger::kInfo,
         "HTTP server created with docroots %1, chunked responses enabled: %2", names,
         _enableChunkedResponses);
}

// --- Functions for single paths ---

void DocumentHandler::AddUrlHandler(const std::string& path, const UrlHandler& handler) {
   const System::WriteHolder lock(this);
   // emplace does not replace: a second function for the same path is ignored until the first has
   // been removed.
   _urlHandlers.emplace(GetComparedTarget(path), handler);
}

void DocumentHandler::RemoveUrlHandler(const std::string& path) {
   // Declared ahead of the lock and so destroyed after it. What the function has captured may run
   // code of its own when it goes, and that code could call this object again.
   UrlHandlers::node_type removed;  // released without the lock
   const System::WriteHolder lock(this);
   if (Find(path) != _urlHandlers.end()) {
      removed = _urlHandlers.extract(GetComparedTarget(path));
   }
}

bool DocumentHandler::FindUrlHandler(const std::string& target, UrlHandler& out) {
   const System::ReadHolder lock(this);
   const auto found = Find(target);
   if (found == _urlHandlers.end()) {
      return false;
   }
   // A copy, so that the caller can run the function without the lock. The function may then add
   // or remove others, and a removal meanwhile does not destroy it while it runs.
   out = found->second;
   return true;
}

DocumentHandler::UrlHandlers::const_iterator DocumentHandler::Find(
      const std::string& target) const {
   std::string path = StringUtil::ToLower(GetComparedPath(target));
   const auto found = _urlHandlers.find(path);
   // The exact path goes first. Only then is "/a/" tried as "/a"; the path "/" is never shortened
   // to nothing.
   if (found != _urlHandlers.end() || path.size() < 2 || path.back() != '/') {
      return found;
   }
   path.pop_back();  // as for a file
   return _urlHandlers.find(path);
}

// --- Files ---

void DocumentHandler::HandleGetOrHead(Request* request, Response* response, const char* method) {
   // Without a body the answer is given at once, on the calling thread.
   if (!request->IsChunked() && request->GetContentLength() <= 0) {
      Answer(request, response, method);
      return;
   }
   // Such a client may hold its body back until it gets this answer, and the read below would wait
   // for it.
   if (request->IsExpect100Continue()) {
      response->SendContinue();
   }
   // The references keep the handler and the response alive, since this function returns before
   // the body has been read.
   DiscardBody(request, [self = Ref<DocumentHandler>(this), kept = Ref<Response>(response), method](
                              Request* source, Exception* exception) {
      if (exception) {
         return;  // with the response, which closes the connection
      }
      // No caller of HandleGetOrHead is left to catch an exception here, so it ends in the log and
      // the response is closed.
      try {
         self->Answer(source, kept.Get(), method);
      } catch (const std::exception& fault) {
         LogTo(self->_logger.Get(), Logger::kError, "Cannot answer %1 %2: %3", method,
               source->GetURI(), fault.what());
         kept->Close();
      }
   });
}

void DocumentHandler::Answer(Request* request, Response* response, const char* method) {
   // Decided before the path functions are asked, so it holds for their responses as well as for
   // files.
   if (_enableChunkedResponses && request->GetVersion() >= 0x110) {
      response->EnableChunking();
   }
   const std::string target = request->GetURI();
   // A path function takes precedence over a file of the same path.
   if (UrlHandler handler; FindUrlHandler(target, handler)) {
      handler(request, response);
      return;
   }
   // Query and fragment do not choose the file. Without either, npos as the length takes the whole
   // target.
   const std::string_view path = std::string_view(target).substr(0, target.find_first_of("?#"));
   const DocumentRoots::Match match = _docRoots.Find(path);
   if (match.directory.empty()) {
      Refuse(response, method, std::string(path));
   } else if (HasParentStep(path) || HasParentStep(match.rest)) {
      // Refused before the disk is asked. The path is checked as it came and also as the rest that
      // DocumentRoots returned.
      Refuse(response, method, target);
   } else {
      Serve(request, response, method, match.directory, match.rest);
   }
}

void DocumentHandler::Serve(Request* request, Response* response, const char* method,
                            std::string_view directory, std::string_view rest) {
   const std::string target = request->GetURI();
   // "a/b//" gives "a/b". A rest of slashes alone gives npos + 1, which is 0, so the name is empty
   // and means the directory itself.
   const std::string_view name = rest.substr(0, rest.find_last_not_of("/\\") + 1);
   std::string path = Platform::NormalisePath(Platform::JoinPath(directory, name));
   Platform::FileStatus status;
   // The order matters: a path outside the directory is refused without a look at the disk. The
   // status filled here decides everything below.
   if (!IsWithin(path, directory) || !Platform::GetFileStatus(path, status)) {
      Refuse(response, method, target);
      return;
   }
   const auto log = [&](const char* answer, std::string_view what) {
      LogTo(_logger.Get(), Logger::kVerbose, "Sent %1 for %2 %3 (from %4)", answer, method,
            std::string(what), std::string(directory));
   };
   if (status.type == Platform::FileType::kDirectory) {
      // A browser resolves relative links from the last slash, so those in the index of "/docs"
      // would miss the folder. The directory itself, with an empty rest, needs no redirect.
      if (!rest.empty() && !rest.ends_with('/')) {
         response->Redirect(AddSlash(request->GetRawURI()));
         log("redirect response", rest);
         return;
      }
      path = Platform::JoinPath(path, kIndexFile);
      // Overwrites the folder's status with that of the index file, so type and size below belong
      // to the file that is sent.
      if (!Platform::GetFileStatus(path, status) || status.type == Platform::FileType::kDirectory) {
         response->SendStatus(ResponseCode::Forbidden);
         log("Forbidden response", target);
         return;
      }
   }
   if (status.type != Platform::FileType::kRegular) {
      Refuse(response, method, target);  // to open a pipe would wait for its other end
      return;
   }
   // For a folder the path now names its index file, so the type is that of the index.
   response->SetContentType(GetMimeType(std::string(GetExtension(path))), "");
   // HEAD reports the length that GET would have, but sends no body. An empty file has nothing to
   // send either and ends the same way.
   if (request->GetMethod() == HTTP_METHOD_HEAD || status.size == 0) {
      response->SetContentLength(static_cast<int64_t>(status.size));
      response->Complete();
   } else {
      SendFile(path, response);
   }
   log("response", target);
}

// An unknown root, a parent step, a missing file and a special file all get this same answer; only
// the log names the target.
void DocumentHandler::Refuse(Response* response, const char* method, const std::string& target) {
   response->SendStatus(ResponseCode::NotFound);
   LogTo(_logger.Get(), Logger::kVerbose, "Sent NotFound response for %1 %2", method, target);
}

std::string DocumentHandler::GetMimeType(const std::string& extension) const {
   // In lower case, so "photo.JPG" finds "jpg".
   const auto found = _mimeTypes.find(StringUtil::ToLower(extension));
   if (found != _mimeTypes.end()) {
      return found->second;
   }
   // Also reached by names without an extension, which are then sent as plain bytes.
   LogTo(_logger.Get(), Logger::kVerbose, "Unknown file extension: %1", extension);
   return std::string(MediaType::kOctetStream);
}

}  // namespace

void CreateHTTPDocRequestHandler(const std::unordered_map<std::string, std::string>& directories,
                                 const std::map<std::string, std::string>& mimeTypes,
                                 Ref<RequestHandler>& out) {
   // The setting is read once, here; a handler that exists already does not notice a later change.
   out = MakeRef<DocumentHandler>(
         directories, mimeTypes,
         Service::ReadSetting(Service::GetAppSettings().Get(),
                              "tarvex/documentHandler/enableChunkedResponses", true));
}

void CreateHTTPDocRequestHandler(const std::string& directory,
                                 const std::map<std::string, std::string>& mimeTypes,
                                 Ref<RequestHandler>& out) {
   // The single directory becomes the root for the prefix "/".
   CreateHTTPDocRequestHandler(std::unordered_map<std::string, std::string>{{"/", directory}},
                               mimeTypes, out);
}

}  // namespace Tarvex::Http
