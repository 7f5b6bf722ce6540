/*
 * Checks how connection specs stack up: a tunnel or TLS layer lies on a TCP spec, and what a layer
 * does not set itself shows through from the one beneath. A named pipe spec stands alone.
 */
#include "tarvex/http/client/connection_spec.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Http;

TEST(ConnectionSpec, LayersSpeakForTheirBase) {
   Ref<ConnectionSpec> base;
   CreateTCPConnectionSpec(" ::1", 443, true, base);
   // The name keeps its leading blank, while the header drops it and puts the IPv6 address in
   // brackets: " ::1" with port 443 gives "[::1]:443".
   EXPECT_EQ(base->GetHostName(), " ::1");
   EXPECT_EQ(base->GetHostHeader(), "[::1]:443");
   EXPECT_TRUE(base->ToString().starts_with("<cs p:"));
   EXPECT_TRUE(base->ToString().ends_with(", TCP:[::1]:443>"));

   Ref<ConnectionSpec> tunnel;
   CreateTunneledConnectionSpec(base.Get(), "proxy", "target:1", tunnel);
   EXPECT_EQ(tunnel->ToString(), base->ToString());
   EXPECT_EQ(tunnel->GetHostHeader(), "target:1");
   EXPECT_EQ(tunnel->GetHostName(), "proxy");
   EXPECT_TRUE(tunnel->GetFlag());
   EXPECT_EQ(dynamic_cast<TunneledConnectionSpec&>(*tunnel).GetProxyAuthorization(), "");
   // A tunnel can't do without a base.
   EXPECT_THROW(CreateTunneledConnectionSpec(nullptr, "", "", tunnel), InvalidArgumentException);

   Ref<ConnectionSpec> tls;
   CreateSSLConnectionSpec(tunnel.Get(), nullptr, "peer", "aa:bb", tls);
   EXPECT_EQ(tls->ToString(), base->ToString());
   EXPECT_EQ(tls->GetHostName(), "proxy");
   EXPECT_EQ(tls->GetHostHeader(), "target:1");
   EXPECT_EQ(dynamic_cast<SSLConnectionSpec&>(*tls).GetPeerName(), "peer");
   EXPECT_EQ(dynamic_cast<SSLConnectionSpec&>(*tls).GetThumbprint(), "aa:bb");

   Ref<ConnectionSpec> pipe;
   CreateNamedPipeConnectionSpec("/run/x", false, pipe);
   // A pipe has no host to name.
   EXPECT_EQ(pipe->GetHostHeader(), "");
   EXPECT_TRUE(pipe->ToString().ends_with(", PIPE:/run/x>"));
}
