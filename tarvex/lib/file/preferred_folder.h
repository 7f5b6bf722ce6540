#pragma once

// The folder that the user's preferences name for temporary files, as a new text; null without one.
// The preferences, which are files themselves, define it.
char* File_PreferredTmpDir();
