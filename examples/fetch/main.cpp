// Fetches a URL, once or many times.
// Usage: fetch [-X METHOD] [-d FILE] [-n TIMES] [-j PARALLEL] [-w PAUSE] [-m TIMEOUT]
//              [--proxy HOST:PORT] [--ca FILE] URL
// PAUSE, between the requests of one thread, and TIMEOUT are in seconds. Bodies go to standard
// output, whatever the status; failures to standard error, and the exit code is 1 then.

#include <getopt.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/tarvex.h"

using namespace Tarvex;

namespace {

// Takes the whole text or nothing: "0.5" passes, while "5s" and "-1" throw. strtod leaves end at
// the first character it couldn't use, or at the start when it found no number.
double ToNumber(const char* text) {
   char* end;
   const double number = strtod(text, &end);
   if (end == text || *end || number < 0) {
      throw InvalidArgumentException(std::string("Not a number: ") + text);
   }
   return number;
}

struct Options {
   std::string method;
   std::string file;
   std::string proxy;
   std::string authorities;
   std::string url;
   int times = 1;
   int parallel = 1;
   double pause = 0;
   // Negative means no limit. The command line can't give it, since ToNumber refuses negative
   // numbers.
   double timeout = -1;
};

Options ReadOptions(int argc, char** argv) {
   // Long options come back as 'p' and 'c'. These aren't in the short list below, so -p and -c
   // themselves end in the default case.
   const option names[] = {
         {"proxy", required_argument, nullptr, 'p'}, {"ca", required_argument, nullptr, 'c'}, {}};
   Options options;
   for (int name; (name = getopt_long(argc, argv, "X:d:n:j:w:m:", names, nullptr)) != -1;) {
      switch (name) {
         case 'X':
            options.method = optarg;
            break;
         case 'd':
            options.file = optarg;
            break;
         case 'n':
            options.times = static_cast<int>(ToNumber(optarg));
            break;
         case 'j':
            options.parallel = static_cast<int>(ToNumber(optarg));
            break;
         case 'w':
            options.pause = ToNumber(optarg);
            break;
         case 'm':
            options.timeout = ToNumber(optarg);
            break;
         case 'p':
            options.proxy = optarg;
            break;
         case 'c':
            options.authorities = optarg;
            break;
         default:
            throw InvalidArgumentException();
      }
   }
   // getopt_long leaves optind at the first argument that is no option, so exactly one must
   // remain.
   if (optind + 1 != argc) {
      throw InvalidArgumentException("One URL, please");
   }
   options.url = argv[optind];
   if (options.method.empty()) {
      options.method = options.file.empty() ? "GET" : "POST";
   }
   return options;
}

// How to reach the server of the URL.
Ref<Http::ConnectionSpec> MakeSpec(const Options& options, std::string& path) {
   bool secure = false;
   std::string host;
   int port = 0;
   Http::ParseHttpURL(options.url, secure, host, port, path);
   Ref<Http::ConnectionSpec> spec;
   // The specification is built in layers, each wrapping the one before: TCP to the server, or TCP
   // to the proxy with a tunnel through it, and then TLS if the URL asks for it. TLS must come
   // last, so that it is spoken with the server and not with the proxy.
   Http::CreateTCPConnectionSpec(host, port, false, spec);
   if (!options.proxy.empty()) {
      // The last colon divides host and port: "proxy:3128" gives "proxy" and 3128.
      const size_t colon = options.proxy.rfind(':');
      Http::CreateTCPConnectionSpec(options.proxy.substr(0, colon),
                                    atoi(options.proxy.substr(colon + 1).c_str()), false, spec);
      const std::string target = Http::FormatURIHostName(host) + ":" + std::to_string(port);
      Http::CreateTunneledConnectionSpec(spec.Get(), host, target, spec);
   }
   if (secure) {
      Ssl::InitSSL("");
      Ref<Crypto::KeyStore> identity;
      Crypto::CreateKeyStore(nullptr, nullptr, {}, identity);
      Ref<Ssl::SSLContext> context;
      Ssl::CreateSSLContext(identity.Get(), false, context);
      context->LoadVerifyLocations(options.authorities, "");
      Http::CreateSSLConnectionSpec(spec.Get(), context.Get(), host, "", spec);
   }
   return spec;
}

// Fetches one URL from several threads. They share the agent, and the path and body, which don't
// change once the constructor is done. The count and the failure flag are atomic, and a mutex
// guards standard output.
class Fetcher {
public:
   explicit Fetcher(const Options& options) : _options(options), _left(options.times) {
      Http::CreateHttpUserAgent(MakeSpec(options, _path).Get(), _agent);
      // The index found here is later cast to HttpMethod, so the names must stand in the order of
      // that enumeration. The bound is checked right after the increment, before the next name is
      // read.
      while (Http::httpMethodNames[_method] != options.method) {
         if (++_method == std::size(Http::httpMethodNames)) {
            throw InvalidArgumentException("Unknown method " + options.method);
         }
      }
      if (!options.file.empty()) {
         std::ifstream file(options.file, std::ios::binary);
         if (!file) {
            throw FileIOException(options.file, "Cannot read");
         }
         _body.assign(std::istreambuf_iterator<char>(file), {});
      }
   }

   // Until all is fetched. Answers whether nothing failed.
   bool Run() {
      std::vector<std::thread> threads;
      for (int i = 0; i < _options.parallel; ++i) {
         threads.emplace_back([this] {
            // Reading the old value and counting down is one atomic step, so two threads can't
            // take the same fetch. With 3 fetches and 2 threads, the values 3, 2 and 1 lead to a
            // fetch, and 0 and -1 end one thread each.
            while (_left-- > 0) {
               FetchOne();
               std::this_thread::sleep_for(std::chrono::duration<double>(_options.pause));
            }
         });
      }
      for (std::thread& thread : threads) {
         thread.join();
      }
      return !_failed;
   }

private:
   void FetchOne() {
      // An exception that left the thread would end the program, so a failure is noted here and
      // the thread goes on to the next fetch.
      try {
         Ref<Http::ClientRequest> request;
         Http::CreateHttpRequest(static_cast<Http::HttpMethod>(_method), _path, request);
         if (!_body.empty()) {
            request->Write(_body.data(), static_cast<int32_t>(_body.size()));
         }
         Ref<Http::PendingRequestItem> item;
         _agent->AsyncSendRequest(request.Get(), nullptr, item);
         Ref<Http::ClientResponse> response;
         // Seconds become microseconds: 1.5 gives 1500000. The default of -1 gives -1000000, which
         // is passed on as -1.
         const auto limit = static_cast<int64_t>(_options.timeout * 1e6);
         _agent->TimedWaitForResponse(item.Get(), limit < 0 ? -1 : limit, response);
         Print(response.Get());
         response->Close();
      } catch (const std::exception& error) {
         fprintf(stderr, "%s\n", error.what());
         _failed = true;
      }
   }

   // Whole bodies, one behind the other.
   void Print(Http::ClientResponse* response) {
      // Held for the whole body, so other threads wait to print even while this one is still
      // reading.
      const std::lock_guard lock(_output);
      char buffer[65536];
      // A negative count ends the body here, while 0 just reads on.
      for (int32_t count; (count = response->Read(buffer, sizeof buffer)) >= 0;) {
         if (fwrite(buffer, 1, count, stdout) != static_cast<size_t>(count)) {
            throw IOException("Cannot write to standard output");
         }
      }
   }

   const Options& _options;
   std::string _path;
   size_t _method = 0;
   std::string _body;
   Ref<Http::UserAgent> _agent;
   std::atomic<int> _left;
   std::atomic<bool> _failed{false};
   std::mutex _output;
};

}  // namespace

int main(int argc, char** argv) {
   bool succeeded = false;
   try {
      const Options options = ReadOptions(argc, argv);
      Ref<Service::Config> config;
      Ref<Service::Config::View> settings;
      Service::CreateScratchConfig(config);
      config->GetRootView(settings);
      settings->Set("log/outputToConsole", false);  // standard output is for bodies
      settings->Set("log/outputToFiles", false);
      Service::InitApp(config.Get());
      succeeded = Fetcher(options).Run();
   } catch (const std::exception& error) {
      fprintf(stderr, "%s\n", error.what());
   }
   // Standard output is buffered, so a failed write may show only now and must still change the
   // exit code.
   if (fflush(stdout) != 0) {
      fprintf(stderr, "Cannot write to standard output\n");
      succeeded = false;
   }
   System::QuickExit(succeeded ? 0 : 1);
}
