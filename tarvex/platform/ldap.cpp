/*
 * A directory client over the OpenLDAP library. Open makes a handle, sets its options before
 * anything connects, connects, and logs on if a user is named; Search then fetches the entries
 * page by page and hands them to the caller. While connecting, the library calls Callbacks, whose
 * findings decide in LogOn whether TLS must come before the password. Calls that wait for the
 * server take their limit from GetPatience, and results pass through Succeeds, which turns a
 * library code into the last error and a text.
 */
#include "tarvex/platform/ldap.h"

#include <ldap.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <algorithm>
#include <string_view>
#include <thread>

#include "tarvex/platform/deadline.h"
#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

namespace {

// Entries asked for at a time: 1200 matches come as pages of 500, 500 and 200.
constexpr int kPageSize = 500;
// In bytes, 16,777,216: a message that claims to be longer is refused before memory is set aside
// for it.
constexpr ber_len_t kLongestMessage = 16 << 20;

// Each kind of memory from the library has its own function to free it; the pointer's type picks
// the right one.
struct FreeMemory {
   void operator()(char* text) const { ldap_memfree(text); }
   void operator()(LDAPMessage* message) const { ldap_msgfree(message); }
   void operator()(LDAPControl* control) const { ldap_control_free(control); }
   void operator()(LDAPControl** controls) const { ldap_controls_free(controls); }
   void operator()(berval** values) const { ldap_value_free_len(values); }
};
// T is what the pointer points to, so an array of values, berval**, is held by Owned<berval*>.
// Null is never freed.
template <typename T>
using Owned = std::unique_ptr<T, FreeMemory>;

// How long to wait: the library takes zero for no limit, or refuses it.
timeval ToTimeval(std::chrono::microseconds time) {
   // Zero becomes 1 ms, {0, 1000}; 1,500,000 microseconds become {1, 500000}.
   time = std::max<std::chrono::microseconds>(time, std::chrono::milliseconds(1));
   return {time.count() / 1'000'000, time.count() % 1'000'000};
}

// LDAP_TIMEOUT is this side's own waiting that ran out, so it counts as a server that is down;
// LDAP_TIMELIMIT_EXCEEDED is an answer in which the server itself gave up.
int32_t ErrorFromLdap(int code) {
   switch (code) {
      case LDAP_SERVER_DOWN:
      case LDAP_CONNECT_ERROR:
      case LDAP_TIMEOUT:
      case LDAP_BUSY:
      case LDAP_UNAVAILABLE:
         return kErrorServerDown;
      case LDAP_LOCAL_ERROR:
         return kErrorLocalError;
      case LDAP_INVALID_CREDENTIALS:
         return kErrorLogonFailure;
      case LDAP_TIMELIMIT_EXCEEDED:
         return kErrorTimeout;
      default:
         return kErrorGeneralFailure;
   }
}

// An attribute that the entry lacks gives a null array and so an empty list. The lengths are taken
// from the library, since values may contain zero bytes.
std::vector<std::string> ReadValues(LDAP* handle, LDAPMessage* entry, const char* attribute) {
   std::vector<std::string> texts;
   const Owned<berval*> values(ldap_get_values_len(handle, entry, attribute));
   for (int i = 0; values && values.get()[i]; ++i) {
      texts.emplace_back(values.get()[i]->bv_val, values.get()[i]->bv_len);
   }
   return texts;
}

// Whatever ldap.conf says of wrong certificates. What else it says of TLS must be repeated then.
// False when that cannot be done, as without the certificates of the authorities.
bool DemandCertificate(LDAP* handle) {
   for (const int option :
        {LDAP_OPT_X_TLS_CACERTFILE, LDAP_OPT_X_TLS_CACERTDIR, LDAP_OPT_X_TLS_CERTFILE,
         LDAP_OPT_X_TLS_KEYFILE, LDAP_OPT_X_TLS_CIPHER_SUITE, LDAP_OPT_X_TLS_CRLFILE}) {
      // Without a handle, the library's global setting is read. It comes as a copy that must be
      // freed, or as null when it is not set, and then the handle's is left alone.
      char* text = nullptr;
      ldap_get_option(nullptr, option, &text);
      const Owned<char> owner(text);
      if (text) {
         ldap_set_option(handle, option, text);
      }
   }
   int oldest = 0;
   ldap_get_option(nullptr, LDAP_OPT_X_TLS_PROTOCOL_MIN, &oldest);
   ldap_set_option(handle, LDAP_OPT_X_TLS_PROTOCOL_MIN, &oldest);
   const int demand = LDAP_OPT_X_TLS_DEMAND;
   ldap_set_option(handle, LDAP_OPT_X_TLS_REQUIRE_CERT, &demand);
   const int isServer = 0;
   // Builds the TLS context from the options set so far, so it has to come after all of them. Zero
   // asks for a client's context.
   return ldap_set_option(handle, LDAP_OPT_X_TLS_NEWCTX, &isServer) == LDAP_OPT_SUCCESS;
}

}  // namespace

// What the library calls for each connection that it makes, before it says anything there.
struct LdapConnection::Callbacks : ldap_conncb {
   // The library gets a pointer to the base and hands the same one back as `self`, which is why
   // Connected may cast it down to Callbacks.
   Callbacks() : ldap_conncb{Connected, Closed, nullptr} {}

   static int Connected(LDAP* handle, Sockbuf* buffer, LDAPURLDesc*, sockaddr* address,
                        ldap_conncb* self) {
      // Goes by the address really connected to, not by the URI. Without an address the server
      // counts as remote, and LogOn then insists on TLS.
      static_cast<Callbacks*>(self)->staysHere = address && address->sa_family == AF_LOCAL;
      ber_len_t longest = kLongestMessage;
      ber_sockbuf_ctrl(buffer, LBER_SB_OPT_SET_MAX_INCOMING, &longest);
      // Without both, a server that falls silent while TLS begins is waited for without end.
      ber_sockbuf_ctrl(buffer, LBER_SB_OPT_SET_NONBLOCK, handle);
      ldap_set_option(handle, LDAP_OPT_CONNECT_ASYNC, LDAP_OPT_ON);
      // Anything but zero would make the library give the connection up.
      return 0;
   }
   static void Closed(LDAP*, Sockbuf*, ldap_conncb*) {}

   bool staysHere = false;          // the server is on this machine
   bool checksCertificate = false;  // of others
};

// The null handle asks for the library's defaults instead of a connection's. The text is copied
// into the result before `owner` frees it.
std::string GetLdapBase() {
   char* base = nullptr;
   ldap_get_option(nullptr, LDAP_OPT_DEFBASE, &base);
   const Owned<char> owner(base);
   return base ? base : "";
}

LdapConnection::LdapConnection(ldap* handle, const LdapServer& server)
      : _callbacks(std::make_unique<Callbacks>()),
        _handle(handle),
        _patience(server.patience),
        _deadline(server.deadline) {
   // ldap_initialize has not connected yet, so all that is set here holds from the first byte on.
   const int version = LDAP_VERSION3;
   ldap_set_option(handle, LDAP_OPT_PROTOCOL_VERSION, &version);
   // Searches of a whole domain come back with referrals to places that need not exist.
   ldap_set_option(handle, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
   // A signal that interrupts the library's waiting does not end the call.
   ldap_set_option(handle, LDAP_OPT_RESTART, LDAP_OPT_ON);
   ldap_set_option(handle, LDAP_OPT_CONNECT_CB, static_cast<ldap_conncb*>(_callbacks.get()));
   // A failure is only noted: a connection without a user or to this machine can do without, and
   // LogOn refuses the others.
   _callbacks->checksCertificate = DemandCertificate(handle);
}

LdapConnection::~LdapConnection() {
   // The library may still call Callbacks::Closed in here. The members are destroyed only after
   // this body, so the callbacks are still there.
   ldap_unbind_ext(_handle, nullptr, nullptr);
}

std::unique_ptr<LdapConnection> LdapConnection::Open(const LdapServer& server,
                                                     std::string& failure) {
   ldap* handle = nullptr;
   // Reads the URI but contacts nobody; null takes the server from the library's configuration.
   const int code = ldap_initialize(&handle, server.uri.empty() ? nullptr : server.uri.c_str());
   if (code != LDAP_SUCCESS) {
      failure = ldap_err2string(code);
      Fail(ErrorFromLdap(code));
      return nullptr;
   }
   std::unique_ptr<LdapConnection> connection(new LdapConnection(handle, server));
   // Connecting explicitly has to come first, since only then does the callback set `staysHere`,
   // which LogOn reads.
   if (!connection->Ask(ldap_connect, failure) ||
       (!server.user.empty() && !connection->LogOn(server, failure))) {
      return nullptr;
   }
   return connection;
}

std::chrono::microseconds LdapConnection::GetPatience() const {
   const std::chrono::microseconds left = _deadline.GetLeft();
   // A negative rest means that no deadline was given. With one that has 2 s left the answer is 2
   // s, even if the patience is 30 s.
   return left < left.zero() ? _patience : left;
}

template <typename Function>
bool LdapConnection::Ask(Function function, std::string& failure) {
   // Set anew for each call, because the time left shrinks: after 3 s of a 5 s deadline, the next
   // call gets 2 s.
   const timeval patience = ToTimeval(GetPatience());
   ldap_set_option(_handle, LDAP_OPT_NETWORK_TIMEOUT, &patience);
   ldap_set_option(_handle, LDAP_OPT_TIMEOUT, &patience);
   return Succeeds(function(_handle), failure);
}

bool LdapConnection::Succeeds(int code, std::string& failure) const {
   if (code == LDAP_SUCCESS) {
      return true;
   }
   char* details = nullptr;
   // The handle keeps the server's explanation of the latest operation only, so it must be read
   // before the next call of the library.
   ldap_get_option(_handle, LDAP_OPT_DIAGNOSTIC_MESSAGE, &details);
   const Owned<char> owner(details);
   failure = ldap_err2string(code);
   if (details && *details) {
      failure.append(" (").append(details).append(")");
   }
   return Fail(ErrorFromLdap(code));
}

bool LdapConnection::LogOn(const LdapServer& server, std::string& failure) {
   // A simple bind sends the password as it is. So unless the server is on this machine, TLS with
   // a checked certificate must stand before the bind below, and each failure on the way returns
   // without binding.
   if (!_callbacks->staysHere) {
      if (!_callbacks->checksCertificate) {
         failure = "TLS cannot be set up: see the authorities' certificates in ldap.conf";
         return Fail(kErrorLocalError);
      }
      const auto agreeOnTls = [](LDAP* handle) {
         return ldap_extended_operation_s(handle, LDAP_EXOP_START_TLS, nullptr, nullptr, nullptr,
                                          nullptr, nullptr);
      };
      // With an ldaps URI, TLS is in place since connecting. Otherwise the server is first asked
      // to agree to it, and only then does the handshake begin on the same connection.
      if (!ldap_tls_inplace(_handle) &&
          !(Ask(agreeOnTls, failure) && Ask(ldap_install_tls, failure))) {
         return false;
      }
   }
   berval password{};
   password.bv_val = const_cast<char*>(server.password ? server.password : "");
   password.bv_len = std::string_view(password.bv_val).size();
   const auto bind = [&](LDAP* handle) {
      return ldap_sasl_bind_s(handle, server.user.c_str(), LDAP_SASL_SIMPLE, &password, nullptr,
                              nullptr, nullptr);
   };
   return Ask(bind, failure);
}

bool LdapConnection::Search(const LdapSearch& search, const std::function<bool(const Entry&)>& take,
                            std::string& failure) {
   std::string position;
   // Limits the silence, not the whole search: it starts again after each entry, so with a
   // patience of 30 s a search that yields an entry every 10 s may run for minutes. If the server
   // settings have a deadline, GetPatience shrinks with it and the new start cannot go beyond it.
   Deadline deadline(GetPatience());
   do {
      int id = 0;
      if (!AskForPage(search, position, id, failure)) {
         return false;
      }
      bool isEmpty = true;
      for (int type = 0; type != LDAP_RES_SEARCH_RESULT;) {
         timeval wait = ToTimeval(deadline.GetLeft());
         LDAPMessage* message = nullptr;
         // Takes one message at a time, so that entries are handed on as they arrive. Zero means
         // that the time ran out, a negative type that the connection failed.
         type = ldap_result(_handle, id, LDAP_MSG_ONE, &wait, &message);
         const Owned<LDAPMessage> owner(message);
         if (type == 0) {
            return Succeeds(LDAP_TIMEOUT, failure);
         }
         if (type < 0) {
            int code = LDAP_SUCCESS;
            ldap_get_option(_handle, LDAP_OPT_RESULT_CODE, &code);
            // Success must not be passed on here: Succeeds would return true, and a broken search
            // would look like a complete one.
            return Succeeds(code == LDAP_SUCCESS ? LDAP_SERVER_DOWN : code, failure);
         }
         if (type == LDAP_RES_SEARCH_RESULT) {
            if (!FinishPage(message, position, failure)) {
               return false;
            }
         } else if (type == LDAP_RES_SEARCH_ENTRY) {
            isEmpty = false;
            Entry entry;
            for (const char* const attribute : search.attributes) {
               entry.push_back(ReadValues(_handle, message, attribute));
            }
            // A caller who has enough ends the search with success; the server is told to stop,
            // and no further page is asked for.
            if (!take(entry)) {
               ldap_abandon_ext(_handle, id, nullptr, nullptr);
               return true;
            }
            // Comes after `take`, so the time that the caller spends on an entry is not held
            // against the server's patience.
            deadline = Deadline(GetPatience());
         }
         if (type != LDAP_RES_SEARCH_RESULT && deadline.IsOver()) {
            return Succeeds(LDAP_TIMEOUT, failure);  // referrals are no answer
         }
      }
      // A server may need more time and send empty pages meanwhile, but not for ever.
      if (isEmpty && !position.empty()) {
         // The deadline is not renewed by empty pages. With a patience of 30 s, the pause allows
         // about 300 of them at most.
         std::this_thread::sleep_for(std::chrono::milliseconds(100));
         if (deadline.IsOver()) {
            return Succeeds(LDAP_TIMEOUT, failure);
         }
      }
   } while (!position.empty());
   return true;
}

bool LdapConnection::AskForPage(const LdapSearch& search, const std::string& position, int& id,
                                std::string& failure) {
   berval cookie{position.size(), const_cast<char*>(position.data())};
   LDAPControl* page = nullptr;
   // The zero marks the control as not critical: a server that does not know paging may ignore it
   // and send everything at once. FinishPage then finds no position, and Search ends after this
   // one round.
   if (!Succeeds(ldap_create_page_control(_handle, kPageSize, &cookie, 0, &page), failure)) {
      return false;
   }
   const Owned<LDAPControl> owner(page);
   LDAPControl* controls[] = {page, nullptr};
   std::vector<char*> attributes;
   for (const char* const attribute : search.attributes) {
      attributes.push_back(const_cast<char*>(attribute));
   }
   attributes.push_back(nullptr);
   // In whole seconds, so that the server's last answer comes before the deadline.
   timeval limit = ToTimeval(GetPatience());
   // Only sends the request; Search collects the answers by `id`. LDAP_NO_LIMIT concerns the
   // number of entries.
   return Succeeds(
         ldap_search_ext(_handle, search.base.c_str(), LDAP_SCOPE_SUBTREE, search.filter.c_str(),
                         attributes.data(), 0, controls, nullptr,
                         _deadline.GetLeft().count() < 0 ? nullptr : &limit, LDAP_NO_LIMIT, &id),
         failure);
}

bool LdapConnection::FinishPage(ldapmsg* message, std::string& position, std::string& failure) {
   // Cleared first, so that an answer without a paging control ends the loop in Search.
   position.clear();
   int code = LDAP_SUCCESS;
   char* details = nullptr;
   LDAPControl** controls = nullptr;
   // The final zero leaves the message to its owner in Search. `parsed` tells whether the answer
   // could be read, `code` what the server says in it; either can fail the search, even after
   // entries were handed out.
   const int parsed =
         ldap_parse_result(_handle, message, &code, nullptr, &details, nullptr, &controls, 0);
   const Owned<char> detailsOwner(details);
   const Owned<LDAPControl*> controlsOwner(controls);
   if (!Succeeds(parsed == LDAP_SUCCESS ? code : parsed, failure)) {
      return false;
   }
   LDAPControl* const page =
         controls ? ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr) : nullptr;
   berval cookie{};
   ber_int_t estimate = 0;
   if (page && ldap_parse_pageresponse_control(_handle, page, &estimate, &cookie) == LDAP_SUCCESS) {
      // The server's cookie for the next page, empty after the last. It is copied because the
      // library's memory is freed right after.
      position.assign(cookie.bv_val, cookie.bv_len);
      ber_memfree(cookie.bv_val);
   }
   return true;
}

}  // namespace Tarvex::Platform
