#pragma once

namespace Tarvex::Service {

// Watches for a process that ends through main's return or exit(): whether to warn about it, and
// whether to end at once with code 0 instead of destroying what pool threads still use.
void SetExitPolicy(bool alert, bool quickExit);  // shutdown.cpp

}  // namespace Tarvex::Service
