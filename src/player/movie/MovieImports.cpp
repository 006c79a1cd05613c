// Characters that come from other movies.

#include "memory/ChainHashTable.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptPlayer.h"

#include "display/CharacterDef.h"

void ScriptPlayer::ReadImports(SParser& reader, int code)
{
    const char* address = reader.GetString();
    if (code == kTagImportAssets2)
        reader.Skip(2);
    ScriptPlayer* library = reader.IsUnsafe() ? nullptr : OpenLibrary(address);
    for (int count = reader.GetWord(); count > 0 && !reader.IsUnsafe(); count--) {
        const uint16_t id = reader.GetWord();
        const char* name = reader.GetString();
        CharacterDef* alias = id < kFirstPlayerId && !reader.IsUnsafe() ? CreateCharacter(id) : nullptr;
        if (!alias)
            continue;
        alias->kind = kKindAlias;
        alias->tagCode = uint16_t(code);
        alias->alias.owner = library;
        alias->alias.name = name;
    }
    if (library && library->isComplete)
        ResolveImports(library);
}

// Each library is loaded once, and none that is waiting for this movie itself.
ScriptPlayer* ScriptPlayer::OpenLibrary(const char* address)
{
    CrackedURL base, library;
    CrackURL(url.Text(), base);
    if (!library.SetUrlRelativeTo(address, &base, false)
        || ValidateRequestURL(player, context, library.text.Text(), RequestKind::code, false) != kAccessAllowed)
        return nullptr;
    for (const ScriptPlayer* movie = this; movie; movie = movie->importer) {
        if (movie->url.Equals(library.text))
            return nullptr;
    }
    for (int i = 0; i < childMovies.Count(); i++) {
        if (childMovies.At(i)->firstUrl.Equals(library.text))
            return childMovies.At(i);
    }
    ScriptPlayer* movie = Create(player);
    movie->isImport = true;
    movie->importer = this;
    movie->loaderContext = context;
    childMovies.Add(player->collector, movie);
    movie->Open(library, nullptr);
    return movie;
}

void ScriptPlayer::FinishImport()
{
    for (int i = 0; i < frameTable->frames; i++)
        RunCodeTags(i);
    if (importer)
        importer->ResolveImports(this);
}

void ScriptPlayer::ResolveImports(ScriptPlayer* library)
{
    dictionary.ForEach([&](CharacterDef* alias) {
        if (alias->kind != kKindAlias || alias->alias.owner != library)
            return;
        uintptr_t found = 0;
        if (library->exports)
            library->exports->Lookup(uintptr_t(alias->alias.name), &found);
        alias->alias.target = reinterpret_cast<CharacterDef*>(found);
        CharacterDef* character = FindCharacter(alias->characterId);
        if (character && character->kind == kKindFont)
            AddFont(character);
    });
}
