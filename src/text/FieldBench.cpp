#include "text/FieldFixture.h"

#include <benchmark/benchmark.h>

// The counter "goal" is in milliseconds.

namespace {

ShownField& Field()
{
    static ShownField& field
        = *new ShownField({ .flags = int(RichEdit::kWordWrap | RichEdit::kMultiline) }, { 0, 40000, 0, 20000 });
    return field;
}

const std::string& Megabyte()
{
    static const std::string s_text = [] {
        std::string text;
        while (text.size() < 1000000)
            text += "all human beings are born free and equal in dignity and rights ";
        return text;
    }();
    return s_text;
}

void FieldWraps(benchmark::State& state)
{
    RichEdit& edit = *Field().edit;
    for (auto _ : state) {
        edit.SetText(""); // what stays isn't broken again
        edit.SetText(Megabyte().c_str());
    }
    state.counters["goal"] = 100;
}
BENCHMARK(FieldWraps)->Unit(benchmark::kMillisecond);

// A chat that gets one more row.
void FieldGrows(benchmark::State& state)
{
    RichEdit& edit = *Field().edit;
    std::string text = Megabyte();
    for (auto _ : state) {
        text += "one more row\r";
        edit.SetTextOrHtml(text.c_str(), false);
    }
    state.counters["goal"] = 5;
}
BENCHMARK(FieldGrows)->Unit(benchmark::kMillisecond);

// The same as scripts append, at the end of so many kilobytes and scrolled there.
void FieldAppends(benchmark::State& state)
{
    ShownField& field = Field();
    RichEdit& edit = *field.edit;
    edit.SetText("");
    edit.SetText(Megabyte().substr(0, size_t(state.range(0)) * 1000).c_str());
    for (auto _ : state) {
        edit.ReplaceText(edit.GetTextLength(), edit.GetTextLength(), u"one more row\n", 13);
        edit.SetScroll(edit.CalcMaxScrollV());
        edit.LookChanges();
        field.shown->Update();
    }
    state.counters["goal"] = 1;
}
BENCHMARK(FieldAppends)->Arg(10)->Arg(1000)->Unit(benchmark::kMillisecond);

void FieldTakesKey(benchmark::State& state)
{
    RichEdit& edit = *Field().edit;
    edit.SetText(Megabyte().c_str());
    edit.selection.Set(500000, 500000);
    for (auto _ : state)
        edit.editing.Insert(u"a", 1, FieldEditing::Input::typed);
    state.counters["goal"] = 5;
}
BENCHMARK(FieldTakesKey)->Unit(benchmark::kMillisecond);

// Somebody writes below a page of text: 18 rows of 48 letters.
void FieldShowsKey(benchmark::State& state)
{
    ShownField field({ .flags = int(RichEdit::kWordWrap | RichEdit::kMultiline) }, { 0, 2480, 0, 1880 });
    RichEdit& edit = *field.edit;
    edit.currentFormat.height = -100;
    const std::string page = Megabyte().substr(0, 48 * 17);
    int typed = 0;
    for (auto _ : state) {
        if (typed++ % 40 == 0)
            edit.SetText(page.c_str());
        edit.ReplaceText(edit.GetTextLength(), edit.GetTextLength(), u"a", 1);
        edit.LookChanges();
        field.shown->Update();
    }
    state.counters["goal"] = 1;
}
BENCHMARK(FieldShowsKey)->Unit(benchmark::kMillisecond);

void FieldScrolls(benchmark::State& state)
{
    ShownField& field = Field();
    field.edit->SetText(Megabyte().c_str());
    int line = 0;
    for (auto _ : state) {
        field.edit->SetScroll(line = (line + 1) % 1000);
        field.shown->Update();
    }
    state.counters["goal"] = 16;
}
BENCHMARK(FieldScrolls)->Unit(benchmark::kMillisecond);

} // namespace
