#pragma once

#include "codec/tls/hello.h"

// The messages of a recorded handshake, for all versions with the same framing. Frame is the codec of one message.
//
// Decoding never fails. If the recording starts with a hello in SSLv2 format, that is its first child. Bytes that are no message end the list as one
// opaque child.
template <class Frame>
class HandshakeTranscript : public zvtsslDissector_Composite {
public:
    static constexpr unsigned maxMessages = 100;  // further messages are omitted

    void decode(zvtsslData& data) override {
        clear();
        while (data.getRemaining() != 0 && count() < maxMessages) {
            if (add<Frame>(data) || (empty() && add<SSLV2ClientHello>(data)))
                continue;
            add<zvtsslDissector_Opaque>(data);
            return;
        }
    }
    void encode(zvtsslData&) override {}

    unsigned count() const override { return static_cast<unsigned>(d_children.size()); }
    using zvtsslDissector_Composite::at;
    const zvtsslDissector& at(unsigned index) const override {
        if (index >= d_children.size())
            throwOutOfRange();
        return *d_children[index];
    }
    void clear() { d_children.clear(); }

private:
    std::vector<std::unique_ptr<zvtsslDissector>> d_children;

    template <class Child>
    bool add(zvtsslData& data) {
        const unsigned start = data.getPosition();
        try {
            auto child = std::make_unique<Child>();
            child->decode(data);
            d_children.push_back(std::move(child));
            return true;
        } catch (const ZVTException&) {
            data.setPosition(start);
            return false;
        }
    }
};
