#include "tarvex/http/server/resolve_session.h"

#include <map>

#include "tarvex/core/string_util.h"
#include "tarvex/http/message/uri.h"
#include "tarvex/http/server/http_session_map.h"
#include "tarvex/session/session_mixin.h"

namespace Tarvex::Http {

using Service::LogDefault;
using Service::Logger;
using System::BindingInfo;

namespace {

constexpr char kClientCookie[] = "ostrel_client";

// The token of a request: from its field, else from the parameter of the same name.
struct ExtractCsrfToken {
   std::string operator()() const {
      std::string token;
      if (request->GetField(headerName, token)) {
         return token;
      }
      // The raw target: the other one is decoded already.
      const std::string target = request->GetRawURI();
      const size_t query = target.find('?');
      if (query == target.npos) {
         return "";
      }
      std::map<std::string, std::string> parameters;
      ParseURIQuery(target.substr(query + 1, target.find('#', query) - query - 1), parameters);
      return parameters[headerName];
   }

   Request* request;
   std::string headerName;
};

std::string EmptyCsrfToken() {
   return "";
}

// Null for a session that was not made for an HTTP client.
Ref<HttpSessionObj> GetHttpSessionObj(Session* session) {
   Ref<SessionObject> object;
   session->LookupObject(kHttpSessionKey, object);
   if (!object) {
      return nullptr;
   }
   auto* const found = dynamic_cast<HttpSessionObj*>(object.Get());
   if (!found) {
      ThrowTypeMismatchException(typeid(HttpSessionObj), typeid(*object));
   }
   return Ref<HttpSessionObj>(found);
}

void RecordBindings(Request* request, SessionMixin& session) {
   Ref<BindingInfo> local, peer;
   request->GetNativeObject(typeid(System::TCPBindingInfo), local, peer);
   if (!local || !peer) {
      request->GetNativeObject(typeid(System::NamedPipeBindingInfo), local, peer);
   }
   session.AddBindingInfo(local.Get(), peer.Get());
   request->GetNativeObject(typeid(System::SSLBindingInfo), local, peer);
   if (local && peer) {
      session.AddBindingInfo(local.Get(), peer.Get());
   }
}

void RecordClient(Request* request, Session* created) {
   auto* const session = dynamic_cast<SessionMixin*>(created);
   if (!session) {
      ThrowTypeMismatchException(typeid(SessionMixin), typeid(*created));
   }
   RecordBindings(request, *session);
   std::string agent;
   request->GetField("User-Agent", agent);
   session->SetUserAgent(agent);
   LogDefault(Logger::kTrivia, "Session's UserAgent : %1", agent);
   if (Ref<Cookie> client; request->GetCookie(kClientCookie, client)) {
      session->SetOstrelClient(client->GetValue());
      LogDefault(Logger::kTrivia, "Session's ostrel_client : %1", client->GetValue());
   }
   std::string address;
   request->GetClientAddress(address);
   session->SetUserBinding(address);
   LogDefault(Logger::kTrivia, "Session's UserBinding : %1", address);
}

// Returns whether the session of the cookie is attached to the response.
bool ResumeSession(HttpSessionMap& map, const std::string& id, const CsrfTokenProvider& token,
                   Response* response, Ref<Session>& out) {
   Ref<HttpSession> found;
   if (!map.FindHttpSession(id, token, found) || !found->LookupAppSession(out)) {
      return false;
   }
   response->SetSession(out.Get());
   // Now it has a lease, but it may have expired just before, or another user has logged in.
   const int32_t login = GetLogin(found.Get());
   if (out->IsClosed() || login < out->GetFirstLogin()) {
      return false;
   }
   if (const Ref<HttpSessionObj> object = GetHttpSessionObj(out.Get())) {
      object->AddResponse(response, login);
   }
   return true;
}

}  // namespace

ResolveSessionStatus ResolveSession(HttpSessionMap& map, Request* request,
                                    const std::string& cookieName, Response* response,
                                    Ref<Session>& out) {
   LogDefault(Logger::kTrivia, "ResolveSession called");
   out.Reset();
   ResolveSessionStatus status = NewSession;
   const std::string headerName = map.GetCsrfTokenHeaderName();
   if (Ref<Cookie> cookie; request->GetCookie(cookieName, cookie)) {
      if (ResumeSession(map, cookie->GetValue(), ExtractCsrfToken{request, headerName}, response,
                        out)) {
         return ExistingSession;
      }
      status = NewSessionStaleCookie;
   }
   std::string token;
   request->GetField(headerName, token);
   if (!map.CreateAppSession(StringUtil::GenerateUuid(), cookieName, token, response, out)) {
      response->SetSession(nullptr);
      return NoSession;
   }
   RecordClient(request, out.Get());
   return status;
}

ResolveSessionStatus ResolveSession(Request* request, const std::string& cookieName,
                                    Response* response, Ref<Session>& out) {
   return ResolveSession(GetHttpSessionMap(), request, cookieName, response, out);
}

bool GetAppSessionFromCookie(const std::string& id, Ref<Session>& out) {
   return GetAppSessionFromCookie(id, EmptyCsrfToken, out);
}

bool GetAppSessionFromCookie(const std::string& id, const CsrfTokenProvider& token,
                             Ref<Session>& out) {
   out.Reset();
   Ref<HttpSession> found;
   return FindHttpSession(id, token, found) && found->LookupAppSession(out);
}

std::string GetHttpSessionIdFromAppSession(Session* session) {
   const Ref<HttpSessionObj> object = session ? GetHttpSessionObj(session) : nullptr;
   return object ? object->GetHttpSessionId() : "";
}

}  // namespace Tarvex::Http
