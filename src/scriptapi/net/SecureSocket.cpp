#include "scriptapi/net/SecureSocket.h"

#include "net/PlatformSecureSocket.h"
#include "player/CorePlayer.h"
#include "scriptapi/security/X509Certificate.h"
#include "vm/lib/ByteArray.h"

bool SecureSocketClass::get_isSupported()
{
    return PlatformSecureSocket::IsAvailable();
}

void SecureSocketObject::checkConstruct(ClassClosure* cls)
{
    if (!PlatformSecureSocket::IsAvailable())
        static_cast<MovieToplevel*>(cls->toplevel())->throwIllegalOperationError(ScriptError::NotAvailable);
}

void SecureSocketObject::addBinaryChainBuildingCertificate(ByteArrayObject* certificate, bool trusted)
{
    if (!certificate || !certificate->get_length()
        || !PlatformSecureSocket::IsCertificate(certificate->data(), certificate->get_length()))
        toplevel()->throwArgumentError(ScriptError::InvalidParameter);
    const auto* const bytes = reinterpret_cast<const char*>(certificate->data());
    m_known.push_back({ std::string(bytes, certificate->get_length()), trusted });
}

PlatformSocket* SecureSocketObject::makeSocket(SocketListener* listener)
{
    auto* const socket = new PlatformSecureSocket(player(), listener);
    for (const KnownCertificate& known : m_known)
        socket->AddCertificate(known.bytes.data(), uint32_t(known.bytes.size()), known.isTrusted);
    m_certificate = nullptr;
    m_hasResult = false;
    return socket;
}

void SecureSocketObject::connectionEnds(PlatformSocket& socket)
{
    const auto& secure = static_cast<const PlatformSecureSocket&>(socket);
    m_certificate = secure.Certificate();
    m_result = secure.Result();
    m_hasResult = true;
}

VMObject* SecureSocketObject::get_serverCertificate()
{
    return m_certificate ? X509CertificateObject::make(toplevel(), m_certificate) : nullptr;
}
