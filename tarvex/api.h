#pragma once

// Marks what host programs may call; everything else stays inside the shared library.
#define TARVEX_API __attribute__((visibility("default")))
