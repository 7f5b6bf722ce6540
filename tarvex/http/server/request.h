#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <typeinfo>

#include "tarvex/core/binding_info.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/http/message/header.h"
#include "tarvex/http/message/method.h"

namespace Tarvex::Http {

// A received request, as its handler sees it. The head is complete and does not change; the body is
// read through `AsyncRead`, or `Read`, which holds its thread for as long as the client likes. One
// read at a time, and one thread.
class TARVEX_API Request : public virtual Reader {
public:
   // The count is 0, without an exception, at the end of the body.
   using ReadCallback = Functor<void, Request*, Exception*, uint64_t>;

   virtual bool GetContentType(std::string& out) = 0;
   virtual bool GetContentLength(int64_t& out) = 0;
   // -1 when the head had none.
   virtual int64_t GetContentLength() = 0;
   // The decoded path, and behind a "?" the decoded query if there is one.
   virtual std::string GetURI() = 0;
   // The target as it was received.
   virtual std::string GetRawURI() = 0;
   // False, with `out` unchanged, when there is none.
   virtual bool GetCookie(const std::string& name, Ref<Cookie>& out) = 0;
   // The last comes first.
   virtual void GetCookies(std::list<Ref<Cookie>>& out) = 0;
   virtual bool IsExpect100Continue() = 0;
   virtual bool IsChunked() = 0;
   virtual HttpMethod GetMethod() = 0;
   // 0x100 for HTTP/1.0, 0x110 for HTTP/1.1.
   virtual int32_t GetVersion() = 0;
   virtual bool GetField(const std::string& name, std::string& out) = 0;
   virtual void GetFields(FieldMap& out) = 0;
   // Those of the query.
   virtual const FieldMap& GetParameters() = 0;
   virtual bool IsKeepAlive() = 0;
   virtual bool GetBasicCredentials(std::string& user, std::string& password) = 0;
   // What the connection is bound to, if it is of the given kind; else both are empty.
   virtual void GetNativeObject(const std::type_info& kind, Ref<System::BindingInfo>& local,
                                Ref<System::BindingInfo>& peer) = 0;
   // The client's address; behind a proxy on this machine, the one that it forwards for.
   virtual void GetClientAddress(std::string& out) = 0;
   // The callback runs once, on a pool thread. A read never delivers bytes of two chunks.
   virtual void AsyncRead(char* buffer, uint64_t length, const ReadCallback& callback) = 0;
};

}  // namespace Tarvex::Http
