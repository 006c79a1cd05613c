#include "display/node/ChildOrder.h"

#include "display/SObject.h"

#include <algorithm>

static constexpr size_t kMostInBlock = 256;

ChildOrder::ChildOrder(SObject* firstChild)
{
    m_numbers.init(0);
    for (SObject* child = firstChild; child; child = child->nextSibling)
        Append(child);
}

ChildOrder::~ChildOrder()
{
    m_numbers.destroy();
}

size_t ChildOrder::PlaceOf(const SObject* child) const
{
    uint32_t number = 0;
    m_numbers.get(child, &number);
    const auto block = std::ranges::find(m_blocks, number, [](const auto& b) { return b->number; });
    return size_t(block - m_blocks.begin());
}

void ChildOrder::Append(SObject* child)
{
    if (m_blocks.empty() || m_blocks.back()->children.size() == kMostInBlock)
        m_blocks.push_back(std::make_unique<Block>(++m_lastNumber));
    m_blocks.back()->children.push_back(child);
    m_numbers.put(child, m_blocks.back()->number);
}

void ChildOrder::Split(size_t place)
{
    std::vector<SObject*>& first = m_blocks[place]->children;
    const auto middle = first.begin() + ptrdiff_t(first.size() / 2);
    auto second = std::make_unique<Block>(++m_lastNumber);
    second->children.assign(middle, first.end());
    first.erase(middle, first.end());
    for (const SObject* child : second->children)
        m_numbers.put(child, second->number);
    m_blocks.insert(m_blocks.begin() + ptrdiff_t(place) + 1, std::move(second));
}

void ChildOrder::Add(SObject* child)
{
    if (!child->nextSibling) {
        Append(child);
        return;
    }
    const size_t place = PlaceOf(child->nextSibling);
    Block& block = *m_blocks[place];
    block.children.insert(std::ranges::find(block.children, child->nextSibling), child);
    m_numbers.put(child, block.number);
    if (block.children.size() > kMostInBlock)
        Split(place);
}

void ChildOrder::Drop(SObject* child)
{
    const size_t place = PlaceOf(child);
    std::vector<SObject*>& children = m_blocks[place]->children;
    children.erase(std::ranges::find(children, child));
    m_numbers.remove(child);
    if (children.empty())
        m_blocks.erase(m_blocks.begin() + ptrdiff_t(place));
}

SObject* ChildOrder::At(int index) const
{
    auto left = size_t(index);
    auto block = m_blocks.begin();
    for (; left >= (*block)->children.size(); ++block)
        left -= (*block)->children.size();
    return (*block)->children[left];
}

int ChildOrder::IndexOf(const SObject* child) const
{
    const size_t place = PlaceOf(child);
    const std::vector<SObject*>& children = m_blocks[place]->children;
    size_t index = size_t(std::ranges::find(children, child) - children.begin());
    for (size_t i = 0; i < place; i++)
        index += m_blocks[i]->children.size();
    return int(index);
}
