#pragma once

/// The switch for bloom and fog. Scene scripts turn it on.
class ProcessingManager {
public:
    static ProcessingManager& Instance() {
        static ProcessingManager manager;
        return manager;
    }

    bool OpenProcessing = false;
};
