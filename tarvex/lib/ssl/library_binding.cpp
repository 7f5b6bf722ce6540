#include "tarvex/lib/ssl/library_binding.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <string_view>
#include <utility>

#include "tarvex/lib/file/safe_directory.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/module.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

using namespace Tarvex::Platform;

extern "C" {
// Defined in forwarding.cpp: a slot for each function of kCryptoFunctions.
extern void* TarvexCryptoSlots[] __attribute__((visibility("hidden")));
// Called from there, with a slot that is still empty. Gives the function's address.
void* TarvexCryptoBindSlot(void** slot) __attribute__((visibility("hidden")));
}

namespace {

constexpr char kCryptoFile[] = "libcrypto.so.3";
constexpr char kTlsFile[] = "libssl.so.3";
constexpr unsigned long kMinimumVersion = 0x30000000;

struct CryptoFunction {
   const char* name;
   bool exists;
};

constexpr CryptoFunction kCryptoFunctions[] = {
#define FORWARDED(name) {#name, true},
#define OWN(name) {#name, true},
#define RENAMED(name, successor)
#define GONE(name) {#name, false},
#include "tarvex/lib/ssl/crypto_functions.inc"
};

// Held while one thread searches and binds. Logging needs no crypto library, so it may be used.
Mutex bindingMutex;
std::atomic<bool> bound;
bool fipsWanted TARVEX_GUARDED_BY(bindingMutex) = false;

std::string& LibraryFolder() TARVEX_REQUIRES(bindingMutex) {
   static std::string& folder = *new std::string;
   return folder;
}

template <typename Function>
Function* Resolve(void* module, const char* name) {
   auto* function = reinterpret_cast<Function*>(FindSymbol(module, name));
   if (!function) {
      Panic("GetProcAddress: Failed to resolve %s: %d\n", name, GetLastError());
   }
   return function;
}

unsigned long Version(void* crypto) {
   return Resolve<decltype(OpenSSL_version_num)>(crypto, "OpenSSL_version_num")();
}

std::string PathOf(void* crypto) {
   Module module;
   return FindModule(FindSymbol(crypto, "OpenSSL_version_num"), module) ? std::string(module.path)
                                                                        : std::string();
}

// Both in the process, or the TLS file fetched from where the crypto file came from: a second
// crypto library beside the first would not see its objects and errors.
bool FindLoadedLibraries(SSLLibraries& libraries) {
   libraries.crypto = FindLoadedModule(kCryptoFile);
   if (!libraries.crypto) {
      return false;
   }
   const unsigned long version = Version(libraries.crypto);
   if (version < kMinimumVersion) {
      Panic("OpenSSL library is older than our library (%lX < %lX)\n", version, kMinimumVersion);
   }
   libraries.tls = FindLoadedModule(kTlsFile);
   std::string failure;
   if (!libraries.tls) {
      const std::string folder(ParentPath(PathOf(libraries.crypto)));
      libraries.tls = LoadModule(JoinPath(folder, kTlsFile), failure);
   }
   return libraries.tls || (libraries.tls = LoadModule(kTlsFile, failure)) != nullptr;
}

// What EnableFips calls.
constexpr std::string_view kFipsFunctions[] = {"ERR_error_string_n", "ERR_get_error",
                                               "EVP_default_properties_enable_fips",
                                               "OSSL_PROVIDER_load"};

void EnableFips() {
   // The base provider reads keys and certificates, which the other does not.
   if (!OSSL_PROVIDER_load(nullptr, "fips") || !OSSL_PROVIDER_load(nullptr, "base")) {
      SSLPrintErrors(Log);
      Panic("SSL Error: FIPS APIs are not available.\n");
   }
   if (EVP_default_properties_enable_fips(nullptr, 1) != 1) {
      SSLPrintErrors(Log);
      Panic("SSL Error: Failed to enable FIPS mode.\n");
   }
}

void BindFunctions(const SSLLibraries& libraries, bool forFips) {
   for (size_t i = 0; i < std::size(kCryptoFunctions); ++i) {
      const auto& [name, exists] = kCryptoFunctions[i];
      const bool isForFips = std::find(std::begin(kFipsFunctions), std::end(kFipsFunctions),
                                       name) != std::end(kFipsFunctions);
      if (!exists || isForFips != forFips) {
         continue;
      }
      void* function = FindSymbol(libraries.crypto, name);
      function = function ? function : Resolve<void>(libraries.tls, name);
      std::atomic_ref(TarvexCryptoSlots[i]).store(function, std::memory_order_release);
   }
}

// Names the library in use to those who want one from a folder.
void TellLibrary(const std::string& folder) {
   const std::string path = PathOf(FindLoadedModule(kCryptoFile));
   std::string wanted, used;
   if (GetRealPath(folder, wanted) && GetRealPath(std::string(ParentPath(path)), used) &&
       JoinPath(used, "").starts_with(JoinPath(wanted, ""))) {
      Log("lib/ssl: The crypto library in use is %s\n", path.c_str());
   } else {
      Warning("lib/ssl: The crypto library in use is %s, not one from %s\n", path.c_str(),
              folder.c_str());
   }
}

void Bind(const char* libdir) TARVEX_REQUIRES(bindingMutex) {
   const bool hasOtherUsers = FindLoadedModule(kCryptoFile) != nullptr;
   SSLLibraries libraries;
   if (!SSLOpenLibraries(libdir, libraries)) {
      Panic("%s: Failed to load OpenSSL libraries. libdir is %s\n", "SSLLoadSharedLibraries",
            libdir ? libdir : "(null)");
   }
   // Must come before any other call: the library's own clean-up at the end of the process would
   // free what threads amid a handshake still use.
   Resolve<decltype(OPENSSL_init_crypto)>(libraries.crypto, "OPENSSL_init_crypto")(
         OPENSSL_INIT_NO_ATEXIT, nullptr);
   // They may have come before, and have the clean-up registered. Without them nothing that the
   // host has registered is passed over.
   if (hasOtherUsers) {
      StayFirstAtExit();
   }
   // Others wait meanwhile: nobody computes without FIPS mode.
   BindFunctions(libraries, true);
   if (fipsWanted) {
      EnableFips();
   }
   BindFunctions(libraries, false);
   bound.store(true, std::memory_order_release);
}

}  // namespace

void SSLLoadSharedLibraries(const char* libdir) {
   const MutexLock lock(bindingMutex);
   const std::string folder = libdir ? libdir : LibraryFolder();
   if (!bound.load(std::memory_order_relaxed)) {
      Bind(folder.empty() ? nullptr : folder.c_str());
   }
   if (!folder.empty()) {
      TellLibrary(folder);
   }
}

void SSLSetLibraryFolder(const std::string& libdir) {
   const MutexLock lock(bindingMutex);
   LibraryFolder() = libdir;
   if (!libdir.empty() && bound.load(std::memory_order_relaxed)) {
      TellLibrary(libdir);
   }
}

void SSL_RequestFIPSMode() {
   const MutexLock lock(bindingMutex);
   if (!std::exchange(fipsWanted, true) && bound.load(std::memory_order_relaxed)) {
      EnableFips();
   }
}

bool SSL_IsFIPSModeOn() {
   return SSLAreLibrariesLoaded() && EVP_default_properties_is_fips_enabled(nullptr) == 1;
}

bool SSLAreLibrariesLoaded() {
   return bound.load(std::memory_order_acquire);
}

void* TarvexCryptoBindSlot(void** slot) {
   if (!SSLAreLibrariesLoaded()) {
      SSLLoadSharedLibraries(nullptr);
   }
   void* function = std::atomic_ref(*slot).load(std::memory_order_relaxed);
   if (!function) {
      Panic("SSL wrapper: invoked uninitialized function %s!\n",
            kCryptoFunctions[slot - TarvexCryptoSlots].name);
   }
   return function;
}

bool SSLOpenLibraries(const char* libdir, SSLLibraries& libraries) {
   if (FindLoadedLibraries(libraries)) {
      return true;
   }
   Module self;
   if (FindModule(kCryptoFunctions, self) && IsAbsolutePath(self.path) &&
       SSLOpenLibrariesDerived(std::string(self.path), libraries)) {
      return true;
   }
   if (SSLOpenLibrariesDerived(GetProgramPath(), libraries)) {
      return true;
   }
   if (libdir) {
      const std::string lib = JoinPath(libdir, "lib");
      const auto inOwnFolder = [&](const char* file, const char* suffix) {
         return JoinPath(JoinPath(lib, std::string(file) + suffix), file);
      };
      for (const char* suffix : {"-x86-64", ""}) {
         if (SSLOpenLibrariesFromPaths(inOwnFolder(kCryptoFile, suffix),
                                       inOwnFolder(kTlsFile, suffix), libraries)) {
            return true;
         }
      }
      for (const std::string& folder : {lib, std::string(libdir)}) {
         if (SSLOpenLibrariesFromPaths(JoinPath(folder, kCryptoFile), JoinPath(folder, kTlsFile),
                                       libraries)) {
            return true;
         }
      }
   }
   return SSLOpenLibrariesFromPaths(kCryptoFile, kTlsFile, libraries);
}

bool SSLOpenLibrariesDerived(const std::string& path, SSLLibraries& libraries) {
   const std::string_view folder = ParentPath(path);
   if (folder.empty()) {
      Warning("%s: Valid path not specified (%s).\n", __func__, path.c_str());
      return false;
   }
   return SSLOpenLibrariesFromPaths(JoinPath(folder, kCryptoFile), JoinPath(folder, kTlsFile),
                                    libraries);
}

bool SSLOpenLibrariesFromPaths(const std::string& crypto, const std::string& tls,
                               SSLLibraries& libraries) {
   libraries = {};
   // A bare name is the system's loader's to find, in its own folders.
   for (const std::string& path : {crypto, tls}) {
      FileStatus status;
      if (!ParentPath(path).empty() &&
          (!GetFileStatus(path, status) ||
           !W32Util_IsDirectorySafe(std::string(ParentPath(path)).c_str()))) {
         return false;
      }
   }
   // In this order, or the TLS file would bring a crypto library of its own.
   std::string failure;
   libraries.crypto = LoadModule(crypto, failure);
   if (libraries.crypto) {
      libraries.tls = LoadModule(tls, failure);
   }
   if (libraries.tls && Version(libraries.crypto) >= kMinimumVersion) {
      return true;
   }
   if (!failure.empty()) {
      Warning("%s: %s\n", __func__, failure.c_str());
   }
   for (void* module : {libraries.tls, libraries.crypto}) {
      if (module) {
         UnloadModule(module);
      }
   }
   libraries = {};
   return false;
}
