/*
 * Checks which endpoint the table finds for a path, when it refuses a target, and how endpoint
 * specs compare and describe themselves. The fixture gives each test an empty table, and its
 * helpers turn what comes back into plain strings. Find shows just the choice of a namespace,
 * while FindForTarget also shows whether other readings of the target agree with it. Several tests
 * go on with the table as their earlier steps left it, so the order of their lines matters.
 */
#include "tarvex/proxy/endpoint_table.h"

#include <gtest/gtest.h>

#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/testing/captured_log.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

Ref<EndpointSpec> Spec(const std::string& serverNamespace) {
   return MakeRef<EndpointSpec>(serverNamespace, EndpointSpec::Allow);
}

class EndpointTableTest : public testing::Test {
protected:
   void Add(std::initializer_list<const char*> namespaces) {
      for (const char* const name : namespaces) {
         _table.Add(Spec(name).Get(), false);
      }
   }
   std::string Find(const std::string& path, bool exactOnly = false) {
      // Starts with a spec in it, so that a Find which left `out` alone on a miss would give this
      // name and not the empty string.
      Ref<EndpointSpec> found = Spec("an earlier one");
      _table.Find(path, exactOnly, found);
      return found ? found->_serverNamespace : "";
   }
   std::string List() {
      std::vector<Ref<EndpointSpec>> specs;
      _table.GetAll(specs);
      std::string list;
      for (const auto& spec : specs) {
         // The names are as the host wrote them, though their order is that of the normalized
         // keys. Each is followed by a blank, also the last.
         list += spec->_serverNamespace + ' ';
      }
      return list;
   }

   EndpointTable _table{Service::GetDefaultLoggerSafe()};
};

}  // namespace

TEST_F(EndpointTableTest, ChoosesTheLongestNamespaceThatHoldsThePath) {
   // The keys sort as /a/, /a/b!/, /a/b/c/, /sdk/, tun:1/. For /a/b/d/e the search meets /a/b/c/
   // first and cuts the key to the shared /a/b/, then meets /a/b!/ and cuts it to /a/b, and only
   // then comes to /a/, which fits. Looking at one neighbour alone would miss it.
   Add({"/sdk", "/a/", "/a/b/c", "/a/b!", "tun:1"});
   const struct {
      const char* path;
      const char* found;
      const char* exact = "";
   } cases[] = {
         {"/sdk", "/sdk", "/sdk"},
         {"/sdk/", "/sdk", "/sdk"},
         {"/sdk?x=/a/", "/sdk", "/sdk"},
         {"/sdk#x", "/sdk", "/sdk"},
         {"/sdk/a/b", "/sdk"},
         {"/sdkx", ""},
         {"/SDK", ""},
         {"/a", "/a/", "/a/"},
         {"/a/b", "/a/"},
         {"/a/b/c", "/a/b/c", "/a/b/c"},
         {"/a/b/cc", "/a/"},
         {"/a/b/d/e", "/a/"},
         {"/a/b!/x", "/a/b!"},
         {"/", ""},
         {"", ""},
         {"tun:1", "tun:1", "tun:1"},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(Find(test.path), test.found) << test.path;
      EXPECT_EQ(Find(test.path, true), test.exact) << test.path;
   }
   // The root takes what begins with a slash and has no longer match, so /sdkx is found now. The
   // key other/ has no slash in front and still finds nothing.
   Add({"/"});
   EXPECT_EQ(Find("/sdkx"), "/");
   EXPECT_EQ(Find("/a/b"), "/a/");
   EXPECT_EQ(Find("other"), "");
}

TEST_F(EndpointTableTest, SeesWhatServersMayReadInATarget) {
   // All three are Allow, so the table has no closed names, and each refusal below comes from the
   // other readings of the target. Nothing is at the root: /nowhere%20 finds no endpoint and still
   // isn't refused.
   Add({"/pub", "/admin", "/my%20files"});
   const struct {
      const char* target;
      bool isSafe;
   } cases[] = {
         {"/pub/%2e%2e/admin", false},
         {"/pub/%2E./admin/x", false},
         {"/pub/..%2fadmin", false},
         {"/pub/%3f/%2e%2e/%2e%2e/admin", false},
         {"/%61dmin", true},
         {"/admin%3f", false},
         {"/admin%23/x", false},
         {"/pub/%2e%2e/admin%3F/../pub", false},
         {"/pub/%2e%2e", false},
         {"/pub/%2e%2e/pub/x", true},
         {"/pub/%61%20b%3fx", true},
         {"/pub/100%", true},
         {"/pub/x?y=%2e%2e/%2e%2e/admin", true},
         {"/my%20files/a%20b", true},
         {"/my%20file%73", true},
         {"/nowhere%20", true},
         // An escaped slash parts no names for everybody.
         {"/pub/x%2fy/%2e%2e/%2e%2e/admin", false},
         {"/pub/#/../../admin/s", false},
         {"/pub#/../admin/s", false},
         {"/#/../admin", false},
         {"/pub#top", true},
         {"/pub/page#top", true},
         {"/pub#?/../../admin", true},
         {"/pub\\..\\admin", false},
         {"/admin\\s", false},
         {"/pub/x\\..\\..\\admin\\\\..\\pub", false},
         {"/pub/a\\b", true},
         {"/admin;x/s", false},
         {"/pub/..;/admin/s", false},
         {"/pub/..%3b/admin/s", false},
         {"/admin;x\\..\\..\\pub", false},
         {"/pub/page;id=1", true},
   };
   for (const auto& test : cases) {
      Ref<EndpointSpec> found;
      EXPECT_EQ(_table.FindForTarget(test.target, found), test.isSafe) << test.target;
   }
}

// Whether a path is closed must not depend on how its name is written.
TEST_F(EndpointTableTest, ClosesANameInAllItsSpellings) {
   // /Open is for everybody, and /open is closed further down. Their keys differ, but both loosen
   // to /open/. So /Open/s passes, since the closed name is no longer than the one found, while
   // /OPEN finds just / and is refused.
   Add({"/", "/Open", "/%25", "/pub/"});
   for (const char* const name : {"//admin", "/my%20files", "/%7Eeve", "/b%C3%BCro", "/%28in%29",
                                  "/c%23", "/a%2Fb", "/open", "/pub/./admin/"}) {
      _table.Add(MakeRef<EndpointSpec>(name, EndpointSpec::Reject).Get(), false);
   }
   // The back end knows this one as /x, so the other readings of a target have to stay under /x/
   // as well.
   _table.Add(
         MakeRef<RemoteServiceSpec>("/t%c3%bcr", EndpointSpec::Allow, "h", 1, "/x", true).Get(),
         false);
   constexpr char kRefused[] = "400";
   const std::pair<const char*, const char*> cases[] = {
         {"/admin/s", "//admin"},
         {"/%61dmin/s", "//admin"},
         {"/ADMIN/s", kRefused},
         {"/admin%2fs", kRefused},
         {"/admin%2f..#", kRefused},
         {"/%2Fadmin", kRefused},
         {"/\\x/admin/s", kRefused},
         {"/\\x\\admin", kRefused},
         {"/%2fx/admin", kRefused},
         {"/\\x/a", "/"},
         {"/pub/\\x/admin/s", kRefused},
         {"/pub/Admin", kRefused},
         {"/admin/%2e%2e", kRefused},
         {"/my%20files", "/my%20files"},
         {"/my+files/s", kRefused},
         {"/my%2bfiles/s", kRefused},
         {"/MY+files/s", kRefused},
         {"/~eve/s", "/%7Eeve"},
         {"/%7eEVE", kRefused},
         {"/b%c3%bcro/s", "/b%C3%BCro"},
         {"/b\xc3\xbcro/s", "/b%C3%BCro"},
         {"/B%C3%9CRO/%ff", kRefused},
         {"/b\xfcro/s", kRefused},
         {"/B%DCRO", kRefused},
         {"/(in)", "/%28in%29"},
         {"/c%23/s", "/c%23"},
         {"/c#/s", kRefused},
         {"/c#", kRefused},
         {"/c/s", "/"},
         {"/a%2fb/s", "/a%2Fb"},
         {"/a/b/s", kRefused},
         {"/a\\b", kRefused},
         {"/a/c", "/"},
         {"/open", "/open"},
         {"/Open/s", "/Open"},
         {"/OPEN", kRefused},
         {"/%25", "/%25"},
         {"/%/s", "/%25"},
         {"/%2525", "/"},
         {"/page#top", "/"},
         {"/t%C3%BCr/s", "/t%c3%bcr"},
         // Which folder ".." leaves depends on what is read first.
         {"/x/%2e%2e\\..\\y", kRefused},
         {"/x%2fy/%2e%2e/z", kRefused},
   };
   for (const auto& [target, name] : cases) {
      Ref<EndpointSpec> found;
      const bool isSafe = _table.FindForTarget(target, found);
      EXPECT_EQ(name, !isSafe ? kRefused : found ? found->_serverNamespace : "") << target;
   }
   // Added as //admin and removed as /admin, since both have the key /admin/. Remove has to take
   // the loosened name out of the closed ones too, else /ADMIN would still be refused.
   _table.Remove("/admin");
   EXPECT_EQ(Find("/ADMIN"), "/");
   Ref<EndpointSpec> found;
   EXPECT_TRUE(_table.FindForTarget("/ADMIN", found));
   // Reading takes time, and strangers choose what is to be read.
   EXPECT_TRUE(_table.FindForTarget("/" + std::string(60'000, 'x') + "%20", found));
   EXPECT_TRUE(_table.FindForTarget("/a%2f?" + std::string(60'000, 'x'), found));
   EXPECT_FALSE(_table.FindForTarget("/a%2f" + std::string(5'000, 'x'), found));
}

TEST_F(EndpointTableTest, NobodyLeavesTheNamespaceThatABackEndShows) {
   // The back end shows both as /app. In an earlier test /pub/%2e%2e/pub/x passes, as every
   // reading leads to /pub again; here the back end would get /app/%2e%2e/pub/x, which can be read
   // as /pub/x, outside /app/. And /..%2fapps shows why the comparison needs the final slash:
   // /apps begins with /app too.
   for (const char* name : {"/", "/pub"}) {
      _table.Add(MakeRef<RemoteServiceSpec>(name, EndpointSpec::Allow, "h", 1, "/app/", true).Get(),
                 false);
   }
   const std::pair<const char*, bool> cases[] = {
         {"/%2e%2e/secret", false}, {"/..\\secret", false},    {"/pub/%2e%2e/pub/x", false},
         {"/..%2fapps", false},     {"/a/%2e%2e/b%20c", true}, {"/pub/a;b?/%2e%2e/", true},
   };
   for (const auto& [target, isSafe] : cases) {
      Ref<EndpointSpec> found;
      EXPECT_EQ(_table.FindForTarget(target, found), isSafe) << target;
   }
}

TEST_F(EndpointTableTest, KeepsOneEndpointForEachNamespace) {
   Add({"/b", "/a"});
   // This and the next two have the key /a/: the query is cut off, the escape decoded, the double
   // slash taken as one.
   EXPECT_THROW(Add({"/a/"}), AlreadyExistsException);
   EXPECT_THROW(Add({"/a?x"}), AlreadyExistsException);
   EXPECT_THROW(Add({"//%61"}), AlreadyExistsException);
   EXPECT_EQ(List(), "/a /b ");
   _table.Remove("/a/");
   EXPECT_THROW(_table.Remove("/a"), NotFoundException);
   // /d/ has the key of /d and is skipped, while /e behind it still gets in. The /b from before is
   // gone.
   _table.Set({Spec("/d"), Spec("/c"), Spec("/d/"), Spec("/e")}, false);
   EXPECT_EQ(List(), "/c /d /e ");
   // One that can't be added opens nothing that the others closed.
   const Ref<EndpointSpec> bad = MakeRef<TicketTunnelSpec>("/t", EndpointSpec::Allow, "pipe");
   // The root goes into the new table before the bad template throws. As Set swaps the tables only
   // at its end, the old one shows nothing of it.
   EXPECT_THROW(_table.Set({Spec("/"), bad}, false), InvalidArgumentException);
   EXPECT_EQ(List(), "/c /d /e ");
}

TEST_F(EndpointTableTest, RefusesWhatItCouldNotServe) {
   const auto remote = MakeRef<SSLRemoteServiceSpec>("/tls", EndpointSpec::Allow, "h", 1, "", false,
                                                     "thumbprint");
   EXPECT_THROW(_table.Add(remote.Get(), false), NotSupportedException);
   _table.Add(remote.Get(), true);
   // In turn: no percent sign, the wrong digit, nothing behind the sign, and three with a second
   // sign. None of them may take /t, which the Add after the loop needs.
   for (const char* const name : {"pipe", "a%2", "a%", "%1%", "%%1", "%1 %1"}) {
      const auto ticket = MakeRef<TicketTunnelSpec>("/t", EndpointSpec::Allow, name);
      EXPECT_THROW(_table.Add(ticket.Get(), false), InvalidArgumentException) << name;
   }
   _table.Add(MakeRef<TicketTunnelSpec>("/t", EndpointSpec::Allow, "/run/%1.sock").Get(), false);
   EXPECT_EQ(List(), "/t /tls ");
   const CapturedLog log;
   _table.Add(MakeRef<LocalTunnelSpec>("tun:1", EndpointSpec::Allow, 1).Get(), false);
   // The empty namespace becomes / and can be reached, and the tunnel tun:1 needs no slash, which
   // leaves admin as the only one to warn about.
   Add({"", "admin"});
   ASSERT_EQ(1u, log.Lines().size());
   EXPECT_NE(std::string::npos, log.Lines()[0].find("No path leads to the endpoint \"admin\""));
}

// Connections are kept when an endpoint is replaced by an equal one.
TEST(EndpointSpec, EqualsOneThatLeadsToTheSamePlace) {
   using Local = LocalServiceSpec;
   const auto spec = MakeRef<Local>("/a", EndpointSpec::Allow, 1);
   EXPECT_TRUE(spec->Equals(spec.Get()));
   EXPECT_TRUE(spec->Equals(MakeRef<Local>("/a", EndpointSpec::Allow, 1).Get()));
   EXPECT_FALSE(spec->Equals(MakeRef<Local>("/a", EndpointSpec::Allow, 2).Get()));
   EXPECT_FALSE(spec->Equals(MakeRef<Local>("/a", EndpointSpec::Reject, 1).Get()));
   // Namespace, action and port are the same, so only the class tells them apart.
   EXPECT_FALSE(spec->Equals(MakeRef<LocalTunnelSpec>("/a", EndpointSpec::Allow, 1).Get()));
   EXPECT_FALSE(spec->Equals(nullptr));
}

TEST(EndpointSpec, ShowsClientsNoAddress) {
   // The enum has a fixed underlying type, so it can hold 7 though no action has that value, and
   // the text must then say Invalid. The host is not in the text.
   const auto spec = MakeRef<WSTunnelSpec>("/a", static_cast<EndpointSpec::Action>(7), "h", 80);
   const std::string text = "_serverNamespace = /a action = Invalid _port = 80";
   EXPECT_EQ(spec->DescribeToClient(), text);
   EXPECT_TRUE(spec->ToString().ends_with("] " + text)) << spec->ToString();
}
