#pragma once

#include "client/ui/list/ScrollViewPanel.h"
#include "engine/scene/Application.h"
#include "engine/ui/widgets/Label.h"

namespace Hotfix {

/// Lets something happen at once, and after that a few times a second at most, however often it is wanted.
class Pace {
public:
    explicit Pace(double interval = 0.2) : m_interval(interval) {}

    void Want() { m_wanted = true; }
    /// True once for what was wanted.
    bool IsDue() {
        const double now = engine::Now();
        if (!m_wanted || now < m_next) return false;
        m_wanted = false;
        m_next = now + m_interval;
        return true;
    }

private:
    const double m_interval;
    bool m_wanted = false;
    double m_next = 0;
};

/// A page with a list of T that keeps its place while entries change, and words for when there are none.
template <typename T>
class RowPage : public Telvo::Zuzi::QEL::UI::ScrollViewPanel<std::shared_ptr<T>> {
    using Base = Telvo::Zuzi::QEL::UI::ScrollViewPanel<std::shared_ptr<T>>;
    using Item = Telvo::Zuzi::QEL::UI::DynamicInfinityItem;

public:
    using Entries = std::vector<std::shared_ptr<T>>;

    engine::Ref<engine::ui::Label> empty;

    void OnCreated() override {
        this->InitRendererList(
            {this, [this](Item& item) { Choose(**item.template GetData<std::shared_ptr<T>>()); }}, {},
            {this, &RowPage::Refresh});
    }
    /// The base's would go to the list's beginning.
    void OnEnabled() override { Refresh(); }
    void OnFrame() override {
        if (m_pace.IsDue()) Refresh();
    }

    BOOST_DESCRIBE_CLASS(RowPage, (Base), (empty), (), ())

protected:
    virtual Entries Collect() = 0;
    /// What the user can do while these are all.
    virtual std::string Hint(const Entries& entries) const = 0;
    virtual void Choose(T& entry) = 0;

    /// The entries may be other ones by now.
    void Changed() { m_pace.Want(); }

private:
    void Refresh() {
        auto& list = *this->m_Dlist;
        auto& entries = this->m_dataList->entries;
        Entries next = Collect();
        const bool sameCount = next.size() == entries.size();
        entries = std::move(next);
        const std::string hint = Hint(entries);
        empty->SetText(hint);
        empty->Owner().SetActive(!hint.empty());
        if (!list.HasInited()) return;
        if (!list.GetDataProvider()) return list.SetDataProvider(this->m_dataList);
        if (!sameCount) return list.RefreshDataProvider();
        // Rows that stay don't lose the finger that is on them.
        for (Item* row : list.Owner().template GetComponentsBelow<Item>())
            if (row->DRect()) row->SetData(this->m_dataList->At(row->DRect()->Index));
    }

    Pace m_pace;
};

}  // namespace Hotfix
