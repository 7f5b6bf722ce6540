#pragma once

#include <string>

// How this library comes to the crypto library. It never links it: the first call of any of its
// functions, from any thread, loads the two files and binds them all, for the life of the process.

// Binds now, with a folder to look in before the system's own. A library bound earlier stays, and
// is logged when a folder is given that it did not come from. Ends the process when no usable pair
// is found.
void SSLLoadSharedLibraries(const char* libdir);

// Whether that has happened.
bool SSLAreLibrariesLoaded();

// The two loaded files.
struct SSLLibraries {
   void* crypto = nullptr;
   void* tls = nullptr;
};

// Looks for them in the process, beside this library, beside the program, below `libdir` (may be
// null) and last where the system has its libraries. Folders that others may write are passed over.
bool SSLOpenLibraries(const char* libdir, SSLLibraries& libraries);

// The pair in the folder that holds the given file.
bool SSLOpenLibrariesDerived(const std::string& path, SSLLibraries& libraries);

// False, with both unloaded again, for a pair that is incomplete or too old.
bool SSLOpenLibrariesFromPaths(const std::string& crypto, const std::string& tls,
                               SSLLibraries& libraries);
