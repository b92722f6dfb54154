#pragma once

#include "client/ui/list/ScrollViewPanel.h"
#include "engine/scene/Application.h"
#include "engine/ui/widgets/Label.h"

namespace Hotfix {

/// Limits how often something is updated: at once after the first RequestUpdate(), and then at most once per
/// interval (in seconds).
class Throttle {
public:
    explicit Throttle(double interval = 0.2) : m_interval(interval) {}

    void RequestUpdate() { m_isRequested = true; }
    /// Returns whether to update now. Returns true once after one or more calls of RequestUpdate(), as soon
    /// as the interval has passed.
    bool IsDue() {
        const double now = engine::Now();
        if (!m_isRequested || now < m_nextUpdateAt) return false;
        m_isRequested = false;
        m_nextUpdateAt = now + m_interval;
        return true;
    }

private:
    const double m_interval;
    bool m_isRequested = false;
    /// The engine::Now() before which there is no further update.
    double m_nextUpdateAt = 0;
};

/// A page with a list of T, and a hint for when the list is empty. The scroll position doesn't change when
/// the entries do.
template <typename T>
class RowPage : public Telvo::Zuzi::QEL::UI::ScrollViewPanel<std::shared_ptr<T>> {
    using Base = Telvo::Zuzi::QEL::UI::ScrollViewPanel<std::shared_ptr<T>>;
    using Item = Telvo::Zuzi::QEL::UI::DynamicInfinityItem;

public:
    using Entries = std::vector<std::shared_ptr<T>>;

    engine::Ref<engine::ui::Label> empty;

    void OnCreated() override {
        // The data of a row is the shared pointer to its entry.
        const auto onSelected = [this](Item& row) {
            OnEntryChosen(**row.template GetData<std::shared_ptr<T>>());
        };
        // The list calls Refresh() when it's ready.
        this->InitRendererList({this, onSelected}, /*OnUpdate=*/{}, {this, &RowPage::Refresh});
    }
    /// Replaces the base class's function, which would scroll to the beginning of the list.
    void OnEnabled() override { Refresh(); }
    void OnFrame() override {
        if (m_throttle.IsDue()) Refresh();
    }

    BOOST_DESCRIBE_CLASS(RowPage, (Base), (empty), (), ())

protected:
    /// Returns the entries to list.
    virtual Entries Collect() = 0;
    /// Returns the hint to show with `entries`, such as what to do if there are none. Empty for no hint.
    virtual std::string Hint(const Entries& entries) const = 0;
    virtual void OnEntryChosen(T& entry) = 0;

    /// Updates the list soon. Call this when the entries may have changed.
    void RefreshSoon() { m_throttle.RequestUpdate(); }

private:
    /// Shows the current entries, and a hint if there is one.
    void Refresh() {
        auto& list = *this->m_Dlist;
        auto& entries = this->m_dataList->entries;
        Entries newEntries = Collect();
        const bool hasSameCount = newEntries.size() == entries.size();
        entries = std::move(newEntries);

        const std::string hint = Hint(entries);
        empty->SetText(hint);
        empty->Owner().SetActive(!hint.empty());

        // The list calls this function again when it's initialised; see OnCreated().
        if (!list.HasInited()) return;
        // SetDataProvider() scrolls to the beginning, so call it only once. RefreshDataProvider() interrupts
        // touches on the rows, so call it only if their number changes.
        if (!list.GetDataProvider())
            list.SetDataProvider(this->m_dataList);
        else if (!hasSameCount)
            list.RefreshDataProvider();
        else
            UpdateRows();
    }
    /// Keeps the rows and only changes their data, so that a touch on a row isn't interrupted.
    void UpdateRows() {
        for (Item* row : this->m_Dlist->Owner().template GetComponentsBelow<Item>())
            if (row->DRect()) row->SetData(this->m_dataList->At(row->DRect()->Index));
    }

    Throttle m_throttle;
};

}  // namespace Hotfix
