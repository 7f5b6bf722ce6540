/*
 * Sets up a folder with certificates, a configuration and a database, starts slapd on it and
 * returns once the port takes connections. The database is filled by slapadd before the server
 * opens it. Clients reach the server by Uri, or by the defaults of libldap, which
 * BecomeTheMachinesOwn and Trust change for the whole process. The destructor takes these defaults
 * back and kills the server.
 */
#pragma once

#include <gtest/gtest.h>
#include <ldap.h>
#include <netinet/in.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "tarvex/testing/certificates.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/wait_until.h"

// A directory server (slapd) on a port of its own that looks like a domain controller of the domain
// dc=corp,dc=test, and gives at most 500 entries at a time. Who logs on as kUser needs TLS. Its
// files are in a folder, with certificates of the authorities "ours" and "foreign".
class Slapd {
public:
   static constexpr char kBase[] = "dc=corp,dc=test";
   static constexpr char kUser[] = "cn=reader,dc=corp,dc=test";
   static constexpr char kPassword[] = "s3cret";

   // `entries` is LDIF.
   Slapd(const std::string& folder, const std::string& entries, const std::string& issuer = "ours")
         : _folder(folder), _port(std::to_string(FindFreePort())) {
      // Both authorities are there whichever one signs, so a test can trust the wrong one: with
      // `issuer` "foreign" and Trust("ours"), a client that checks the certificate refuses the
      // server.
      for (const char* const authority : {"ours", "foreign"}) {
         MakeCertificate(folder, authority,
                         {.subject = std::string("/CN=") + authority, .authority = true});
      }
      // The address in the certificate is the one in Uri, as clients compare the two.
      MakeCertificate(folder, "server",
                      {.issuer = issuer, .extensions = {"subjectAltName=IP:127.0.0.1"}});
      std::filesystem::create_directory(folder + "/data");
      // The stream is a temporary: it is closed at the end of the statement, so the file is
      // complete when slapadd reads it. simple_bind=64 is what refuses a password without
      // encryption, and size.prtotal lets a search in pages go past 500 entries in total.
      std::ofstream(folder + "/slapd.conf")
            << kSchema << "pidfile " << folder << "/pid\n"
            << "TLSCertificateFile " << folder << "/server.crt\n"
            << "TLSCertificateKeyFile " << folder << "/server.key\n"
            << "security simple_bind=64\n"
            << "database mdb\nmaxsize 16777216\n"
            << "suffix " << kBase << "\nrootdn " << kUser << "\nrootpw " << kPassword
            << "\ndirectory " << folder << "/data\n"
            << "limits * size=500 size.prtotal=unlimited\n";
      // The base comes first because entries below it need their parent. It ends with the empty
      // line that parts LDIF records, so `entries` can start with its own "dn:".
      std::ofstream(folder + "/entries")
            << "dn: " << kBase << "\nobjectClass: dcObject\nobjectClass: organization\n"
            << "dc: corp\no: corp\n\n"
            << entries;
      EXPECT_EQ(system(("/usr/sbin/slapadd -q -f " + folder + "/slapd.conf -l " + folder +
                        "/entries >" + folder + "/slapadd.log 2>&1")
                             .c_str()),
                0)
            << std::ifstream(folder + "/slapadd.log").rdbuf();
      // These strings have names because `words` points into them until the process is started.
      const std::string configuration = folder + "/slapd.conf";
      const std::string uri = Uri();
      // With -d, even at level 0, slapd stays in the foreground. Otherwise it would fork, and
      // _process would be a parent that has ended, not the server to kill.
      const char* const words[] = {
            "slapd", "-d", "0", "-h", uri.c_str(), "-f", configuration.c_str(), nullptr};
      EXPECT_EQ(posix_spawn(&_process, "/usr/sbin/slapd", nullptr, nullptr,
                            const_cast<char**>(words), environ),
                0);
      // A successful spawn only means that the process exists; it may not listen yet.
      EXPECT_TRUE(WaitUntil([&] { return CanConnect(); }));
   }
   ~Slapd() {
      // These are defaults of the process, not of a connection. Left as they are, they would lead
      // later tests to a dead server and to a certificate in this folder.
      for (const int option : {LDAP_OPT_URI, LDAP_OPT_DEFBASE, LDAP_OPT_X_TLS_CACERTFILE}) {
         ldap_set_option(nullptr, option, nullptr);
      }
      if (_process > 0) {  // 0 would be this test and whoever runs it
         kill(_process, SIGKILL);
         waitpid(_process, nullptr, 0);
      }
   }
   // A copy's destructor would kill the same process a second time.
   Slapd(const Slapd&) = delete;

   std::string Uri() const { return "ldap://127.0.0.1:" + _port; }

   // Takes the place of what ldap.conf says, for the whole process and the server's lifetime.
   void BecomeTheMachinesOwn() const {
      ldap_set_option(nullptr, LDAP_OPT_URI, Uri().c_str());
      ldap_set_option(nullptr, LDAP_OPT_DEFBASE, kBase);
      Trust("ours");
   }
   void Trust(const std::string& authority) const {
      ldap_set_option(nullptr, LDAP_OPT_X_TLS_CACERTFILE,
                      (_folder + "/" + authority + ".crt").c_str());
   }

private:
   bool CanConnect() const {
      // Each try takes a new socket, since one whose connect has failed is not to be used again.
      // Only TCP is tried, no LDAP.
      const int probe = socket(AF_INET, SOCK_STREAM, 0);
      sockaddr_in address{};
      address.sin_family = AF_INET;
      address.sin_port = htons(std::stoi(_port));
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      const int result = connect(probe, reinterpret_cast<sockaddr*>(&address), sizeof address);
      close(probe);
      return result == 0;
   }

   // Adds what core.schema lacks of a domain controller's attributes and classes; attributes stand
   // before the classes that name them. flatName and trustPartner are two names of one attribute,
   // so a search for either finds the value of both.
   static constexpr char kSchema[] = R"(include /etc/ldap/schema/core.schema
modulepath /usr/lib/ldap
moduleload back_mdb
attributetype ( 1.3.6.1.4.1.32473.1.1 NAME 'sAMAccountName'
   EQUALITY caseIgnoreMatch SUBSTR caseIgnoreSubstringsMatch SYNTAX 1.3.6.1.4.1.1466.115.121.1.15 )
attributetype ( 1.3.6.1.4.1.32473.1.2 NAME 'displayName'
   EQUALITY caseIgnoreMatch SUBSTR caseIgnoreSubstringsMatch SYNTAX 1.3.6.1.4.1.1466.115.121.1.15 )
attributetype ( 1.3.6.1.4.1.32473.1.3 NAME 'objectCategory'
   EQUALITY caseIgnoreMatch SYNTAX 1.3.6.1.4.1.1466.115.121.1.15 )
attributetype ( 1.3.6.1.4.1.32473.1.4 NAME 'groupType'
   EQUALITY integerMatch SYNTAX 1.3.6.1.4.1.1466.115.121.1.27 )
attributetype ( 1.3.6.1.4.1.32473.1.5 NAME ( 'flatName' 'trustPartner' )
   EQUALITY caseIgnoreMatch SYNTAX 1.3.6.1.4.1.1466.115.121.1.15 )
objectclass ( 1.3.6.1.4.1.32473.2.1 NAME 'user' SUP top STRUCTURAL
   MUST ( cn $ sAMAccountName $ objectCategory ) MAY ( displayName $ description ) )
objectclass ( 1.3.6.1.4.1.32473.2.2 NAME 'group' SUP top STRUCTURAL
   MUST ( cn $ sAMAccountName $ objectCategory $ groupType ) MAY description )
objectclass ( 1.3.6.1.4.1.32473.2.3 NAME 'trustedDomain' SUP top STRUCTURAL
   MUST ( cn $ flatName ) )
)";

   const std::string _folder;
   const std::string _port;
   pid_t _process = 0;
};
