// Calls at a web server that answers what a test wants.

#include "platform/net/TestServer.h"
#include "rtmp/NetConnections.h"
#include "slvm1/ScriptedPlayer.h"
#include "tools/meetingserver/Amf.h"

#include <algorithm>
#include <atomic>
#include <gtest/gtest.h>
#include <mutex>

namespace {

struct RemotingCallsTest : testing::Test {
    RemotingCallsTest() { NetConnections::Attach(*player.player); }
    ~RemotingCallsTest() override { NetConnections::Detach(*player.player); }

    // Each request gets the next answer, the last one for ever.
    void Serve(int socket)
    {
        const std::string head = TestServer::ReadUntil(socket, "\r\n\r\n");
        if (head.starts_with("GET /crossdomain.xml ")) {
            TestServer::Send(socket,
                "HTTP/1.1 200 OK\r\nContent-Type: text/xml\r\n\r\n<cross-domain-policy>"
                    + std::string(isOpen ? "<allow-access-from domain='*'/>"
                                           "<allow-http-request-headers-from domain='*' headers='*'/>"
                                         : "")
                    + "</cross-domain-policy>");
            return;
        }
        const size_t length = head.find("Content-Length: ");
        std::string body(length == head.npos ? 0 : std::stoul(head.substr(length + 16)), 0);
        recv(socket, body.data(), body.size(), MSG_WAITALL);
        std::string answer;
        {
            const std::lock_guard lock(mutex);
            requests.push_back(head.substr(0, head.find(' ', 5)) + ' ' + body);
            isAmf = head.find("Content-Type: application/x-amf\r\n") != head.npos;
            answer
                = answers.size() > 1 ? std::exchange(answers, { answers.begin() + 1, answers.end() })[0] : answers[0];
        }
        const std::lock_guard turn(speaking);
        TestServer::Send(socket,
            "HTTP/1.1 " + std::string(answer.empty() ? "500 No" : "200 OK")
                + "\r\nConnection: close\r\nContent-Length: " + std::to_string(answer.size()) + "\r\n\r\n" + answer);
    }
    static std::string Sized(const std::string& value, bool saysLength = true)
    {
        std::string bytes;
        AppendBig(bytes, saysLength ? value.size() : 0xffffffff, 4);
        return bytes + value;
    }
    static std::string Named(const std::string& name)
    {
        std::string bytes;
        AppendBig(bytes, name.size(), 2);
        return bytes + name;
    }
    static std::string Text(const std::string& text) { return AmfWriter().Text(text).bytes; }
    static std::string Answer(const std::string& target, const std::string& value)
    {
        return Named(target) + Named("null") + value;
    }
    static std::string Counted(size_t count)
    {
        std::string bytes;
        AppendBig(bytes, count, 2);
        return bytes;
    }

    // What is traced when a script with a connection "c" to the server has run, until the end.
    std::string Run(const std::string& script, const std::string& end)
    {
        std::string all
            = player.Run("c = new NetConnection(); trace(c.connect('http://127.0.0.1:" + std::to_string(server.port)
                + "/gate') + ' ' + c.isConnected);"
                  "function R(n) { this.n = n; }"
                  "R.prototype.onResult = function (v) { trace(this.n + ' ' + v); };"
                  "R.prototype.onStatus = function (v) { trace(this.n + ' failed ' + v.code); };"
                + script);
        player.WaitFor([&] { return (all += player.TakeTraces()).ends_with(end); });
        return all;
    }

    std::mutex mutex;    // of what follows
    std::mutex speaking; // held: nobody gets an answer
    std::vector<std::string> answers;
    std::vector<std::string> requests;
    bool isAmf = false;
    std::atomic<bool> isOpen = true; // to movies of other sites
    ScriptedPlayer player;
    TestServer server { [this](int socket) { Serve(socket); } };
};

} // namespace

TEST_F(RemotingCallsTest, CallsOfAFrameTravelTogether)
{
    answers = { Counted(0) + Counted(1) + Named("AppendToGatewayUrl") + '\0' + Sized(Text("?s=1")) + Counted(4)
            + Answer("/3/onStatus", Sized(AmfWriter().BeginObject().Name("code").Text("no").EndObject().bytes, false))
            + Answer("/2/onResult", Sized(Text("yes"), false)) + Answer("/2/onResult", Sized(Text("twice")))
            + Answer("/4/onresult", Sized(Text("nobody"))),
        Counted(0) + Counted(0) + Counted(1) + Answer("/5/onResult", Sized(Text("end"))) };
    EXPECT_EQ(Run("c.addHeader('h', true, 'v'); c.addHeader('gone', false, 1); c.addHeader('gone');"
                  "c.call('a.b', new R(1), 'x', 5); c.call('c', new R(2)); c.call('d', new R(3)); c.call('e');"
                  "R.prototype.onStatus = function (v) { trace(v.code); c.call('f', new R(4)); };",
                  "end\n"),
        "true false\nno\n1 yes\n4 end\n");
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_TRUE(isAmf);
    const std::string args = std::string("\x0a\0\0\0\2", 5) + Text("x") + AmfWriter().Number(5).bytes;
    const std::string none("\x0a\0\0\0\0", 5);
    EXPECT_EQ(requests[0],
        "POST /gate " + Counted(0) + Counted(1) + Named("h") + '\1' + Sized(Text("v")) + Counted(4) + Named("a.b")
            + Named("/2") + Sized(args) + Named("c") + Named("/3") + Sized(none) + Named("d") + Named("/4")
            + Sized(none) + Named("e") + Named("/0") + Sized(none));
    EXPECT_TRUE(requests[1].starts_with("POST /gate?s=1 "));
}

TEST_F(RemotingCallsTest, SlowServersGetFewRequests)
{
    const std::string none = Counted(0) + Counted(0) + Counted(0);
    answers
        = { none, none, none, none, Counted(0) + Counted(0) + Counted(1) + Answer("/2/onResult", Sized(Text("end"))) };
    std::unique_lock answersNothing(speaking);
    std::string heard = Run("n = 0; onEnterFrame = function () {"
                            "  if (++n < 10) c.call('a'); else if (n == 10) c.call('b', new R(1)); };",
        "\n");
    player.RunFrames(12);
    player.WaitFor([&] {
        const std::lock_guard lock(mutex);
        return requests.size() == 4;
    });
    answersNothing.unlock();
    player.WaitFor([&] { return (heard += player.TakeTraces()).ends_with("end\n"); });
    EXPECT_EQ(heard, "true false\n1 end\n");
    EXPECT_EQ(requests.size(), 5u);
}

TEST_F(RemotingCallsTest, EachCallOfAFailedRequestHearsOfIt)
{
    answers = { "" };
    EXPECT_EQ(Run("c.call('a', new R(1)); c.call('b', new R(2)); c.call('c');"
                  "c.onStatus = function (info) { trace(info.level + ' ' + info.code); };",
                  "error NetConnection.Call.Failed\n"),
        "true false\n1 failed NetConnection.Call.Failed\n2 failed NetConnection.Call.Failed\n"
        "error NetConnection.Call.Failed\n");
}

// However many come at once, frames go on in between.
TEST_F(RemotingCallsTest, AnswersLeaveTheWindowTime)
{
    answers = { "" };
    SetMemoryHooks({ memoryHooks.trace, [] { return uint64_t(TestPlayer::clockMs += 1); } }); // each step takes a while
    std::string heard = Run("n = last = 0; count = function () { n++; };"
                            "for (i = 0; i < 500; i++) c.call('a', { onStatus: count });"
                            "onEnterFrame = function () { if (n != last) trace(last = n); };",
        "\n");
    player.WaitFor([&] { return (heard += player.TakeTraces()).ends_with("500\n"); });
    EXPECT_GE(std::ranges::count(heard, '\n'), 4) << heard;
}

TEST_F(RemotingCallsTest, PagesAreNoAnswers)
{
    answers = { "<html></html>" };
    EXPECT_EQ(Run("c.call('a', new R(1));", "BadVersion\n"), "true false\n1 failed NetConnection.Call.BadVersion\n");
}

TEST_F(RemotingCallsTest, SitesMayWantNoCalls)
{
    isOpen = false;
    EXPECT_EQ(Run("c.call('a', new R(1));", "Prohibited\n"), "true false\n1 failed NetConnection.Call.Prohibited\n");
    EXPECT_TRUE(requests.empty());
}

TEST_F(RemotingCallsTest, TimelinesHearResults)
{
    answers = { Counted(0) + Counted(0) + Counted(1) + Answer("/2/onResult", Sized(Text("yes"))) };
    EXPECT_EQ(Run("onResult = function (v) { trace(v); }; c.call('a', this);", "yes\n"), "true false\nyes\n");
}

TEST_F(RemotingCallsTest, WhatCameBeforeTheDamageCounts)
{
    answers = { Counted(0) + Counted(0) + Counted(2) + Answer("/2/onResult", Sized(Text("yes")))
        + Answer("/3/onResult", "") };
    EXPECT_EQ(Run("c.call('a', new R(1)); c.call('b', new R(2));", "2 failed NetConnection.Call.Failed\n"),
        "true false\n1 yes\n2 failed NetConnection.Call.Failed\n");
}

TEST_F(RemotingCallsTest, NobodyHearsAfterTheEnd)
{
    answers = { Counted(0) + Counted(0) + Counted(2) + Answer("/2/onResult", Sized(Text("first")))
        + Answer("/3/onResult", Sized(Text("second"))) };
    EXPECT_EQ(
        Run("c.call('a', { onResult: function (v) { trace(v); c.close(); } }); c.call('b', new R(2));", "first\n"),
        "true false\nfirst\n");
    player.RunFrames(3);
    EXPECT_EQ(player.TakeTraces(), "");
}

TEST_F(RemotingCallsTest, WhatWasCalledArrivesAfterTheEnd)
{
    answers = { "" };
    Run("c.call('save', new R(1), 5); c.close(); trace('end');", "end\n");
    const auto hasArrived = [this] {
        const std::lock_guard lock(mutex);
        return !requests.empty();
    };
    EXPECT_TRUE(player.WaitFor(hasArrived));
    EXPECT_EQ(player.TakeTraces(), "");
}

TEST_F(RemotingCallsTest, ArgumentsMayCloseTheConnection)
{
    answers = { "" };
    EXPECT_EQ(Run("o = {}; o.addProperty('x', function () { c.close(); return 1; }, null); c.call('a', new R(1), o);"
                  "trace(c.connect('http://127.0.0.1/')); c.addHeader('h', false, o); trace('end');",
                  "end\n"),
        "true false\ntrue\nend\n");
}
