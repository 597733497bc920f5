#pragma once

#include <span>
#include <string_view>

#include "catalogue/names.h"
#include "cms/base/exception.h"

ZVT_DECLARE_EXCEPTION(zvtsslAPIListException);  // a list of application protocols was refused

// The application protocols that a connection offers or accepts, in order of preference. Initially empty: nothing is offered.
class ZVTAPIList : public NameTexts {
public:
    void setAPIList(const NameList& list);  // throws zvtsslAPIListException if the list is empty, or a name unknown or repeated
    const NameList& getAPIList() const { return d_list; }
    void clear() { d_list.clear(); }
    ZVTString getAPIBuffer() const { return write(d_list); }  // the names, joined by commas

protected:
    ZVTAPIList(std::span<const std::string_view> allowed, const char* refusal) : d_allowed(allowed), d_refusal(refusal) {}
    ~ZVTAPIList() = default;

private:
    std::span<const std::string_view> d_allowed;
    const char* d_refusal;
    NameList d_list;
};

class ZVTAPIList_ALPN : public ZVTAPIList {
public:
    ZVTAPIList_ALPN();
};

class ZVTAPIList_NPN : public ZVTAPIList {
public:
    ZVTAPIList_NPN();
};
