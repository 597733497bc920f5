#pragma once

#include "codec/display/handshaketranscript.h"
#include "codec/tls13/messages.h"

// The recorded handshake of a TLS 1.3 connection as text, for the transcript attribute and for traces.

class TLSV13HandshakeTransscriptDissector : public HandshakeTranscript<TLSV13Handshake> {
public:
    ZVT_KINDS("TLSV13HandshakeTransscriptDissector", "zvtsslDissector_Composite")
    // Throws if a complete message has an invalid body; the output so far stays.
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Three visitors, each of which prints all hellos of one kind in a transcript in full.
class TLSV13HelloDisplayer : public zvtsslDissectorSnoop {
public:
    TLSV13HelloDisplayer(std::ostream& out, int indentation, const ZVTString& armourLabel) : os(out), indent(indentation), label(armourLabel) {}

protected:
    std::ostream& os;
    int indent;
    ZVTString label;
};

class tlsv13clienthellodisplayer : public TLSV13HelloDisplayer {
public:
    using TLSV13HelloDisplayer::TLSV13HelloDisplayer;
    void visit(const zvtsslDissector& node) override;
};

class tlsv13serverhellodisplayer : public TLSV13HelloDisplayer {  // also for a HelloRetryRequest
public:
    using TLSV13HelloDisplayer::TLSV13HelloDisplayer;
    void visit(const zvtsslDissector& node) override;
};

class tlsv13encryptedextensionsdisplayer : public TLSV13HelloDisplayer {
public:
    using TLSV13HelloDisplayer::TLSV13HelloDisplayer;
    void visit(const zvtsslDissector& node) override;
};
