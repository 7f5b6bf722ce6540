#pragma once

namespace Tarvex::Service {

// For the thread that ends a panicking process, whose threads do not wait for each other to log:
// lets the others finish what they are writing, within a second, and begin nothing more.
void FinishLogInPanic();

}  // namespace Tarvex::Service
