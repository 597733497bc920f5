/* DTLS over UDP sockets. The library does not touch a datagram socket itself: these are the functions that it calls. */
#ifndef EXAMPLES_DATAGRAM_H
#define EXAMPLES_DATAGRAM_H

/* The library sends again what got lost, but only while it is called. So no wait for a datagram is longer than this. */
enum { datagramWaitMilliseconds = 200 };

/* Gives an environment the two callbacks. ZVT_FD of each connection is then a connected UDP socket, which does not block or has an SO_RCVTIMEO:
 * else one lost datagram would stop the handshake for good. Answers the library's code. */
int use_datagrams(void* env);

/* A socket of this machine that waits for clients; -1 after a failure. Port 0: any. */
int open_datagram_listener(int port);

/* Like accept(): a socket that is connected to the next client, with its hello still unread; -1 and errno EAGAIN when none has come. The listener
 * is another descriptor afterwards, so one thread at a time may call this. */
int accept_datagram_client(int* listener);

#endif
