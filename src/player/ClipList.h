#pragma once

class ScriptThread;

// All timelines of a player, oldest first. An entry is null where one has gone: the list keeps
// none alive.
class ClipList {
public:
    ~ClipList();

    // While one of these lives, indexes stay what they are.
    class Walk {
    public:
        explicit Walk(ClipList& list)
            : m_list(list)
        {
            m_list.m_walks++;
        }
        ~Walk() { m_list.m_walks--; }
        Walk(const Walk&) = delete;
        Walk& operator=(const Walk&) = delete;

    private:
        ClipList& m_list;
    };

    void AddClip(ScriptThread* clip);
    void ForgetClip(const ScriptThread* clip);
    void CompactClips(); // unless a Walk lives

    ScriptThread** clips = nullptr;
    int clipCount = 0;

private:
    int m_capacity = 0;
    int m_walks = 0;
};
