#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

// For tests: one end of a TCP connection on this host, which sees every byte. A peer that is silent
// for a minute counts as gone.
class RawConnection {
public:
   // `from` is the last byte of its own address.
   explicit RawConnection(int port, int from = 1)
         : _socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      sockaddr_in address{};
      address.sin_family = AF_INET;
      if (from != 1) {
         address.sin_addr.s_addr = htonl(INADDR_LOOPBACK - 1 + from);
         EXPECT_EQ(0, bind(_socket, reinterpret_cast<sockaddr*>(&address), sizeof address));
      }
      address.sin_port = htons(port);
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      EXPECT_EQ(0, connect(_socket, reinterpret_cast<sockaddr*>(&address), sizeof address));
      SetOptions();
   }
   RawConnection(RawConnection&& other) noexcept : _socket(std::exchange(other._socket, -1)) {}
   ~RawConnection() { Close(); }

   void Send(std::string_view text) {
      EXPECT_EQ(text.size(), send(_socket, text.data(), text.size(), MSG_NOSIGNAL));
   }

   // Until the end of the connection.
   std::string ReadAll() {
      std::string text;
      char buffer[65536];
      for (ssize_t count; (count = read(_socket, buffer, sizeof buffer)) != 0;) {
         if (count < 0) {
            return text + " RESET";
         }
         text.append(buffer, static_cast<size_t>(count));
      }
      return text;
   }

   // As much, or less at the end of the connection.
   std::string Read(size_t length) {
      std::string text(length, '\0');
      const ssize_t count = recv(_socket, text.data(), length, MSG_WAITALL);
      text.resize(static_cast<size_t>(std::max<ssize_t>(count, 0)));
      return text;
   }

   // Until the text has come.
   std::string ReadUntil(std::string_view end) {
      std::string text;
      for (char c; !text.ends_with(end) && read(_socket, &c, 1) == 1;) {
         text += c;
      }
      return text;
   }

   void Close() {
      if (_socket != -1) {
         close(std::exchange(_socket, -1));
      }
   }

   int GetSocket() const { return _socket; }

private:
   friend class RawListener;

   RawConnection() = default;

   void SetOptions() {
      const int on = 1;
      setsockopt(_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      const timeval limit{60, 0};
      setsockopt(_socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
   }

   int _socket = -1;
};

// Listens on a port of its own.
class RawListener {
public:
   RawListener() : _socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      sockaddr_in address{};
      address.sin_family = AF_INET;
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      socklen_t length = sizeof address;
      EXPECT_EQ(0, bind(_socket, reinterpret_cast<sockaddr*>(&address), length));
      EXPECT_EQ(0, getsockname(_socket, reinterpret_cast<sockaddr*>(&address), &length));
      EXPECT_EQ(0, listen(_socket, 128));
      _port = ntohs(address.sin_port);
   }
   RawListener(const RawListener&) = delete;
   ~RawListener() { close(_socket); }

   int GetPort() const { return _port; }
   int GetSocket() const { return _socket; }

   RawConnection Accept() {
      RawConnection connection;
      connection._socket = accept4(_socket, nullptr, nullptr, SOCK_CLOEXEC);
      connection.SetOptions();
      return connection;
   }
   // Whether a connection waits to be accepted.
   bool HasCaller() {
      pollfd listener{_socket, POLLIN, 0};
      return poll(&listener, 1, 0) > 0;
   }

private:
   const int _socket;
   int _port = 0;
};
