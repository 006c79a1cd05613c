#include "libraries/tolvanhook/CaptionTexts.h"

#include <algorithm>
#include <iterator>

// clang-format off
static constexpr CaptionTexts kTexts[] = { // English first
    { 1033, u"Stop Sharing", u"Start Sharing", u"Pause And Annotate", u"Resume Sharing",
        u"Choose Window to Share...", u"Stop Sharing this Window", u"Start Sharing this Window",
        u"Stop Screen Sharing", u"Help ..." },
    { 1028, u"停止共用", u"開始共用", u"暫停並加上註解", u"繼續共用",
        u"選擇要共用的視窗...", u"停止共用此視窗", u"開始共用此視窗",
        u"停止共用螢幕", u"說明 ..." },
    { 1031, u"Freigabe beenden", u"Freigabe starten", u"Anhalten und kommentieren", u"Freigabe fortsetzen",
        u"Fenster zum Freigeben wählen...", u"Dieses Fenster nicht mehr freigeben", u"Dieses Fenster freigeben",
        u"Bildschirmfreigabe beenden", u"Hilfe ..." },
    { 1036, u"Arrêter le partage", u"Partager", u"Suspendre et annoter", u"Reprendre le partage",
        u"Choisir la fenêtre à partager...", u"Ne plus partager cette fenêtre", u"Partager cette fenêtre",
        u"Arrêter le partage d'écran", u"Aide ..." },
    { 1040, u"Interrompi condivisione", u"Condividi", u"Sospendi e annota", u"Riprendi condivisione",
        u"Scegli la finestra da condividere...", u"Non condividere più questa finestra", u"Condividi questa finestra",
        u"Interrompi condivisione schermo", u"Guida ..." },
    { 1041, u"共有を停止", u"共有を開始", u"一時停止して注釈を付ける", u"共有を再開",
        u"共有するウィンドウを選択...", u"このウィンドウの共有を停止", u"このウィンドウの共有を開始",
        u"画面の共有を停止", u"ヘルプ ..." },
    { 1042, u"공유 중지", u"공유 시작", u"일시 중지 및 주석 달기", u"공유 다시 시작",
        u"공유할 창 선택...", u"이 창 공유 중지", u"이 창 공유 시작",
        u"화면 공유 중지", u"도움말 ..." },
    { 1043, u"Delen stoppen", u"Delen starten", u"Onderbreken en annoteren", u"Delen hervatten",
        u"Venster kiezen om te delen...", u"Dit venster niet meer delen", u"Dit venster delen",
        u"Scherm delen stoppen", u"Help ..." },
    { 1046, u"Parar compartilhamento", u"Compartilhar", u"Pausar e anotar", u"Retomar compartilhamento",
        u"Escolher janela para compartilhar...", u"Parar de compartilhar esta janela", u"Compartilhar esta janela",
        u"Parar compartilhamento de tela", u"Ajuda ..." },
    { 1049, u"Прекратить показ", u"Начать показ", u"Приостановить и добавить пометки", u"Продолжить показ",
        u"Выбрать окно для показа...", u"Прекратить показ этого окна", u"Показывать это окно",
        u"Прекратить показ экрана", u"Справка ..." },
    { 1055, u"Paylaşımı durdur", u"Paylaşımı başlat", u"Duraklat ve not ekle", u"Paylaşımı sürdür",
        u"Paylaşılacak pencereyi seç...", u"Bu pencerenin paylaşımını durdur", u"Bu pencereyi paylaş",
        u"Ekran paylaşımını durdur", u"Yardım ..." },
    { 2052, u"停止共享", u"开始共享", u"暂停并批注", u"继续共享",
        u"选择要共享的窗口...", u"停止共享此窗口", u"开始共享此窗口",
        u"停止共享屏幕", u"帮助 ..." },
    { 2070, u"Parar partilha", u"Partilhar", u"Pausar e anotar", u"Retomar partilha",
        u"Escolher janela a partilhar...", u"Deixar de partilhar esta janela", u"Partilhar esta janela",
        u"Parar partilha de ecrã", u"Ajuda ..." },
    { 3082, u"Dejar de compartir", u"Compartir", u"Pausar y anotar", u"Volver a compartir",
        u"Elegir ventana para compartir...", u"Dejar de compartir esta ventana", u"Compartir esta ventana",
        u"Dejar de compartir pantalla", u"Ayuda ..." },
};
// clang-format on

static constexpr int kPrimary = 0x3ff; // the rest tells the country

const CaptionTexts& TextsOf(LANGID language)
{
    const auto find = [=](int mask) {
        return std::ranges::find_if(kTexts, [=](const auto& each) { return !((each.language ^ language) & mask); });
    };
    const CaptionTexts* const exact = find(0xffff);
    const CaptionTexts* const similar = find(kPrimary);
    return exact != std::end(kTexts) ? *exact : similar != std::end(kTexts) ? *similar : kTexts[0];
}

bool HasAsianTexts(LANGID language)
{
    constexpr int kChinese = 0x04, kJapanese = 0x11, kKorean = 0x12;
    const int primary = language & kPrimary;
    return primary == kChinese || primary == kJapanese || primary == kKorean;
}
