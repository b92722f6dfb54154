#include "samples/ToolsPage.h"

#include "client/facade/desktop/FolderBrowserHelper.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

using namespace engine;

// Turns logging off. Usually the client's start-up does that, but this scene opens without the start-up.
void ToolsPage::OnCreated() { Logger::Shared().SetEnabled(false); }

void ToolsPage::OnStarted() {
    // The pictures that the developer tools write, in the order of their creation.
    constexpr const char* Names[] = {"source", "testpng", "testpng2"};
    for (size_t i = 0; i < std::min(pictures.size(), std::size(Names)); ++i) {
        const std::string file = Format("{0}/Tools/{1}.png", folders::Persistent(), Names[i]);
        pictures[i]->SetPicture(Texture::Decode(files::Read(file)));
    }
    folder->onClick += [] { FolderBrowserHelper::OpenFolder(folders::Persistent() + "/Tools"); };

    chooser->objList = entries;
    // Activate the chosen environment only. `number` begins with 1.
    chooser->onChooseEnvironment = [this](int32_t number) {
        for (size_t i = 0; i < environments.size(); ++i)
            environments[i]->SetActive(static_cast<int32_t>(i) + 1 == number);
    };

    // Choose the first environment, as a tap on its entry would.
    chooser->OnUIEventListener("Env1", *entries.front());
}

/// Shows the latest video frame that the tool has written, and how many there are.
void ToolsPage::OnFrame() {
    // `framesValue` is the number of written video frames.
    const bool hasNewFrame = film->framesValue != m_written;
    if (!hasNewFrame) return;
    m_written = film->framesValue;
    frame->SetPicture(film->vp->Picture());
    written->SetText(Format("已写出 {0} 张", m_written));
}
