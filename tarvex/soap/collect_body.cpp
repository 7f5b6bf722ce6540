#include "tarvex/soap/collect_body.h"

#include <algorithm>
#include <limits>

namespace Tarvex::Soap {

namespace {

constexpr size_t kUnknown = std::numeric_limits<size_t>::max();

class BodyCollector : public ObjectImpl {
public:
   BodyCollector(Http::Request* request,
                 const std::function<void(Exception*, CollectedBody)>& callback)
         : _request(request),
           _callback(callback),
           _length(request->IsChunked()
                         ? kUnknown
                         : static_cast<size_t>(std::max<int64_t>(request->GetContentLength(), 0))) {
   }

   void Continue() {
      // Of an unknown length, only one byte more can tell that a body is larger.
      const size_t most = kMostCollected + (_length == kUnknown ? 1 : 0);
      if (_count == _length || _count == most) {
         Finish(nullptr, _count == _length);
         return;
      }
      if (_count == _data.size()) {
         // The length is what the client says: memory follows what it sends.
         constexpr size_t kFirst = 16'384;
         _data.resize(std::min({_length, most, std::max(kFirst, 2 * _count)}));
      }
      _request->AsyncRead(&_data[_count], _data.size() - _count,
                          [self = Ref<BodyCollector>(this)](Http::Request*, Exception* exception,
                                                            uint64_t count) {
                             self->_count += count;
                             if (exception || count == 0) {
                                self->Finish(exception, true);
                             } else {
                                self->Continue();
                             }
                          });
   }

private:
   void Finish(Exception* exception, bool isWhole) {
      _data.resize(_count);
      _callback(exception, {std::move(_data), isWhole});
   }

   const Ref<Http::Request> _request;
   const std::function<void(Exception*, CollectedBody)> _callback;
   const size_t _length;
   std::string _data;
   size_t _count = 0;
};

}  // namespace

void CollectBody(Http::Request* request,
                 const std::function<void(Exception*, CollectedBody)>& callback) {
   MakeRef<BodyCollector>(request, callback)->Continue();
}

}  // namespace Tarvex::Soap
