/*
 * Supplies sample messages in unusual shapes: calendar invitations, a forwarded message, a
 * winmail.dat, pictures inside HTML, an empty subject and an empty text. The data is built once
 * while the module loads, so the forwarded message and the winmail.dat must exist before the array
 * that refers to them. Times such as "90m" stay relative here. They become dates when
 * sampleAccounts passes the messages on to toSeedMessage together with the current time.
 */
import { escapeHtml } from '../escape-html.ts'
import { createInvitation } from './invitation.ts'
import { astrid, beatrix, freya, jonas, lotte, mira, pete, samira, tomasz } from './people.ts'
import { sampleFile } from './sample-file.ts'
import type { SampleMessage } from './sample-message.ts'
import { encodeTnef } from './tnef.ts'

/**
 * Not an entry of the exported array, so no account holds it as a message of its own. It is
 * reachable only through "forwards" of the message "oak", where it becomes the attachment "Old oak
 * at the north gate.eml" with its CSV file inside. Its time has to stay before that of the
 * forward: 14:50 against 15:20 on the same day.
 */
const treeSurvey: SampleMessage = {
  id: 'tree-survey',
  from: { name: 'Parks Department', address: 'trees@willowbridge.example.org' },
  to: [samira],
  subject: 'Old oak at the north gate',
  when: '4d 14:50',
  text: 'Dear Ms Haddad,\n\nthe old oak at the north gate is healthy and may stay. It is about 210 years old. Please plan the path around it, not the other way round.\n\nParks Department, Willowbridge',
  files: [sampleFile('path-widths.csv')],
}

/**
 * The fixed date keeps these bytes the same whatever time the samples are created for. The spread
 * replaces only the name, so type and content remain those of the PDF. The dash in the new name is
 * not ASCII: encodeTnef writes "Storage room _ receipt.pdf" as the short title and keeps the dash
 * in the long name.
 */
const winmail = encodeTnef(
  [{ ...sampleFile('rent-receipt.pdf'), name: 'Storage room – receipt.pdf' }, sampleFile('pond-sketch.png')],
  new Date('2025-01-15T08:00:00Z'),
)

/** Attachments of all kinds, invitations, and messages in which something is missing. */
export const oddities: SampleMessage[] = [
  {
    id: 'site-visit',
    from: beatrix,
    to: [mira, samira, tomasz],
    subject: 'Invitation: Site visit, Willow Park',
    when: '90m',
    unread: true,
    text: 'We meet at the north gate, by the oak. Boots!\n\nBeatrix',
    calendar: createInvitation({
      uid: 'site-visit-7f21@fernhill.example',
      summary: 'Site visit, Willow Park',
      place: 'Willow Park, north gate',
      organizer: beatrix,
      guests: [mira, samira, tomasz],
      inDays: 2,
      at: '10:00',
      minutes: 90,
    }),
  },
  {
    id: 'training',
    from: freya,
    to: [mira, lotte, pete],
    subject: 'Invitation: Tuesday training',
    when: '21d 20:00',
    folder: 'Kestrel Rowing',
    text: 'Every Tuesday until the regatta. Whoever is late washes the boats.',
    calendar: createInvitation({
      uid: 'tuesday-training@kestrelrowing.example',
      summary: 'Tuesday training',
      place: 'Kestrel Rowing Club, pontoon 2',
      organizer: freya,
      guests: [mira, lotte, pete],
      inDays: 3,
      at: '18:30',
      minutes: 120,
      rule: 'FREQ=WEEKLY;COUNT=10',
    }),
  },
  {
    id: 'oak',
    from: samira,
    to: [mira],
    subject: 'Fwd: Old oak at the north gate',
    when: '4d 15:20',
    text: 'The oak stays! See below, well, attached.',
    forwards: treeSurvey,
  },
  {
    id: 'winmail',
    from: { name: 'Hartmut Keller', address: 'h.keller@storagerooms.example.net' },
    to: [mira],
    subject: 'Receipt and floor plan for your storage room',
    when: '6d 09:55',
    text: 'Dear Ms Lindqvist,\r\n\r\nplease find both documents attached.\r\n\r\nHartmut Keller',
    files: [{ name: 'winmail.dat', type: 'application/ms-tnef', content: winmail }],
  },
  {
    id: 'postcard',
    from: astrid,
    to: [mira, jonas],
    subject: 'Greetings from the lake',
    when: '1d 19:03',
    starred: true,
    text: 'Look how calm it was this evening!\n\n[lake.jpg]\n\nThe small one is my new pond. I drew it myself.\n\n[pond-sketch.png]\n\nMum',
    html: createPostcard('Look how calm it was this evening!', 'The small one is my new pond. I drew it myself.'),
    files: [sampleFile('lake.jpg', 'lake.1@tavro.test'), sampleFile('pond-sketch.png', 'pond.2@tavro.test')],
  },
  {
    id: 'regatta-papers',
    from: freya,
    to: [mira, lotte],
    subject: 'Regatta: everything you need',
    when: '7d 21:10',
    folder: 'Kestrel Rowing/Regatta',
    text: 'Start list, the course, a picture to cheer you up, and the notes from last year.\n\nFreya',
    files: [
      sampleFile('start-list.csv'),
      sampleFile('regatta-programme.pdf'),
      sampleFile('lake.jpg'),
      {
        name: 'Notes from last year.txt',
        type: 'text/plain',
        content: 'More tea.\r\nFewer speeches.\r\nThe buoy at 400 m drifts.\r\n',
      },
      { name: 'Überraschung für Pete 🎂.txt', type: 'text/plain', content: 'Cake at four. Say nothing.\r\n' },
    ],
  },
  {
    id: 'no-subject',
    from: pete,
    to: [mira],
    subject: '',
    when: '5h',
    text: 'Did you take the key of the boat house?\n\nFound it. It was in the boat house.',
  },
  {
    id: 'photo-only',
    from: jonas,
    to: [mira],
    subject: 'this',
    when: '12d 23:48',
    text: '',
    files: [{ ...sampleFile('lake.jpg'), name: 'IMG_4417.jpg' }],
  },
  {
    id: 'note-to-self',
    from: mira,
    to: [mira],
    subject: 'Do not forget',
    when: '2d 23:10',
    starred: true,
    text: '- library books\n- battery for the doorbell\n- ask Noa for a cutting of the rosemary',
  },
]

/**
 * Being a function declaration, it is hoisted and can be called from the array above while the
 * module still loads. The result is set as the message's html, which composeBody prefers to the
 * HTML that it would otherwise generate from the text.
 */
function createPostcard(...texts: [string, string]): string {
  // Only the two texts vary, so only they need escaping. Note that map also passes the index, so a
  // second parameter of escapeHtml would receive 0 or 1 here.
  const [above, below] = texts.map(escapeHtml)
  // The two cid addresses must equal the content ids given to sampleFile in the message
  // "postcard". If one of them changes alone, its image no longer finds its part.
  return `<html><body style="font-family: Helvetica; font-size: 15px;">
<div>${above}</div><br>
<div><img src="cid:lake.1@tavro.test" alt="The lake in the evening" width="600" height="400"></div><br>
<div>${below}</div><br>
<div><img src="cid:pond.2@tavro.test" alt="A drawing of a pond" width="320" height="220"></div><br>
<div>Mum</div>
</body></html>`
}
