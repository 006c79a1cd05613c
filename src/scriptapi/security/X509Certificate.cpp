#include "scriptapi/security/X509Certificate.h"

#include "Player/slots/security.h"
#include "memory/CharString.h"
#include "vm/String.h"
#include "vm/lib/ByteArray.h"

X509CertificateObject* X509CertificateObject::make(MovieToplevel* toplevel, const ServerCertificateRef& certificate)
{
    X509CertificateObject* const made = createX509Certificate(toplevel->playerClass<"X509Certificate">());
    made->m_certificate = certificate;
    return made;
}

// Two for each byte.
String* X509CertificateObject::digits(const std::string& number)
{
    static constexpr char kDigits[] = "0123456789abcdef";
    String* made = nullptr;
    if (!number.empty()) {
        CharString text;
        for (const char byte : number) {
            text.AppendChar(kDigits[uint8_t(byte) >> 4]);
            text.AppendChar(kDigits[byte & 15]);
        }
        made = core()->newStringUTF8(text.Text(), text.Length());
    }
    return made;
}

String* X509CertificateObject::identifier(const std::string& numbers)
{
    return core()->concatStrings(core()->internCString("OID."), core()->newStringUTF8(numbers.c_str()));
}

ByteArrayObject* X509CertificateObject::bytes(const std::string& content)
{
    if (content.empty())
        return nullptr;
    auto* const array = static_cast<ByteArrayObject*>(toplevel()->builtinClasses()->getClass("ByteArray")->newObject());
    array->write(content.data(), uint32_t(content.size()));
    array->set_position(0);
    return array;
}

VMObject* X509CertificateObject::name(ServerCertificate::Name name)
{
    X500DistinguishedNameObject* const made
        = createX500DistinguishedName(toplevel()->playerClass<"X500DistinguishedName">());
    made->setName(m_certificate, name);
    return made;
}

VMObject* X509CertificateObject::date(const SYSTEMTIME& time)
{
    constexpr double kTicksAMs = 10000;
    constexpr double kMsTo1970 = 11644473600000; // from 1601 on
    FILETIME ticks = {};
    SystemTimeToFileTime(&time, &ticks);
    const double ms = double(uint64_t(ticks.dwHighDateTime) << 32 | ticks.dwLowDateTime) / kTicksAMs - kMsTo1970;
    return Construct(toplevel()->builtinClasses()->getClass("Date"), ms);
}

void X500DistinguishedNameObject::setName(const ServerCertificateRef& certificate, ServerCertificate::Name name)
{
    m_certificate = certificate;
    m_name = name;
}

String* X500DistinguishedNameObject::field(const char16_t* key)
{
    String* made = nullptr;
    {
        std::u16string value;
        if (m_certificate->FindNameField(m_name, key, value))
            made = core()->newStringUTF16(value.data(), int(value.size()));
    }
    return made;
}

String* X500DistinguishedNameObject::toString()
{
    const std::u16string& text = m_certificate->NameText(m_name);
    return text.empty() ? nullptr : core()->newStringUTF16(text.data(), int(text.size()));
}
