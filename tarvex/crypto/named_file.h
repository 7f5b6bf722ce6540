#pragma once

#include <exception>
#include <string>

#include "tarvex/core/logger.h"

namespace Tarvex::Crypto {

// Names a file in the log when the scope that uses it is left by an exception: the texts of those
// are the crypto library's or the system's, and name none. The path must outlive it.
class NamedFile {
public:
   explicit NamedFile(const std::string& path) : _path(path) {}
   NamedFile(const NamedFile&) = delete;
   NamedFile& operator=(const NamedFile&) = delete;
   ~NamedFile() {
      if (std::uncaught_exceptions() > _exceptions) {
         Service::LogDefault(Service::Logger::kWarning, "Failed to use the file %1", _path);
      }
   }

private:
   const std::string& _path;
   const int _exceptions = std::uncaught_exceptions();
};

}  // namespace Tarvex::Crypto
