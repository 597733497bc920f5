#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "attribute/target.h"
#include "certificate/information.h"
#include "cms/base/buffer.h"

// What getters made for the application and handed out by address. It belongs to the handle and lives as long.
class GetterStorage {
public:
    // Held by whoever uses the rest: environments have no lock of their own. Recursive, since a trace hook may call getters while one is at work.
    std::recursive_mutex lock;

    // Keeps the answer to an attribute until the same one is read again. An answer that has not changed stays where it is.
    const ZVTBuffer& keep(int id, const ZVTBuffer& answer);

    // Descriptions of the peer's certificate. One that the application has seen is never freed before the connection.
    struct PeerCertificate {
        ZVTBuffer certificate;
        CertDataArray description;
    };
    std::vector<std::unique_ptr<PeerCertificate>> peerCertificates;

private:
    std::map<int, ZVTBuffer> d_answers;
};

// The storage of a handle, made when it is first needed.
GetterStorage& getGetterStorage(const Target& target);
