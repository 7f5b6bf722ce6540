/*
 * Reads a request body step by step into a SpooledBody, with no thread held during a wait. Read
 * adds pieces until the body is complete, refused or has to wait; then the client's next bytes,
 * the parse queue or the spool start the next step through Continue. A body still within its
 * beginning in memory is read on the calling thread, a longer one in the queue for bodies. Each
 * pending step holds a reference to the collector, which is all that keeps it alive in between.
 */
#include "tarvex/soap/collect_body.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "tarvex/core/process_pool.h"
#include "tarvex/core/rare_line.h"
#include "tarvex/http/server/request_impl.h"

namespace Tarvex::Soap {

using Service::Logger;

namespace {

// No body reaches this length, so one that is chunked ends only when a read reports its end.
constexpr uint64_t kUnknown = std::numeric_limits<uint64_t>::max();

class BodyCollector : public ObjectImpl {
public:
   BodyCollector(Http::Request* request, Http::Response* response, uint64_t most, BodySpool* spool,
                 ParseQueue* queue, const std::function<void(const Ref<SpooledBody>&)>& done)
         : _request(request),
           _own(dynamic_cast<Http::RequestImpl*>(request)),
           _response(response),
           _length(request->IsChunked() ? kUnknown
                                        : static_cast<uint64_t>(
                                                std::max<int64_t>(request->GetContentLength(), 0))),
           _most(most),
           _queue(queue),
           _done(done),
           _body(new SpooledBody(spool)) {}

   void Continue() {
      Guard([this] { Read(); });
   }

private:
   // Around all that runs as posted work, which may throw nothing.
   template <typename Step>
   void Guard(const Step& step) {
      try {
         step();
      } catch (...) {
         Http::LogHostFailure(Service::GetDefaultLoggerSafe(),
                              "Failed to read a SOAP request on stream %1: %2", _request.Get());
      }  // the connection closes with the response
   }

   // What fits into memory is read at once, the rest in the queue for bodies, where others have
   // their turn before each further piece.
   void Read() {
      // Taken before anything is added, since it tells where this step runs: a short body on any
      // thread, a longer one in the queue for bodies.
      const bool isShort = IsShort();
      // The count is cleared with the same step, or a later one that follows no silence would add
      // these bytes again.
      _body->Add(_beginning, std::exchange(_begun, 0));
      for (bool isFirst = true;; isFirst = false) {
         // What has come is counted, not what was announced, so the bound holds for chunked bodies
         // too.
         if (_body->GetLength() > _most) {
            Refuse(Http::ResponseCode::RequestEntityTooLarge);
            return;
         }
         if (_body->IsDamaged()) {
            RefuseForRoom();
            return;
         }
         if (_body->GetLength() == _length) {
            Finish();
            return;
         }
         // A short body moves to the queue as soon as it reaches 16,384 bytes, which is before its
         // first AddBlock. One already there reads a single piece and then posts itself again.
         if (isShort ? !IsShort() : !isFirst) {
            GetBodyQueue()->Post(MakeStep());
            return;
         }
         if (_body->GetRoom() == 0 && !MakeRoom()) {
            return;
         }
         const int32_t count = ReadPiece();
         if (count < 0) {
            Finish();
            return;
         }
         if (count == 0) {
            AwaitClient();
            return;
         }
      }
   }

   void Finish() {
      if (IsShort()) {
         _done(_body);
         return;
      }
      // A long body is finished in the queue for bodies, so `done` goes to a pool thread and does
      // not hold up the other bodies.
      System::GetProcessPool()->GetIoQueue()->Post([self = Ref<BodyCollector>(this)] {
         self->Guard([&self] { self->_done(self->_body); });
      });
   }

   // Its buffer is gone before the request is served.
   [[gnu::noinline]] int32_t ReadPiece() {
      char piece[BodySpool::kBlockSize];
      // Reads no more than there is room for, as Add requires. For a request of another server the
      // count is 0, which leads to AwaitClient, so that all its bytes come through AsyncRead.
      const int32_t count = _own ? _own->TryRead(piece, static_cast<int32_t>(std::min<uint64_t>(
                                                              sizeof piece, _body->GetRoom())))
                                 : 0;
      _body->Add(piece, static_cast<size_t>(std::max(count, 0)));
      return count;
   }

   // False means that this step is over: either `step` runs again later, when the parse queue or
   // the spool lets it, or the request has been refused.
   bool MakeRoom() {
      const std::function<void()> step = MakeStep();
      if (_queue->HoldsUp(*_body, step)) {
         return false;
      }
      const BodySpool::Room room = _body->AddBlock(step);
      if (room == BodySpool::Room::kNone) {
         RefuseForRoom();
      }
      return room == BodySpool::Room::kTaken;
   }

   void AwaitClient() {
      if (_own) {
         // Has to come before AsyncRead, whose callback ends the silence; begun later, it could
         // outlast the wait.
         _body->BeginSilence(_own->GetStream());
      }
      // The room is never 0 here, since Read has made some. A body of 16,300 bytes takes at most
      // 84 more, so it stops at exactly 16,384 and never needs a block outside the queue.
      _request->AsyncRead(_beginning, std::min<uint64_t>(sizeof _beginning, _body->GetRoom()),
                          [self = Ref<BodyCollector>(this)](Http::Request*, Exception* exception,
                                                            uint64_t count) {
                             if (exception) {
                                // No further step is made, so the collector and its body go with
                                // the last reference, and `done` is not called.
                                Service::LogDefault(Logger::kVerbose,
                                                    "Failed to read a SOAP request: %1", exception);
                             } else {
                                self->EndSilence(count);
                             }
                          });
   }

   void EndSilence(uint64_t count) {
      _body->EndSilence();
      _begun = count;
      // Nothing read without an exception is the end of the body.
      if (count == 0) {
         Finish();
      } else if (IsShort()) {
         Continue();
      } else {
         // These bytes may belong in the spool, to which only the queue for bodies may add.
         GetBodyQueue()->Post(MakeStep());
      }
   }

   void RefuseForRoom() {
      static constinit Service::RareLine line;
      Service::LogDefault(line.GetLevel(Logger::kWarning, Logger::kVerbose),
                          "There is no room for the body of a SOAP request");
      Refuse(Http::ResponseCode::ServiceUnavailable);
   }

   void Refuse(const Http::ResponseCode::Info& status) {
      if (_own) {
         _own->Fail();  // nobody reads the rest
      }
      _response->SendStatus(status);
   }

   bool IsShort() const { return _body->GetLength() < BodySpool::kMostInMemory; }
   std::function<void()> MakeStep() {
      return [self = Ref<BodyCollector>(this)] { self->Continue(); };
   }

   const Ref<Http::Request> _request;
   Http::RequestImpl* const _own;  // null for that of another server than ours
   const Ref<Http::Response> _response;
   const uint64_t _length;
   const uint64_t _most;
   const Ref<ParseQueue> _queue;
   const std::function<void(const Ref<SpooledBody>&)> _done;
   const Ref<SpooledBody> _body;
   // What has ended a silence.
   char _beginning[512];
   // How many bytes of `_beginning` the next Read has to add. The buffer is a member because it is
   // filled after AwaitClient has returned.
   size_t _begun = 0;
};

}  // namespace

void CollectBody(Http::Request* request, Http::Response* response, uint64_t most, BodySpool* spool,
                 ParseQueue* queue, const std::function<void(const Ref<SpooledBody>&)>& done) {
   MakeRef<BodyCollector>(request, response, most, spool, queue, done)->Continue();
}

}  // namespace Tarvex::Soap
