#pragma once

#include <openssl/crypto.h>

#include <string>

// Overwrites a text that held a secret when the scope ends. The text must have had its full room
// from the start: what it outgrew is not overwritten.
class SecretWiper {
public:
   explicit SecretWiper(std::string& text) : _text(text) {}
   ~SecretWiper() { OPENSSL_cleanse(_text.data(), _text.capacity()); }
   SecretWiper(const SecretWiper&) = delete;
   SecretWiper& operator=(const SecretWiper&) = delete;

private:
   std::string& _text;
};
