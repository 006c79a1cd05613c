#include "player/movie/MovieStream.h"

#include "player/CorePlayer.h"
#include "player/MovieOwnerHooks.h"
#include "player/movie/ScriptPlayer.h"
#include "vm/ScriptError.h"

MovieStream::MovieStream(ScriptPlayer* movie)
    : URLStreamRequest(movie->player)
    , m_movie(movie)
    , m_root(movie->player->collector)
{
    params.listener = this;
    params.movie = movie;
}

void MovieStream::OnOpen()
{
    m_movie->OnOpen();
}

void MovieStream::OnLength(int64_t length)
{
    m_movie->SetTotalLength(length);
}

void MovieStream::OnData(const uint8_t* data, uint32_t length)
{
    m_movie->PushData(data, int(length));
}

void MovieStream::OnComplete()
{
    m_movie->SetDataComplete(true, 0);
}

void MovieStream::OnFailure()
{
    m_movie->SetDataComplete(false, 0);
}

void MovieStream::OnHttpStatus(int status)
{
    m_movie->OnHttpStatus(status);
}

void MovieStream::OnHeaders(const HttpHeaders& headers)
{
    m_movie->EndHeader(DescribeHeaders(headers));
}

bool MovieStream::OnRedirect(const char* url)
{
    return m_movie->OnRedirect(url);
}

void MovieStream::OnHeadersDenied()
{
    m_movie->OnHeadersDenied();
}

void MovieStream::OnRefused(bool sendsData)
{
    MovieOwnerHooks* const owner = m_movie->owner;
    if (!owner) {
        OnFailure();
        return;
    }
    m_movie->hasFailed = true;
    m_movie->Close();
    owner->OnSecurityError(sendsData ? ScriptError::MayNotSend : ScriptError::MayNotLoad);
}
