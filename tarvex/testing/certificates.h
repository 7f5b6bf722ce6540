#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

// What a certificate is made of. Without an issuer it signs itself.
struct CertificateRequest {
   std::string subject = "/CN=localhost";
   std::string issuer = {};  // the name of one made before
   // As openssl writes them: "subjectAltName=DNS:a.test,IP:127.0.0.1",
   // "extendedKeyUsage=serverAuth".
   std::vector<std::string> extensions = {};
   std::string key = "ec -pkeyopt ec_paramgen_curve:P-256";  // or "rsa:2048"
   int days = 30;                                            // negative: it has expired
   bool authority = false;
};

// Makes certificates with the openssl program: NAME.crt and NAME.key in the folder, both PEM.
inline void MakeCertificate(const std::string& folder, const std::string& name,
                            const CertificateRequest& request = {}) {
   const std::string path = folder + "/" + name;
   std::ofstream extensions(path + ".ext");
   extensions << "[req]\ndistinguished_name=none\n[none]\n[extensions]\nbasicConstraints="
              << (request.authority ? "critical,CA:TRUE" : "CA:FALSE") << '\n';
   for (const std::string& extension : request.extensions) {
      extensions << extension << '\n';
   }
   extensions.close();
   const std::string issuer = folder + "/" + request.issuer;
   const std::string command =
         "{ openssl req -utf8 -new -nodes -newkey " + request.key + " -config " + path +
         ".ext -subj '" + request.subject + "' -keyout " + path + ".key -out " + path +
         ".csr && openssl x509 -req " + "-in " + path + ".csr -days " +
         std::to_string(request.days) + " -extfile " + path + ".ext -extensions extensions -out " +
         path + ".crt " +
         (request.issuer.empty()
                ? "-signkey " + path + ".key"
                : "-CA " + issuer + ".crt -CAkey " + issuer + ".key " + "-CAcreateserial") +
         "; } >" + path + ".log 2>&1";
   ASSERT_EQ(system(command.c_str()), 0) << std::ifstream(path + ".log").rdbuf();
}

// Makes `store` a folder of trusted authorities, as SSL_CERT_DIR names one, that holds this one.
inline void TrustCertificate(const std::string& store, const std::string& certificate) {
   std::filesystem::create_directories(store);
   std::filesystem::copy_file(certificate,
                              store + "/" + std::filesystem::path(certificate).filename().string(),
                              std::filesystem::copy_options::overwrite_existing);
   ASSERT_EQ(system(("openssl rehash " + store + " >/dev/null 2>&1").c_str()), 0);
}

// Writes a list of the certificates that an authority, made before, has revoked: PEM, in the
// folder. Dates are as in 20260101000000Z, extensions as openssl's configuration has them.
inline void MakeRevocationList(const std::string& folder, const std::string& name,
                               const std::string& authority,
                               const std::vector<std::string>& revoked = {},
                               const std::string& begin = "20200101000000Z",
                               const std::string& end = "20990101000000Z",
                               const std::string& extensions = "") {
   const std::string path = folder + "/" + name;
   std::ofstream(path + ".db");
   std::ofstream(path + ".cnf") << "[ca]\ndefault_ca=own\n[own]\ndatabase=" << path
                                << ".db\ndefault_md=sha256\ncrl_extensions=more\n[more]\n"
                                << extensions << '\n';
   const std::string issuer = folder + "/" + authority;
   const std::string program = "openssl ca -config " + path + ".cnf -cert " + issuer +
                               ".crt -keyfile " + issuer + ".key ";
   std::string command = "{ ";
   for (const std::string& certificate : revoked) {
      command += program + "-revoke " + folder + "/" + certificate + ".crt && ";
   }
   command += program + "-gencrl -crl_lastupdate " + begin + " -crl_nextupdate " + end + " -out " +
              path + "; } >" + path + ".log 2>&1";
   ASSERT_EQ(system(command.c_str()), 0) << std::ifstream(path + ".log").rdbuf();
}
