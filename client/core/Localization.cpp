#include "client/core/Localization.h"

#include "client/framework/App.h"
#include "engine/assets/AssetKinds.h"
#include "engine/assets/Catalog.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::App;

Localization::Localization() {
    if (mDictionary.empty()) SwitchLan(OwnTable);
}

std::string Localization::Get(const std::string& key) {
    const auto found = mDictionary.find(key);
    if (found == mDictionary.end()) return key;

    // Tables have "@@" in place of "=", which would end a cell. Non-breaking spaces keep labels on one line.
    const std::string text = engine::ReplaceAll(found->second, "@@", "=");
    return engine::ReplaceAll(text, " ", Non_breaking_space);
}

std::string Localization::Get1(const std::string& key) {
    const auto found = mDictionary.find(key);
    return found == mDictionary.end() ? key : found->second;
}

bool Localization::Exists(const std::string& key) { return mDictionary.contains(key); }

void Localization::SwitchLan(const std::string& name) {
    mDictionary.clear();
    loading.Stop();
    loading = App::Instance()->StartTask(Load(name));
}

engine::Task<> Localization::Load(std::string name) {
    const auto load = engine::Catalog::OfSpace().LoadAsset<engine::TextFile>(name);
    co_await load;
    if (!load->Result()) {
        engine::LogError("Can't load the language table {0}: {1}", name, load->Error());
    } else if (!LoadCSV(load->Result()->bytes)) {
        engine::LogError("The language table {0} has no header", name);
    }
}

bool Localization::LoadCSV(std::string bytes) {
    ByteReader reader(std::move(bytes));
    const ByteReader::Row* header = reader.ReadCSV();
    if (!header || header->size < 2) return false;
    while (const ByteReader::Row* row = reader.ReadCSV()) AddCSV(*row);
    return true;
}

void Localization::AddCSV(const ByteReader::Row& row) {
    if (row.size >= 2) mDictionary[row[0]] = row[1];
}

void LocalizationHelper::OnStarted() {
    started = true;
    Localize();
}

void LocalizationHelper::OnEnabled() {
    // The first call comes before OnStarted(), which translates the label then.
    if (started) Localize();
}

void LocalizationHelper::Localize() {
    const auto label = GetComponent<engine::ui::Label>();
    if (!label) return;
    // Without a key, the label's own text is the key.
    if (_key.empty()) _key = label->Text();
    if (Localization::Exists(_key)) label->SetText(Localization::Get(_key));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
