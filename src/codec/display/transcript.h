#pragma once

#include "codec/display/handshaketranscript.h"
#include "codec/tls/handshake.h"

// The recorded handshake of a connection up to TLS 1.2 as text, for the transcript attribute.

class SSLV3HandshakeTransscriptDissector : public HandshakeTranscript<SSLV3Handshake> {
public:
    ZVT_KINDS("SSLV3HandshakeTransscriptDissector", "zvtsslDissector_Composite")
    // Throws if a complete message has an invalid body; the output so far stays.
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Two visitors, each of which prints all hellos of one kind in full. The transcript starts such a visit for each hello that it contains, so if there
// are two of a kind, both are printed in both places.
class clienthellodisplayer : public zvtsslDissectorSnoop {
public:
    clienthellodisplayer(std::ostream& stream, int indentation, const ZVTString& armour) : out(stream), indent(indentation), label(armour) {}
    void visit(const zvtsslDissector& node) override;

private:
    std::ostream& out;
    int indent;
    ZVTString label;
};

class serverhellodisplayer : public zvtsslDissectorSnoop {
public:
    serverhellodisplayer(std::ostream& stream, int indentation, const ZVTString& armour) : out(stream), indent(indentation), label(armour) {}
    void visit(const zvtsslDissector& node) override;

private:
    std::ostream& out;
    int indent;
    ZVTString label;
};
