#include "scriptapi/text/engine/TextJustifier.h"

#include "text/TextEngineHost.h"
#include "textengine/layout/Justifier.h"
#include "textengine/layout/Locale.h"
#include "vm/String.h"

const tle_locale* TextJustifierObject::engineLocale() const
{
    const Utf8StringCopy name(slots._locale);
    return tle_locale_lookup(name.c_str(), name.length());
}

bool EastAsianJustifierObject::gcTrace(Collector* collector, uint32_t cursor)
{
    slots.trace(collector);
    return TextJustifierObject::gcTrace(collector, cursor);
}

tle_justifier* EastAsianJustifierObject::makeEngineJustifier(TextEngineHost& engine, uint32_t* status)
{
    tle_justifier* const justifier = tle_create_ea_justifier(engine.Allocator(), status, engineLocale());
    if (!justifier)
        return nullptr;
    justifier->style = tle_east_asian_style(slots._justificationStyle);
    justifier->hangsWideSpaces = !slots._composeTrailingIdeographicSpaces;
    justifier->lineJustification = tle_line_justification(TextJustifierObject::slots._lineJustification);
    return justifier;
}

bool SpaceJustifierObject::gcTrace(Collector* collector, uint32_t cursor)
{
    slots.trace(collector);
    return TextJustifierObject::gcTrace(collector, cursor);
}

tle_justifier* SpaceJustifierObject::makeEngineJustifier(TextEngineHost& engine, uint32_t* status)
{
    tle_justifier* const justifier = tle_create_space_justifier(engine.Allocator(), status, engineLocale());
    if (!justifier)
        return nullptr;
    tle_space_justifier_set_spacing(justifier, slots._minimumSpacing, slots._optimumSpacing, slots._maximumSpacing);
    if (slots._letterSpacing)
        tle_space_justifier_set_letter_spacing(justifier, 0, 0, 1);
    justifier->lineJustification = tle_line_justification(TextJustifierObject::slots._lineJustification);
    return justifier;
}
