#pragma once

typedef struct ossl_lib_ctx_st OSSL_LIB_CTX;

// libcrypto detects a fork by the process number. But the first process of every PID namespace has the same number, so workers that each run alone in
// such a namespace would draw the same random numbers. Therefore the generators of the library's contexts are reseeded after every fork, before
// anything is drawn from them. This does not reach the generator inside the FIPS module, from which the module makes its keys.
void zvtKeepSeeded(OSSL_LIB_CTX* library);  // registers a context that is never freed
void zvtRenewSeeds();                       // call this before drawing random numbers, directly or through libcrypto; throws if no seed can be had
