#include "scripts/tests/ScriptMachine.h"
#include "tools/scriptc/AbcReader.h"
#include "tools/testkit/HeapTest.h"

// What would take the programs beside their expected output too long.
class XMLTest : public HeapTest {
protected:
    std::string run(const char* program) { return run(CompileForMachine("test.sl3", program)); }
    std::string run(const std::vector<uint8_t>& program)
    {
        Collector collector;
        CollectorEntryScope scope(&collector);
        ScriptMachine machine(&collector);
        return machine.run(program);
    }
};

TEST_F(XMLTest, DeepTreesEndInStackOverflows)
{
    EXPECT_EQ(run(R"(
        var begin:String = "<a>";
        var end:String = "</a>";
        while (begin.length < 1000000) {
            begin += begin;
            end += end;
        }
        const pit:XML = new XML(begin + end);
        const same:XML = new XML(begin + end);
        XML.prettyPrinting = false;
        for each (var action:Function in [
            function():void { pit.toXMLString(); },
            function():void { pit.copy(); },
            function():void { pit.normalize(); },
            function():void { pit.removeNamespace("u"); },
            function():void { trace(pit == same); },
            function():void { trace(pit..b); },
        ]) {
            try { action(); } catch (e:Error) { trace(e.errorID); }
        })"),
        "1023\n1023\n1023\n1023\n1023\n1023\n");
}

// What goes into an element with others that can't be copied stays free.
TEST_F(XMLTest, ANodeHasAParentOnlyOnceItIsThere)
{
    EXPECT_EQ(run(R"(
        var pit:XML = <a/>;
        for (var i:int = 0; i < 200000; i++) {
            const outer:XML = <a/>;
            outer.appendChild(pit);
            pit = outer;
        }
        const home:XML = <home/>, free:XMLList = new XMLList("<free/>");
        home.appendChild(pit);
        const root:XML = <root/>;
        try { root.appendChild(free + pit); } catch (e:Error) { trace(e.errorID); }
        trace(free.parent());
        free[0] = <new/>;
        trace(root.toXMLString());)"),
        "1023\nundefined\n<root/>\n");
}

// Each of these took minutes if something went through all that came before.
TEST_F(XMLTest, LongListsTakeLinearTime)
{
    EXPECT_EQ(run(R"(
        var text:String = "<b c='1'/>";
        while (text.length < 500000)
            text += text;
        const x:XML = new XML("<a>" + text + "</a>");
        const count:int = x.b.length();
        trace(x.b.(@c == 1).length() == count, x.b.@c.length() == count);
        x.appendChild(x.b);
        trace(x.b.length() == 2 * count);
        for (var i:int = 0; i < count; i++)
            if (x.elements("b")[i].@c != 1)
                trace("other");
        delete x.b;
        trace(x.b.length());
        XML.ignoreWhitespace = XML.ignoreComments = false;
        text = "<b/> <!-- --> ";
        while (text.length < 1000000)
            text += text;
        const mixed:XML = new XML("<a>" + text + "</a>");
        delete mixed.b;
        mixed.normalize();
        trace(mixed.text().length(), mixed.comments().length() > 0);)"),
        "true true\ntrue\n0\n0 true\n");
}

// These have no prefix. Our compiler lets nobody name them; others do.
TEST_F(XMLTest, WritesElementsOfPrivateNamespaces)
{
    scriptc::AbcFile file;
    std::string error;
    const char* const program = "namespace own = 'own'; const x:XML = <a/>; x.own::b = 1; trace(x.toXMLString());";
    ASSERT_TRUE(scriptc::ReadAbc(CompileForMachine("test.sl3", program), file, error)) << error;
    for (scriptc::AbcNamespace& ns : file.namespaces) {
        if (file.strings[ns.name] == "own")
            ns.kind = scriptc::NamespaceKind::Private;
    }
    EXPECT_EQ(run(WriteAbc(file)), "<a>\n  <b xmlns=\"own\">1</b>\n</a>\n");
}
