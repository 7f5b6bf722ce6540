#pragma once

#include <cstring>
#include <string>

// Overwrites a text that held a secret when the scope ends. The text must have had its full room
// from the start: what it outgrew is not overwritten.
class SecretWiper {
public:
   explicit SecretWiper(std::string& text) : _text(text) {}
   ~SecretWiper() { explicit_bzero(_text.data(), _text.capacity()); }
   SecretWiper(const SecretWiper&) = delete;
   SecretWiper& operator=(const SecretWiper&) = delete;

private:
   std::string& _text;
};
