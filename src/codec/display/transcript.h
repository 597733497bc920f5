#pragma once

#include "codec/display/handshaketranscript.h"
#include "codec/tls/handshake.h"

// The recorded handshake of a connection up to TLS 1.2 as text, for the transcript attribute.

class SSLV3HandshakeTransscriptDissector : public HandshakeTranscript<SSLV3Handshake> {
public:
    ZVT_KINDS("SSLV3HandshakeTransscriptDissector", "zvtsslDissector_Composite")
    // Throws when a whole message has a bad body; what was written before stays.
    std::ostream& display(std::ostream& out, int indent, const ZVTString& label) const override;
};

// Two visitors that print the hellos of one kind in full. The walk goes through the whole transcript each time one is met, so with two
// hellos of a kind both are printed at both places.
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
