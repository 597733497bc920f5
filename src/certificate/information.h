#pragma once

#include <cstdint>

#include "cms/asn1/certificate.h"
#include "cms/crypto/factory.h"
#include "zvtssl.h"

// Describes a certificate to the application, as an array of the CERT_INFO_ elements of the public header. The label is that of an own key, or empty.
// Returns 0, or a code without changing the outputs.
int cms_getNewCertData(ZVTASNCBuffer certificate, cms_cert_data_elem_t*& elements, std::uint32_t& count, const ZVTKRYAlgorithmFactory* factory,
                       const ZVTString& label);
void cms_freeNewCertData(cms_cert_data_elem_t* elements, std::uint32_t count);

// Owns an array from cms_getNewCertData.
struct CertDataArray {
    cms_cert_data_elem_t* elements = nullptr;
    std::uint32_t count = 0;

    CertDataArray() = default;
    CertDataArray(const CertDataArray&) = delete;
    CertDataArray& operator=(const CertDataArray&) = delete;
    ~CertDataArray() {
        if (elements != nullptr)
            cms_freeNewCertData(elements, count);
    }
};
