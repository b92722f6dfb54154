#pragma once

/// Holds the switch for bloom and fog, which scene scripts set.
class ProcessingManager {
public:
    static ProcessingManager& Instance() {
        static ProcessingManager manager;
        return manager;
    }

    bool OpenProcessing = false;
};
