#include "net/CrackedURL.h"

#include <cstring>

static bool IsSchemeChar(char c)
{
    return IsAsciiLetter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
}

// Length of the scheme in front of ":", 0 without one. A single letter is a drive.
static int SchemeLength(const char* text)
{
    int length = 0;
    while (IsSchemeChar(text[length]))
        length++;
    return text[length] == ':' && length > 1 && IsAsciiLetter(text[0]) ? length : 0;
}

static uint16_t DefaultPort(const CharString& scheme)
{
    if (scheme.Equals("https"))
        return 443;
    return scheme.Equals("ftp") ? 21 : 80;
}

// "." and ".." parts go; a path never leaves its root.
static void AppendResolvedPath(CharString& out, const char* path, int length)
{
    for (int i = 0; i < length;) {
        int end = i;
        while (end < length && path[end] != '/')
            end++;
        const int partLength = end - i;
        const bool last = end == length;
        if (partLength == 2 && path[i] == '.' && path[i + 1] == '.') {
            int cut = out.Length() - 1; // the closing slash
            while (cut > 0 && out.Text()[cut - 1] != '/')
                cut--;
            if (cut > 0)
                out.Truncate(cut);
        } else if (!(partLength == 1 && path[i] == '.')) {
            out.AppendN(path + i, partLength);
            if (!last)
                out.AppendChar('/');
        }
        i = end + 1;
    }
}

bool CrackedURL::SetUrlRelativeTo(const char* given, const CrackedURL* base, bool systemCodePage)
{
    CharString trimmed;
    while (*given && uint8_t(*given) <= 32)
        given++;
    trimmed.Assign(given);
    trimmed.TrimRight();
    CrackedURL url;
    const char* rest = trimmed.Text();
    if (trimmed.Length() > 8191)
        return SetEmpty(), false;
    for (const char* c = rest; *c; c++) {
        if (uint8_t(*c) < 32 || *c == 127)
            return SetEmpty(), false;
    }

    const int schemeLength = SchemeLength(rest);
    if (schemeLength) {
        url.scheme.Assign(rest, schemeLength);
        url.scheme.ToLower();
        rest += schemeLength + 1;
    } else if (base) {
        url.scheme = base->scheme;
    } else {
        url.scheme = "file";
    }
    const bool isHttp = url.scheme.Equals("http") || url.scheme.Equals("https");
    url.kind = isHttp ? kHttp : url.scheme.Equals("ftp") ? kFtp : url.scheme.Equals("file") ? kLocalFile : kOther;

    const bool namesHost = rest[0] == '/' && rest[1] == '/';
    if (namesHost) {
        rest += 2;
        const int length = int(strcspn(rest, "/?#"));
        CharString authority;
        authority.Assign(rest, length);
        rest += length;
        if (const char* at = strrchr(authority.Text(), '@')) {
            CharString login;
            login.Assign(authority.Text(), int(at - authority.Text()));
            const int colon = int(strcspn(login.Text(), ":"));
            url.user.Assign(login.Text(), colon);
            if (login.Text()[colon])
                url.password = login.Text() + colon + 1;
            authority = CharString(at + 1);
        }
        const char* colon = strrchr(authority.Text(), ':');
        if (colon && !strchr(colon, ']')) {
            const int port = ParseDecimalInt(colon + 1);
            if (port < 1 || port > 65535)
                return SetEmpty(), false;
            url.port = uint16_t(port);
            url.namesPort = true;
            authority.Truncate(int(colon - authority.Text()));
        }
        url.host = authority;
        url.host.ToLower();
        if (url.kind == kLocalFile && !url.host.IsEmpty())
            url.kind = kNetworkFile;
    } else if (!schemeLength && base) {
        url.kind = base->kind;
        url.host = base->host;
        url.port = base->port;
        url.namesPort = base->namesPort;
    }
    if ((url.kind == kHttp || url.kind == kFtp) && url.host.IsEmpty())
        return SetEmpty(), false;
    if (!url.namesPort)
        url.port = DefaultPort(url.scheme);

    const int pathLength = int(strcspn(rest, "?#"));
    if (url.kind == kOther) {
        url.path.Assign(rest, pathLength);
    } else {
        url.path = "/";
        const bool isRelative = !schemeLength && !namesHost && rest[0] != '/' && base;
        if (isRelative) {
            const char* slash = strrchr(base->path.Text(), '/');
            const int folder = pathLength == 0 ? base->path.Length() : slash ? int(slash - base->path.Text()) + 1 : 0;
            url.path.Assign(base->path.Text(), folder);
            if (url.path.IsEmpty())
                url.path = "/";
        }
        const int skip = rest[0] == '/' && pathLength > 0 ? 1 : 0;
        AppendResolvedPath(url.path, rest + skip, pathLength - skip);
    }
    rest += pathLength;
    if (*rest == '?') {
        const int length = int(strcspn(rest, "#"));
        url.query.Assign(rest + 1, length - 1);
        rest += length;
    }
    if (*rest == '#')
        url.fragment = rest + 1;

    url.text = url.scheme;
    url.text.Append(url.kind == kOther && !namesHost ? ":" : "://");
    url.text.Append(url.host);
    if (url.namesPort && url.port != DefaultPort(url.scheme)) {
        url.text.AppendChar(':');
        url.text.AppendInt(url.port);
    }
    url.text.Append(url.path);
    if (!url.query.IsEmpty()) {
        url.text.AppendChar('?');
        url.text.Append(url.query);
    }
    if (!url.fragment.IsEmpty()) {
        url.text.AppendChar('#');
        url.text.Append(url.fragment);
    }
    *this = url;
    return true;
}

bool CrackedURL::GetHostRootUrl(CharString& out) const
{
    out = "";
    if (kind != kHttp)
        return false;
    return GetURLOrigin(text.Text(), out);
}

bool CrackURL(const char* text, CrackedURL& out)
{
    return out.SetUrlRelativeTo(text, nullptr, false);
}

bool GetURLOrigin(const char* url, CharString& out)
{
    CrackedURL cracked;
    out = "";
    if (!CrackURL(url, cracked) || cracked.host.IsEmpty())
        return false;
    out.Format("%s://%s", cracked.scheme.Text(), cracked.host.Text());
    if (cracked.port != DefaultPort(cracked.scheme))
        out.AppendFormat(":%d", int(cracked.port));
    out.AppendChar('/');
    return true;
}

bool SharesOrigin(const CrackedURL& from, const CrackedURL& to)
{
    if (from.IsLocal() || to.IsLocal() || !from.host.Equals(to.host))
        return false;
    const bool samePort
        = from.port == to.port || (from.port == DefaultPort(from.scheme) && to.port == DefaultPort(to.scheme));
    return samePort && !(from.scheme.Equals("http") && to.scheme.Equals("https"));
}

bool IsScriptURL(const char* url)
{
    CharString scheme;
    for (; *url && *url != ':'; url++) {
        if (uint8_t(*url) > 32 && *url != 127)
            scheme.AppendChar(*url);
    }
    if (*url != ':')
        return false;
    scheme.ToLower();
    const int length = scheme.Length();
    return scheme.Equals("data") || scheme.Equals("vxcommand")
        || (length >= 6 && strcmp(scheme.Text() + length - 6, "script") == 0);
}
