#pragma once

#include "client/avatar/clients/SentenceClients.h"
#include "client/avatar/kit/Singletons.h"

// Base classes for singletons of the clients in SentenceClients.h, which make avatars from sentences. Derive
// one class for each server address:
//
//     class Client : public NetworkManager_SCI<Client> {
//         friend InnerClassSingleton;
//         Client() : NetworkManager_SCI(url) {}
//     };

namespace LOM::Moxel {

template <typename T, typename Client>
class NetworkManager_BaseSCI : public Ivra::InnerClassSingleton<T>, public Client {
protected:
    explicit NetworkManager_BaseSCI(std::string url) : Client(std::move(url)) {}
};

template <typename T>
class NetworkManager_SCI : public NetworkManager_BaseSCI<T, SentenceClient> {
protected:
    explicit NetworkManager_SCI(std::string url = {})
        : NetworkManager_BaseSCI<T, SentenceClient>(std::move(url)) {}
};

namespace Vela {

template <typename T>
class NetworkManager_SCI : public NetworkManager_BaseSCI<T, SentenceClient> {
protected:
    explicit NetworkManager_SCI(std::string url = {})
        : NetworkManager_BaseSCI<T, SentenceClient>(std::move(url)) {}
};

}  // namespace Vela

namespace Tarn {

template <typename T>
class NetworkManager_SCI : public NetworkManager_BaseSCI<T, SentenceClient> {
protected:
    explicit NetworkManager_SCI(std::string url = {})
        : NetworkManager_BaseSCI<T, SentenceClient>(std::move(url)) {}
};

}  // namespace Tarn

}  // namespace LOM::Moxel
