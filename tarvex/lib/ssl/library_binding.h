#pragma once

#include <string>

// How this library comes to the crypto library. It never links it: the first call of any of its
// functions, from any thread, loads the two files and binds them all, for the life of the process.

// Binds now, with a folder to look in before the system's own; null for the one that was set. A
// library bound earlier stays. Warns when the one in use did not come from the folder, and ends the
// process when no usable pair is found.
void SSLLoadSharedLibraries(const char* libdir);

// Whether that has happened.
bool SSLAreLibrariesLoaded();

// Called when it does, if the library was in the process already. The application defines it: its
// own end of the process then comes before all that has been registered for that so far.
void StayFirstAtExit();

// The folder for whoever comes first. Warns when the library came from another one already.
void SSLSetLibraryFolder(const std::string& libdir);

// Allows only what FIPS 140 does: from now on, or from the first call of the crypto library on.
// Ends the process when that library cannot do it.
void SSL_RequestFIPSMode();
bool SSL_IsFIPSModeOn();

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
