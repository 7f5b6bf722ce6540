/*
 * Listens on a loopback port that the kernel picks and hands each accepted connection to the
 * script. The constructor has the port ready before it starts the accepting thread, which alone
 * adds to the list of connections. A script takes requests with ReadHead and replies with Send or
 * Answer. When it returns, the connection is shut down and what the client still sends is thrown
 * away. The destructor ends the accepting thread first and only then goes through the list.
 */
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

// For tests: a server whose connections do what a function says, each on a thread of its own.
class ScriptedServer {
public:
   class Connection {
   public:
      explicit Connection(int socket) : _socket(socket) {}
      Connection(const Connection&) = delete;
      ~Connection() { close(_socket); }

      // The next request up to its empty line; empty when the client has closed.
      std::string ReadHead() {
         size_t end;
         // What came after the empty line stays in _input for the next call. From "GET /
         // HTTP/1.1\r\n\r\nGET" the head is the first 14 + 4 = 18 bytes, and "GET" begins the next
         // one. A request's body would be taken for the start of a head too.
         while ((end = _input.find("\r\n\r\n")) == std::string::npos) {
            char buffer[4096];
            const ssize_t count = recv(_socket, buffer, sizeof buffer, 0);
            if (count <= 0) {
               return "";
            }
            _input.append(buffer, count);
         }
         std::string head = _input.substr(0, end + 4);
         _input.erase(0, end + 4);
         return head;
      }
      bool Send(std::string_view text) {
         while (!text.empty()) {
            // The kernel may take only a part, so the rest is sent again. Without MSG_NOSIGNAL a
            // client that has gone would end the whole test with SIGPIPE.
            const ssize_t count = send(_socket, text.data(), text.size(), MSG_NOSIGNAL);
            if (count <= 0) {
               return false;
            }
            text.remove_prefix(count);
         }
         return true;
      }
      void Answer(std::string_view body = "ok") {
         Send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
              std::string(body));
      }
      // Wakes a thread that waits in recv, but leaves the descriptor open: its number cannot go to
      // another socket while that thread still uses it.
      void Close() { shutdown(_socket, SHUT_RDWR); }
      int GetSocket() const { return _socket; }

   private:
      const int _socket;
      std::string _input;
   };

   // Gets the connection and its number, from 1.
   using Script = std::function<void(Connection&, int)>;

   explicit ScriptedServer(Script script)
         : _script(std::move(script)), _listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
      sockaddr_in address{};
      address.sin_family = AF_INET;
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      socklen_t length = sizeof address;
      // The port is still 0 here, so the kernel chooses one, and getsockname tells which.
      bind(_listener, reinterpret_cast<sockaddr*>(&address), length);
      getsockname(_listener, reinterpret_cast<sockaddr*>(&address), &length);
      _port = ntohs(address.sin_port);
      listen(_listener, 128);
      _acceptor = std::thread([this] { Accept(); });
   }
   ~ScriptedServer() {
      // Makes the waiting accept4 fail, which ends the loop in Accept.
      shutdown(_listener, SHUT_RDWR);
      _acceptor.join();
      close(_listener);
      for (Served& served : _served) {
         served.connection.Close();
         served.thread.join();
      }
   }

   int GetPort() const { return _port; }
   int GetAccepted() const { return _accepted; }

private:
   struct Served {
      explicit Served(int socket) : connection(socket) {}
      Connection connection;
      std::thread thread;
   };

   void Accept() {
      for (int socket; (socket = accept4(_listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
         const int on = 1;
         setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
         // A list, because the thread keeps a reference to its entry while others are added.
         Served& served = _served.emplace_back(socket);
         served.thread = std::thread([this, &served, number = ++_accepted] {
            _script(served.connection, number);
            served.connection.Close();
            // Unread, it would keep a client waiting that writes on.
            char buffer[4096];
            while (recv(served.connection.GetSocket(), buffer, sizeof buffer, 0) > 0) {
            }
         });
      }
   }

   const Script _script;
   const int _listener;
   int _port = 0;
   std::atomic<int> _accepted{0};
   std::list<Served> _served;  // of the accepting thread until it has ended
   std::thread _acceptor;
};
