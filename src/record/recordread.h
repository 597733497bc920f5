#pragma once

#include "state/handle.h"

// Reading, from the top: SSL_Read delivers application data, ReadMsg one handshake message or the content of one other record.
//
// The current content is always in recordData and recordLength, and its type in recordHeader[0]. As long as recordLength is not 0, the functions
// below return what is there, and read nothing. So any code that takes a message or the content of a record must set recordLength to 0.
//
// All functions return counts or negative codes. emptyRecord means a record without content: go on with the next one. If the socket would block, they
// return wouldBlock or wantRead, and the next call continues where this one stopped. If handshakes are non-blocking, ReadMsg throws the want-read
// event instead, even for application data. GetV3Header never does: nearly every wait begins there, and an exception costs as much as a dozen
// records.

// Reads the header of the next record, and returns its length; recordHeader then holds its type. A buffered handshake message counts as a record of
// its own. Returns badMessage for bytes that are no record (an SSLv2 hello; they stay in recordHeader), otherVersion for another version, peerClosed
// if the peer has closed.
int GetV3Header(SSLHandle& shp);

// Reads and opens the next record, with its header if GetV3Header has not read that. Assembles whole handshake messages, however the peer has split
// them, and returns one per call. Application data that fits into `room` may be decrypted there; then the caller takes all of it at once.
int ReadMsg(SSLHandle& shp, std::span<std::uint8_t> room = {});

// Copies the application data of the current record, or of the next one, at most `capacity` bytes. The rest stays for the next call.
int SSL_Read(SSLHandle& shp, std::uint8_t* destination, int capacity);

// Makes readBuffer hold at least `size` bytes, and points recordData to its start.
void GetReadBuf(SSLHandle& shp, std::uint32_t size);

// Call this at the end of a call that has read. Unless input is waiting in readBuffer, the buffer is wiped, and kept for the next connection that
// this thread reads from.
void releaseReadBuffer(SSLHandle& shp);

// The record of `length` bytes in readBuffer was decrypted elsewhere, so there is no plaintext to wipe.
void noteOpenedElsewhere(SSLHandle& shp, std::uint32_t length);

// Verifies and opens the record of `length` bytes at recordData, in place or into `room`, as the read direction demands. For ReadMsg.
int openRecord(SSLHandle& shp, std::uint32_t length, std::span<std::uint8_t> room = {});
