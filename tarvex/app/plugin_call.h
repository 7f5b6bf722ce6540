#pragma once

#include <functional>
#include <string>

namespace Tarvex::Service {

// Calls a plugin to do `step`, as in "start". It may take as long as it likes: every ten seconds
// the log says for whom the process waits. When it throws, the log names plugin and step, and the
// exception goes on.
void CallPlugin(const std::string& name, const char* step, const std::function<void()>& call);

}  // namespace Tarvex::Service
