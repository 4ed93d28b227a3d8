/*
 * Lists folder names by role, for six roles, as text that is split into arrays once when the
 * module loads. The languages share one list per role, so a search doesn't have to know the user's
 * language. The entries are in lower case, and a folder's name must be put in lower case before it
 * is compared. Entries have to match as a whole: `lixo` stands for trash, but `lixo eletrônico`
 * for junk, and a search for parts would mix them up. Some entries, such as `[gmail]/trash`,
 * include the folder above.
 */
import type { Role } from './folder-roles.ts'

/**
 * Splits at a comma with the white space after it, so the line breaks and indentation of the lists
 * below disappear together with the commas. Spaces inside a name stay: `sent, sent items` gives
 * two names, the second with its space. A comma needs white space after it to separate, so `a,b`
 * would remain one name. A comma at the very end would stay attached to the last name, because
 * `trim` has removed what followed it.
 */
const names = (text: string) => text.trim().split(/,\s+/)

/**
 * The names of folders on servers that report no special uses. The first match counts. Mail programs create these
 * folders in the user's language, and a second set in English would split the user's mail.
 */
export const COMMON_FOLDER_NAMES: [Role, string[]][] = [
  [
    'drafts',
    names(`drafts, draft, [gmail]/drafts, [google mail]/drafts,
      entwürfe, brouillons, borradores, concepten, bozze, rascunhos, kopie robocze, wersje robocze, szkice, utkast,
      kladder, kladd, luonnokset, koncepty, rozepsané, piszkozatok, ciorne, taslaklar, черновики, чернетки, πρόχειρα,
      טיוטות, المسودات, 下書き, 草稿, 草稿箱, 草稿夹, 임시 보관함, 임시보관함`),
  ],
  [
    'sent',
    names(`sent, sent items, sent messages, sent mail, [gmail]/sent mail, [google mail]/sent mail, sent-mail, gesendet,
      gesendete elemente, gesendete objekte, gesendete nachrichten, envoyés, éléments envoyés, messages envoyés,
      enviados, elementos enviados, mensajes enviados, verzonden, verzonden items, verzonden berichten, inviata,
      posta inviata, inviati, itens enviados, mensagens enviadas, enviadas, wysłane, elementy wysłane, skickat,
      skickade, skickade objekt, sendt, sendt post, sendte elementer, lähetetyt, lähetetyt viestit, lähetetyt kohteet,
      odeslané, odeslaná pošta, odoslané, odoslaná pošta, elküldött, elküldött elemek, elküldöttek, trimise,
      elemente trimise, gönderilmiş, gönderilmiş öğeler, gönderilenler, отправленные, надіслані, відправлені,
      απεσταλμένα, נשלח, פריטים שנשלחו, البريد المرسل, 送信済み, 送信済みアイテム, 送信済みメール, 已发送, 已发送邮件,
      寄件備份, 보낸 편지함, 보낸편지함`),
  ],
  [
    'trash',
    names(`trash, deleted items, deleted messages, [gmail]/trash, [gmail]/bin, [google mail]/trash, [google mail]/bin,
      papierkorb, gelöscht, gelöschte elemente, gelöschte objekte, gelöschte nachrichten, corbeille,
      éléments supprimés, messages supprimés, papelera, elementos eliminados, prullenbak, prullenmand,
      verwijderde items, cestino, posta eliminata, lixeira, itens excluídos, itens eliminados, lixo, kosz,
      elementy usunięte, papperskorgen, papperskorg, borttaget, borttagna objekt, papirkurv, slettet post,
      slettede elementer, roskakori, poistetut, poistetut viestit, poistetut kohteet, koš, odstraněná pošta, kôš,
      odstránené položky, kuka, lomtár, törölt elemek, coș de gunoi, elemente șterse, çöp kutusu, çöp,
      silinmiş öğeler, корзина, удаленные, удалённые, кошик, видалені, κάδος απορριμμάτων, διαγραμμένα, אשפה,
      פריטים שנמחקו, المهملات, ゴミ箱, ごみ箱, 削除済みアイテム, 已删除, 已删除邮件, 垃圾桶, 刪除的郵件, 휴지통,
      지운 편지함`),
  ],
  [
    'junk',
    names(`junk, spam, junk email, junk e-mail, junk mail, bulk mail, bulk, [gmail]/spam, [google mail]/spam, junk-e-mail,
      spamverdacht, courrier indésirable, indésirables, pourriel, correo no deseado, correo basura, ongewenste e-mail,
      ongewenst, posta indesiderata, lixo eletrônico, lixo eletrónico, wiadomości-śmieci, skräppost, søppelpost,
      uønsket e-post, uønsket e-mail, uønsket mail, uønsket post, roskaposti, nevyžádaná pošta, nevyžiadaná pošta,
      levélszemét, mesaje nedorite, önemsiz e-posta, önemsiz, нежелательная почта, спам, небажана пошта,
      ανεπιθύμητη αλληλογραφία, ανεπιθύμητα, דואר זבל, الرسائل غير المرغوب فيها, 迷惑メール, 垃圾邮件, 垃圾郵件,
      정크 메일, 스팸 편지함, 스팸편지함`),
  ],
  [
    'archive',
    names(`archive, archives,
      archiv, archivo, archief, archivio, arquivo, archiwum, arkiv, arkisto, archív, archívum, arhivă, arşiv, архив,
      архів, αρχείο, ארכיון, الأرشيف, アーカイブ, 归档, 存档, 封存, 보관함`),
  ],
  ['all', names('[gmail]/all mail, [google mail]/all mail')],
]
