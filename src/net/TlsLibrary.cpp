#include "net/TlsLibrary.h"

#include "runtime/DirectoryScope.h"

TlsLibrary::TlsLibrary()
    : m_security("secur32.dll", true)
    , m_certificates("crypt32.dll", true)
{
    m_security.Bind(acquireCredentials, "AcquireCredentialsHandleA");
    m_security.Bind(freeCredentials, "FreeCredentialsHandle");
    m_security.Bind(initializeContext, "InitializeSecurityContextA");
    m_security.Bind(deleteContext, "DeleteSecurityContext");
    m_security.Bind(freeBuffer, "FreeContextBuffer");
    m_security.Bind(queryAttributes, "QueryContextAttributesA");
    m_security.Bind(encrypt, "EncryptMessage");
    m_security.Bind(decrypt, "DecryptMessage");
    m_security.Bind(applyToken, "ApplyControlToken");
    m_certificates.Bind(createCertificate, "CertCreateCertificateContext");
    m_certificates.Bind(freeCertificate, "CertFreeCertificateContext");
    m_certificates.Bind(openStore, "CertOpenStore");
    m_certificates.Bind(closeStore, "CertCloseStore");
    m_certificates.Bind(addToStore, "CertAddEncodedCertificateToStore");
    m_certificates.Bind(getChain, "CertGetCertificateChain");
    m_certificates.Bind(freeChain, "CertFreeCertificateChain");
    m_certificates.Bind(verifyPolicy, "CertVerifyCertificateChainPolicy");
    m_certificates.Bind(nameToText, "CertNameToStrW");
    if (!m_security.IsComplete())
        return;
    SCHANNEL_CRED wanted
        = { SCHANNEL_CRED_VERSION, SP_PROT_TLS1_2_CLIENT, SCH_CRED_MANUAL_CRED_VALIDATION | SCH_CRED_NO_DEFAULT_CREDS };
    char package[] = UNISP_NAME_A;
    m_hasCredential = acquireCredentials(nullptr, package, SECPKG_CRED_OUTBOUND, nullptr, &wanted, nullptr, nullptr,
                          &m_credential, nullptr)
        == SEC_E_OK;
}

TlsLibrary::~TlsLibrary()
{
    if (m_hasCredential)
        freeCredentials(&m_credential);
}

std::shared_ptr<const TlsLibrary> TlsLibrarySlot::Get()
{
    if (!lock)
        return nullptr;
    const LockGuard guard(*lock);
    if (!m_library) {
        const SystemDirectoryScope folder;
        m_library = std::make_shared<TlsLibrary>();
    }
    return m_library->IsComplete() ? m_library : nullptr;
}

void TlsLibrarySlot::Unload()
{
    m_library.reset();
}
