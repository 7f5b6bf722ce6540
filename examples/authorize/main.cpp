// Answers who may do what in an inventory of services. Usage: authorize FILE, then commands from
// standard input, each answered with a line:
//
//    login SESSION USER PASSWORD       check SESSION ENTITY PRIVILEGE
//    connect SESSION USER              grant ENTITY PRINCIPAL ROLE [propagate]
//    disconnect SESSION                revoke ENTITY PRINCIPAL
//    roles ENTITY                      move ENTITY PARENT
//    search TEXT                       validate

#include <iostream>

#include "commands.h"

int main(int argc, char** argv) {
   if (argc != 2) {
      std::cerr << "Usage: authorize FILE\n";
      return 2;
   }
   Tarvex::Service::GetDefaultLoggerSafe()->SetLevel(Tarvex::Service::Logger::kNone);
   try {
      const auto directory = Tarvex::MakeRef<Tarvex::Authorize::UserDirectoryWindows>();
      directory->Init(false, false, "", "");
      Commands commands(Tarvex::MakeRef<Inventory>(argv[1]), directory);
      for (std::string line; std::getline(std::cin, line);) {
         std::cout << commands.Run(line) << std::endl;
      }
   } catch (const std::exception& exception) {
      std::cerr << argv[1] << ": " << exception.what() << '\n';
      return 1;
   }
   return 0;
}
