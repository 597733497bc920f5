#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "attribute/target.h"
#include "certificate/information.h"
#include "cms/base/buffer.h"

// Data that getters have created for the application and returned by address. It belongs to the handle, and is freed with it.
class GetterStorage {
public:
    // Hold this while using the other members: environments have no lock of their own. Recursive, because a trace hook may call getters while one is
    // running.
    std::recursive_mutex lock;

    // Keeps the result for an attribute until the same attribute is read again. A result that has not changed stays at its address.
    const ZVTBuffer& keep(int id, const ZVTBuffer& answer);

    // Descriptions of the peer's certificate. One that the application has seen is not freed before the connection.
    struct PeerCertificate {
        ZVTBuffer certificate;
        CertDataArray description;
    };
    std::vector<std::unique_ptr<PeerCertificate>> peerCertificates;

private:
    std::map<int, ZVTBuffer> d_answers;
};

// The storage of a handle, created on first use.
GetterStorage& getGetterStorage(const Target& target);
