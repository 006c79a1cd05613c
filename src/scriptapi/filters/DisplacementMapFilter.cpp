#include "scriptapi/filters/DisplacementMapFilter.h"

#include "scriptapi/display/BitmapData.h"
#include "scriptapi/geom/Point.h"

static constexpr EnumName kModes[]
    = { { "wrap", DisplacementMapFilter::kWrap }, { "clamp", DisplacementMapFilter::kClamp },
          { "ignore", DisplacementMapFilter::kIgnore }, { "color", DisplacementMapFilter::kColor }, { nullptr, 0 } };

void DisplacementFilterObject::assign(const BitmapFilter& filter)
{
    const auto& other = static_cast<const DisplacementMapFilter&>(filter);
    m_record.mapPoint = other.mapPoint;
    m_record.componentX = other.componentX;
    m_record.componentY = other.componentY;
    m_record.scaleX = other.scaleX;
    m_record.scaleY = other.scaleY;
    m_record.mode = other.mode;
    m_record.color = other.color;
    m_record.SetMap(other.GetMap());
}

BitmapDataObject* DisplacementFilterObject::get_mapBitmap()
{
    PlayerBitmapData* const map = m_record.GetMap();
    return map ? BitmapDataObject::createWithBitmap(toplevel(), map) : nullptr;
}

void DisplacementFilterObject::set_mapBitmap(BitmapDataObject* map)
{
    toplevel()->checkNullArgument(map, "mapBitmap");
    m_record.SetMap(&map->checked());
}

VMObject* DisplacementFilterObject::get_mapPoint()
{
    return toplevel()->makePoint(m_record.mapPoint.x, m_record.mapPoint.y);
}

void DisplacementFilterObject::set_mapPoint(PointObject* point)
{
    toplevel()->checkNullArgument(point, "mapPoint");
    m_record.mapPoint = { TruncateToInt(point->slots.x), TruncateToInt(point->slots.y) };
}

void DisplacementFilterObject::setComponent(int& component, uint32_t channel)
{
    component = int(channel);
    m_record.SetMap(m_record.GetMap()); // which is read anew
}

String* DisplacementFilterObject::get_mode()
{
    return toplevel()->lookupEnumName(kModes, "mode", m_record.mode);
}

void DisplacementFilterObject::set_mode(String* mode)
{
    m_record.mode = toplevel()->lookupEnumValue(kModes, "mode", mode);
}
