#include "tarvex/core/logger.h"
#include "tarvex/logging/log_writer.h"

namespace Tarvex::Service {

namespace {

constexpr int32_t kEarlySize = 64 * 1024;

// Keeps what is logged before the process has real writers, which get its text form.
class EarlyWriter : public ObjectImpl, public virtual Writer {
public:
   EarlyWriter() { CreateRingStringWriter(kEarlySize, _ring); }

   std::string ToString() const override { return _ring->ToString(); }

   void Write(const char* data, int32_t length) override {
      if (length <= kEarlySize) {
         _ring->Write(data, length);
         return;
      }
      // Of a record that is longer than the ring the beginning is worth most.
      constexpr int32_t kKept = kEarlySize / 2;
      _ring->Write(data, kKept);
      _ring->Write("\r\n", 2);
   }

   void Close() override { _ring->Close(); }

private:
   Ref<RingBufferWriter> _ring;
};

Logger* MakeDefaultLogger() {
   const Ref<Logger> logger = CreateLogger(
         {{"EarlyInit", CreateLogWriter(new EarlyWriter, Logger::kTrivia)}}, "Default");
   logger->IncRef();  // for the life of the process
   logger->SetLevel(Logger::kInfo);
   return Logger::sDefaultLogger = logger.Get();
}

}  // namespace

Logger* GetDefaultLoggerSafe() {
   if (Logger::sDefaultLogger) [[likely]] {
      return Logger::sDefaultLogger;
   }
   static Logger* const made = MakeDefaultLogger();
   return made;
}

namespace {

// The library is still loading, so there is one thread.
[[maybe_unused]] Logger* const madeAtLoad = GetDefaultLoggerSafe();

}  // namespace

}  // namespace Tarvex::Service
