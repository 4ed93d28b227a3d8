/*
 * Letters in several languages and scripts, for checking that text survives encoding, display and
 * right-to-left layout. The texts are ordinary strings here; charset names the encoding for the
 * message, so each text must consist of characters which that charset has. That is why the French
 * letter replaces its curly apostrophes: ISO-8859-1 has none, while Windows-1252 has the dashes,
 * low quotes and euro sign of the German one. The Hebrew, Arabic and Chinese letters name no
 * charset. The Swedish thread has a single turn, so it gets no "Re: " and, being from Mira, goes
 * to Sent Items.
 */
import { conversation } from './conversation.ts'
import { dmitri, helene, juergen, mira, noa, type Person, yuki } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * Defined here because she writes just one letter, in this array. Her name is in Arabic script, so
 * the sender, the subject and the text all run from right to left.
 */
const layla: Person = { name: 'ليلى حداد', address: 'layla@haddad.example', format: 'html' }
/**
 * His name is Chinese, and his subject ends with an emoji. That character lies outside the Basic
 * Multilingual Plane and takes two UTF-16 units, so code that cuts subjects by length can split
 * it.
 */
const wei: Person = { name: '陈伟', address: 'wei.chen@example.org', format: 'html' }

/** Friends and suppliers who write in their own languages, some of them with programs that are older than UTF-8. */
export const languages: SampleMessage[] = [
  {
    id: 'stone-lantern',
    from: yuki,
    to: [mira],
    subject: '石灯籠の写真をありがとうございます',
    when: '4h',
    unread: true,
    charset: 'iso-2022-jp',
    text: 'リンドクヴィスト様\n\nお世話になっております。緑庭の田中です。\n\n石灯籠の写真をありがとうございました。池のそばに置くと、とてもきれいだと思います。\n来週、苔の見本をお送りします。\n\nP.S. The moss likes rain. It will be happy with you.\n\n田中 由紀',
  },
  {
    id: 'saules',
    from: helene,
    to: [mira],
    subject: 'Vos saules sont prêts',
    when: '3d 08:48',
    folder: 'Fernhill Studio/Suppliers',
    charset: 'iso-8859-1',
    text: 'Bonjour Mira,\n\nLes douze saules sont prêts. Ils ont été arrosés ce matin et ils ont fière allure.\nLe camion part jeudi à l’aube ; prévoyez quelqu’un pour les réceptionner.\n\nÀ très bientôt,\nHélène Géraud\nPépinière du Lac'.replaceAll(
      '’',
      "'",
    ),
  },
  {
    id: 'naturstein',
    from: juergen,
    to: [mira],
    subject: 'Angebot: Trittsteine für den Weidenpark',
    when: '9d 10:02',
    folder: 'Fernhill Studio/Suppliers',
    starred: true,
    charset: 'windows-1252',
    text: 'Guten Tag Frau Lindqvist,\n\ngern biete ich Ihnen die 24 Trittsteine „Grauwacke, bruchrau“ für 1.180,00 € an, frei Baustelle.\n\nDie größeren liegen schon beiseite – schauen Sie ruhig vorbei, Kaffee gibt es auch.\n\nMit freundlichen Grüßen\nJürgen Weiß',
  },
  {
    id: 'shahmaty',
    from: dmitri,
    to: [mira],
    subject: 'Шахматы в четверг?',
    when: '2d 20:31',
    unread: true,
    charset: 'koi8-r',
    encoding: 'base64',
    text: 'Привет, Мира!\n\nВ четверг в семь, как обычно? Я нашёл партию, в которой чёрные жертвуют ферзя и выигрывают.\nПирог за мной.\n\nДима',
  },
  {
    id: 'ganim',
    from: noa,
    to: [mira],
    subject: 'הגינה על הגג',
    when: '5d 13:15',
    starred: true,
    text: 'היי מירה,\n\nהגינה על הגג פורחת! הרוזמרין גדל יותר מדי, והשכנים כבר מבקשים ייחורים.\n\nתודה על התוכנית (ועל הרשימה של 12 הצמחים). מתי את באה לראות?\n\nנועה',
  },
  {
    id: 'qahwa',
    from: layla,
    to: [mira],
    subject: 'وصفة القهوة بالهيل',
    when: '17d 18:22',
    folder: 'Family/Recipes',
    text: 'مرحبا ميرا،\n\nسميرة قالت لي إنك تحبين القهوة بالهيل. خذي ملعقتين من القهوة وثلاث حبات هيل لكل فنجان، واتركيها تغلي مرتين.\n\nتحياتي،\nليلى',
  },
  {
    id: 'cha',
    from: wei,
    to: [mira],
    subject: '你的茶到了 🍵',
    when: '13d 09:09',
    text: '米拉，你好！\n\n你订的白茶到了，我放在工作室门口的蓝盒子里。水不要太烫，八十度就好。\n\n陈伟',
  },
  ...conversation(
    'korsord',
    'Fika på söndag?',
    [mira, { name: 'Åsa Öberg', address: 'asa.oberg@example.net', format: 'plain' }],
    [
      {
        from: mira,
        when: '6d 12:12',
        text: 'Hej Åsa!\n\nHar du tid för en fika på söndag? Jag har bakat mormors bullar, och korsordet har en ruta som jag inte förstår.',
      },
    ],
  ),
]
