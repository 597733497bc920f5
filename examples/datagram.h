/* DTLS over UDP sockets. The library does not touch a datagram socket itself: these are the functions that it calls. */
#ifndef EXAMPLES_DATAGRAM_H
#define EXAMPLES_DATAGRAM_H

/* The library repeats lost messages, but only while it is being called. So no wait for a datagram is longer than this. */
enum { datagramWaitMilliseconds = 200 };

/* Sets the two callbacks of an environment. ZVT_FD of each connection must then be a connected UDP socket that is non-blocking or has an SO_RCVTIMEO:
 * otherwise one lost datagram would stop the handshake for ever. Returns the library's code. */
int use_datagrams(void* env);

/* Opens a socket on this machine that waits for clients; port 0 means any port. Returns -1 after a failure. */
int open_datagram_listener(int port);

/* Like accept(): returns a socket that is connected to the next client, with its hello still unread, or -1 with errno EAGAIN if there is none.
 * Replaces the listener's descriptor, so only one thread at a time may call this. */
int accept_datagram_client(int* listener);

#endif
