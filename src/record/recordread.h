#pragma once

#include "state/handle.h"

// Reading, from the top: SSL_Read delivers application data, ReadMsg one handshake message or the content of one other record.
//
// What is at hand always stands in recordData and recordLength, and its type in recordHeader[0]. As long as recordLength is not 0, the calls
// below answer with what is there and read nothing: whoever takes a message or the content of a record sets recordLength to 0.
//
// All answer counts or negative codes; emptyRecord stands for a record without content, after which the next one is due. When the socket would
// block, they answer wouldBlock or wantRead; the next call goes on where this one stopped. In non-blocking handshakes ReadMsg throws the want-read
// event instead. GetV3Header never does: that is where nearly every wait begins, and an exception costs as much as a dozen records.

// The next record: its length, after which recordHeader holds its type. A buffered handshake message counts as a record of its own.
// badMessage for bytes that are no record (an SSLv2 hello; they stand in recordHeader), otherVersion for another version, peerClosed when the peer
// closed.
int GetV3Header(SSLHandle& shp);

// Reads and opens that record. Of handshake records it makes whole messages, however the peer has cut them, and gives one at each call.
// Application data that fit into `room` may be opened there: the caller takes all of them at once.
int ReadMsg(SSLHandle& shp, std::span<std::uint8_t> room = {});

// Application data of that record, at most `capacity` bytes; the rest stays for the next call.
int SSL_Read(SSLHandle& shp, std::uint8_t* destination, int capacity);

// Makes readBuffer hold at least so many bytes and points recordData to its start.
void GetReadBuf(SSLHandle& shp, std::uint32_t size);

// For the end of a call that has read. Unless input waits in readBuffer, it is wiped and left to the next connection that this thread reads from.
void releaseReadBuffer(SSLHandle& shp);

// The record of `length` bytes in readBuffer has left no plaintext there, and need not be wiped.
void noteOpenedElsewhere(SSLHandle& shp, std::uint32_t length);

// Checks and opens the record of `length` bytes at recordData, where it stands or into `room`, as the read direction demands. For ReadMsg.
int openRecord(SSLHandle& shp, std::uint32_t length, std::span<std::uint8_t> room = {});
