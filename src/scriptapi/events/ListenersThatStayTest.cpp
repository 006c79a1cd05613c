// Random movies, and what goes on when each of them ends, against the sentence that says so.

#include "scriptapi/display/InnerMovies.h"

#include <cstdlib>

namespace {

// Works in each way, and tells of it. Others are named by its variables, or only by what it has begun.
constexpr char kThing[] = R"(
    public class NAME extends BASE {
        public static const kept:Array = [];
        public const links:Array = [];
        private var place:int;
        private const clock:Shape = new Shape(), timer:Timer = new Timer(10);

        public function NAME(place:int, needed:Array) {
            this.place = place;
            clock.addEventListener("enterFrame", function (event:*):void { tell(1); });
            timer.addEventListener("timer", tick);
            timer.start();
            setInterval(function ():void { tell(4); }, 10);
            if (needed[0])
                clock.addEventListener("enterFrame", function (event:*):void { needed[0].hear(null); });
            if (needed[1])
                setInterval(function ():void { needed[1].hear(null); }, 10);
        }
        public function hear(event:*):void { }
        private function tick(event:*):void { tell(2); }
        private function tell(work:int):void { Object(getDefinitionByName("Shell")).heard[place] |= work; }
    }
)";

constexpr char kImports[]
    = "import zyrel.display.*; import zyrel.events.*; import zyrel.system.*; import zyrel.utils.*;\n";

std::string Things(const std::string& prefix)
{
    std::string text;
    for (const std::string base : { "Object", "EventDispatcher", "Sprite" }) {
        std::string type = kThing;
        type.replace(type.find("BASE"), 4, base);
        while (type.find("NAME") != std::string::npos)
            type.replace(type.find("NAME"), 4, prefix + base);
        text += type;
    }
    return text;
}

constexpr char kPage[] = R"(
    public class Page extends Sprite {
        private const links:Array = [], all:Array = [];

        public function Page() {
            const shell:Object = getDefinitionByName("Shell"), plans:Array = shell.plans;
            for each (var plan:Object in plans) {
                const needed:Array = [];
                for each (var k:int in plan.needs)
                    needed.push(all[k]);
                all.push(new (getDefinitionByName(plan.type) as Class)(shell.first + all.length, needed));
            }
            for (var i:int = 0; i < plans.length; i++) {
                for each (k in plans[i].links)
                    all[i].links.push(all[k]);
                for each (k in plans[i].hears) {
                    if (plans[k].mayBeHeard)
                        all[k].addEventListener("change", all[i].hear);
                }
                if (plans[i].place == "page")
                    addChild(DisplayObject(all[i]));
                if (plans[i].holder == "class")
                    all[i].constructor.kept.push(all[i]);
                shell.take(plans[i], all[i]);
            }
        }
    }
)";

constexpr char kShell[] = R"(
    public class Shell extends Sprite {
        public static var heard:Array = [], first:int, plans:Array, shown:Sprite, held:Array, loader:Loader, seed:uint;
        private static var isShared:Boolean, round:int, intervals:Array = [];

        public function Shell() {
            loader = new Loader();
            addChild(loader);
            next();
        }
        private static function random(count:int):int {
            seed = seed * 1103515245 + 12345;
            return (seed >>> 16) % count;
        }
        private function next():void {
            for each (var interval:uint in intervals)
                clearInterval(interval);
            for each (var type:String in ["Object", "EventDispatcher", "Sprite"])
                Object(getDefinitionByName("Known" + type)).kept.length = 0;
            isShared = round >= 20; // from then on the classes of its first page are everybody's
            shown = new Sprite();
            addChild(shown);
            held = [];
            plans = [];
            const count:int = 1 + random(8);
            while (plans.length < count) {
                const base:int = random(3);
                const plan:Plan = new Plan();
                plan.isKnown = random(3) == 0;
                plan.type = (plan.isKnown ? "Known" : "Own") + ["Object", "EventDispatcher", "Sprite"][base];
                plan.mayBeHeard = base > 0;
                plan.isHeard = base > 0 && random(6) == 0;
                plan.place = base == 2 ? ["", "", "page", "shell"][random(4)] : "";
                plan.holder = ["", "", "", "", "", "", "class", "variable", "event", "interval"][random(10)];
                plans.push(plan);
                for each (var list:Array in [plan.links, plan.hears]) {
                    while (random(3) == 0)
                        list.push(random(count));
                }
                while (plans.length > 1 && plan.needs.length < 2 && random(2) == 0)
                    plan.needs.push(random(plans.length - 1));
            }
            const context:LoaderContext = new LoaderContext(false, isShared ? ApplicationDomain.currentDomain : null);
            context.allowCodeImport = true;
            loader.loadBytes(inner, context);
            setTimeout(end, 400);
        }
        public static function take(plan:Plan, thing:Object):void {
            if (plan.isHeard)
                thing.addEventListener("change", hear);
            if (plan.place == "shell")
                shown.addChild(DisplayObject(thing));
            if (plan.holder == "variable")
                held.push(thing);
            if (plan.holder == "event")
                held.push({ target: thing });
            if (plan.holder == "interval")
                intervals.push(setInterval(function ():void { thing.hear(null); }, 100));
        }
        private static function hear(event:*):void { }

        private function end():void {
            for (var i:int = 0; i < plans.length; i++) {
                if (heard[first + i] != 7)
                    trace("round", round, "thing", i, "has begun", heard[first + i]);
            }
            loader.unload();
            setTimeout(function ():void { heard = []; }, 100);
            setTimeout(check, 500);
        }

        private static function isKnown(plan:Object):Boolean { return isShared || plan.isKnown; }

        private static function find(i:int, found:Array):void {
            const plan:Object = plans[i];
            if (found[i] || plan.place == "page")
                return;
            found[i] = true;
            for each (var k:int in isKnown(plan) ? plan.links.concat(plan.needs) : [])
                find(k, found);
        }

        private function check():void {
            const found:Array = [], works:Array = [];
            for (var i:int = 0; i < plans.length; i++) {
                const plan:Object = plans[i];
                if (plan.place == "shell" || ["variable", "event", "interval"].indexOf(plan.holder) >= 0
                    || (plan.holder == "class" && isKnown(plan)))
                    find(i, found);
            }
            for (i = 0; i < plans.length; i++)
                works[i] = plans[i].place == "shell"
                    || (plans[i].place == "" && (plans[i].isHeard || (found[i] && isKnown(plans[i]))));
            for (var isDone:Boolean = false; !isDone;) {
                isDone = true;
                for (i = 0; i < plans.length; i++) {
                    for each (var k:int in works[i] ? plans[i].hears : []) {
                        if (!works[k] && plans[k].mayBeHeard && plans[k].place == "") {
                            works[k] = true;
                            isDone = false;
                        }
                    }
                }
            }
            for (i = 0; i < plans.length; i++) {
                if (int(heard[first + i]) != (works[i] ? 7 : 0))
                    trace("round", round, isShared ? "shared" : "own", "thing", i, "works", int(heard[first + i]), "of",
                        works[i] ? 7 : 0, plans.join("; "));
            }
            first += plans.length;
            removeChild(shown);
            if (++round < 40)
                next();
            else
                trace("done");
        }
    }
)";

constexpr char kPlan[] = R"(
    public class Plan {
        public var isKnown:Boolean, mayBeHeard:Boolean, isHeard:Boolean, type:String, place:String, holder:String;
        public const links:Array = [], needs:Array = [], hears:Array = [];
        public function toString():String {
            return [type, place && "in " + place, holder && "held by " + holder, isHeard ? "heard" : "", "links " + links,
                "needs " + needs, "hears " + hears].join(" ");
        }
    }
)";

// More of them by hand: ENDS_SEEDS=from-to.
TEST(ListenersThatStay, RandomMoviesEndButForWhatTheyDoForOthers)
{
    MovieMaker page(15);
    page.Attributes(8).Abc(MoviePlayer::Compile(
        ("package { " + std::string(kImports) + kPage + "}\npackage { " + kImports + Things("Own") + "}").c_str()));
    page.SymbolClass({ { 0, "Page" } }).ShowFrame();
    uint32_t from = 1, to = 2;
    if (const char* const seeds = getenv("ENDS_SEEDS"))
        sscanf(seeds, "%u-%u", &from, &to);
    for (uint32_t seed = from; seed <= to; seed++) {
        SCOPED_TRACE(seed);
        MoviePlayer player;
        const std::string text = "package { " + std::string(kImports) + kShell + kPlan + "}\npackage { " + kImports
            + Things("Known") + "}\n" + kImports + "\n" + BytesInScript(page.Finish())
            + "Shell.seed = " + std::to_string(seed) + ";";
        EXPECT_EQ(player.Run(text.c_str(), "Shell", 600), "done\n");
    }
}

} // namespace
