/*
 * Holds the newsletter samples of five publishers and makes messages of them while the module
 * loads. Each publisher bundles a sender, a host and a look; createIssues combines these with its
 * issues, lets mailPage render the blocks, and adds the headers of a mailing list. The publisher
 * constants have to stand above the newsletters array, which reads them at once, while
 * createIssues and chart may stand below it because function declarations are hoisted.
 */
import {
  type Block,
  button,
  heading,
  itemTable,
  type Look,
  mailPage,
  paragraph,
  picture,
  productRow,
} from './mail-page.ts'
import { mira, type Person } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * What the issues of one sender have in common. createIssues reads it for every issue, so a change
 * here alters them all.
 */
interface Publisher {
  /**
   * Its name doubles as the brand in the heading of the page and as the page title.
   */
  sender: Person
  /**
   * The bare domain from which the links, image addresses and List-Id are built by putting a
   * prefix such as www or img before it. It is kept apart from the sender's address, whose domain
   * may be a subdomain, as with trails.
   */
  host: string
  /**
   * Passed to mailPage for the page as a whole. Buttons take a look of their own as an argument,
   * so the issues hand over the same one again.
   */
  look: Look
  /**
   * Opens the footer, followed by a line break, the reason for the mail and the link to
   * unsubscribe.
   */
  address: string
  /** Whether one click is enough to unsubscribe (RFC 8058). */
  oneClick?: boolean
}

/**
 * An issue must give its time, subject, preview and blocks. Other message fields, such as unread
 * or folder, are optional and override what createIssues fills in. The preview and the blocks
 * serve only to render the page and do not end up in the message.
 */
type Issue = Pick<SampleMessage, 'when' | 'subject'> & Partial<SampleMessage> & { preview: string; blocks: Block[] }

const books: Publisher = {
  sender: { name: 'Harbour Street Books', address: 'hello@harbourbooks.example.com' },
  host: 'harbourbooks.example.com',
  address: 'Harbour Street 3, next to the ferry',
  oneClick: true,
  look: {
    backdrop: '#efe7da',
    paper: '#fffaf1',
    ink: '#3a2f26',
    quiet: '#8b7c6c',
    accent: '#7a2e2e',
    onAccent: '#fffaf1',
    font: "Georgia, 'Times New Roman', serif",
  },
}

/**
 * Mail comes from a subdomain here while links and images use the bare host, so the host cannot be
 * taken from the address. The backdrop is dark and the paper white, which is why ink may have the
 * same color as the backdrop.
 */
const trails: Publisher = {
  sender: { name: 'Northbound Outdoor', address: 'news@mail.northbound.example.com' },
  host: 'northbound.example.com',
  address: 'Northbound Outdoor, Mill Lane 40',
  oneClick: true,
  look: {
    backdrop: '#1d2622',
    paper: '#ffffff',
    ink: '#1d2622',
    quiet: '#6d7a74',
    accent: '#e8592b',
    onAccent: '#ffffff',
    font: "'Helvetica Neue', Helvetica, Arial, sans-serif",
  },
}

/**
 * Without oneClick the messages still carry List-Unsubscribe but lack List-Unsubscribe-Post, so
 * the samples cover both kinds of sender.
 */
const bakery: Publisher = {
  sender: { name: 'Kettle & Crumb', address: 'bread@kettleandcrumb.example.com' },
  host: 'kettleandcrumb.example.com',
  address: 'Kettle & Crumb, Weaver’s Yard 2',
  look: {
    backdrop: '#f6f1e7',
    paper: '#ffffff',
    ink: '#40331f',
    quiet: '#9a8c74',
    accent: '#c98a2b',
    onAccent: '#ffffff',
    font: 'Verdana, Geneva, sans-serif',
  },
}

/**
 * The one look with dark paper: ink and quiet are light here, and onAccent is dark because the
 * accent is a bright yellow. Changing paper alone would make the text unreadable.
 */
const cinema: Publisher = {
  sender: { name: 'Lantern Cinema', address: 'programme@lanterncinema.example.com' },
  host: 'lanterncinema.example.com',
  address: 'Lantern Cinema, Old Fire Station',
  oneClick: true,
  look: {
    backdrop: '#0e0f1a',
    paper: '#171929',
    ink: '#eceaf4',
    quiet: '#9b99b3',
    accent: '#f2c14e',
    onAccent: '#171929',
    font: "'Trebuchet MS', Tahoma, sans-serif",
  },
}

/**
 * chart reads the accent of this look directly, so a new color here also changes the bars.
 */
const energy: Publisher = {
  sender: { name: 'Brightwell Energy', address: 'service@brightwell.example.com' },
  host: 'brightwell.example.com',
  address: 'Brightwell Energy, customer service',
  look: {
    backdrop: '#eaf2f4',
    paper: '#ffffff',
    ink: '#15323b',
    quiet: '#678088',
    accent: '#0c7c8c',
    onAccent: '#ffffff',
    font: 'Arial, Helvetica, sans-serif',
  },
}

/**
 * Keep the newest issue of each publisher first. Ids are counted from the end of the list, so the
 * three issues of books are books-3, books-2 and books-1, and a new one put in front becomes
 * books-4 while the others keep their ids. Adding one at the end would renumber the rest.
 */
export const newsletters: SampleMessage[] = [
  ...createIssues('books', books, [
    {
      when: '5h',
      unread: true,
      subject: 'Three books for a grey afternoon',
      preview: 'One with a lighthouse, one with a murder, one with both.',
      blocks: [
        picture('https://img.harbourbooks.example.com/2/window.jpg', 'Our window on a rainy day'),
        heading('Three books for a grey afternoon'),
        paragraph(
          'Dear readers, the ferry is late, the kettle is on, and Agnes has finally sorted the crime shelf by how hard it rains in the book.',
          'These three are at the wet end. We have kept a few signed copies behind the counter, just ask.',
        ),
        productRow('harbourbooks.example.com', [
          ['The Keeper’s Ledger', 'Tides, debts and a lamp'],
          ['A Quiet Berth', 'Murder, politely'],
          ['Salt Letters', 'Both, and a dog'],
        ]),
        button('Put one aside for me', 'https://www.harbourbooks.example.com/reserve?utm_source=mail', books.look),
      ],
    },
    {
      when: '16d 10:00',
      subject: 'Reading with Ilse Warnicke on Thursday',
      preview: 'Twenty chairs, one lamp, free soup.',
      blocks: [
        heading('She reads, we make soup'),
        paragraph(
          'On Thursday at seven, Ilse Warnicke reads from her new novel among our travel shelves. We have twenty chairs and a staircase.',
          'Entry is free. The soup is leek and potato. Please bring your own spoon, we ran out last time.',
        ),
        button('Keep me a chair', 'https://www.harbourbooks.example.com/events/warnicke', books.look),
      ],
    },
    {
      when: '47d 10:00',
      subject: 'We counted everything. Here is what nobody bought',
      preview: 'Our annual list of lovely books that deserve a home.',
      blocks: [
        heading('The shelf of the overlooked'),
        paragraph(
          'Once a year we count every book in the shop, and once a year we find the ones that nobody has picked up. They are good. We have read them. They were just standing too low.',
        ),
        productRow('harbourbooks.example.com', [
          ['Moss: a Companion', 'Better than it sounds'],
          ['The Ferryman’s Wife', 'Bring tissues'],
        ]),
      ],
    },
  ]),
  ...createIssues('trails', trails, [
    {
      when: '1d 06:00',
      unread: true,
      subject: '⛺ 25% off tents until Sunday midnight',
      preview: 'Light, dry and up in four minutes. Or five, with a friend helping.',
      blocks: [
        picture('https://img.northbound.example.com/tents/hero.jpg', 'A yellow tent above the tree line', 360),
        heading('25% OFF EVERY TENT', 38),
        paragraph(
          'Until Sunday midnight, on all tents and everything that holds them to the ground. The code is already in the button.',
        ),
        productRow('northbound.example.com', [
          ['Lark 1', '1.1 kg · 209 €'],
          ['Heron 2', '1.9 kg · 289 €'],
          ['Crane 4', '3.4 kg · 419 €'],
        ]),
        button('SHOP TENTS', 'https://www.northbound.example.com/tents?code=STAYDRY', trails.look),
      ],
    },
    {
      when: '22d 06:00',
      subject: 'Your boots want wax',
      preview: 'Five minutes now, dry feet until next year.',
      blocks: [
        heading('Your boots want wax', 34),
        paragraph(
          '1. Brush off the mud when it is dry. 2. Warm the wax in your hand, not on the stove. 3. Rub it into the seams first. 4. Leave the boots alone overnight.',
          'That is all. No discount today, just boots.',
        ),
      ],
    },
    {
      when: '71d 06:00',
      subject: 'New: repairs in every shop',
      preview: 'Zips, straps, buckles, poles.',
      blocks: [
        heading('Do not buy a new one', 34),
        paragraph(
          'From now on we repair zips, straps, buckles and poles in all our shops, whatever the label says. Most things take two days.',
        ),
        button('FIND A SHOP', 'https://www.northbound.example.com/repairs', trails.look),
      ],
    },
  ]),
  ...createIssues('bread', bakery, [
    {
      when: '2d 15:00',
      subject: 'Saturday: the seeded rye is back',
      preview: 'And the oven has a new door.',
      blocks: [
        heading('The seeded rye is back', 24),
        paragraph(
          'The oven has a new door, and so the rye has its crust again. On Saturday from seven, as long as there is some.',
          'Order until Friday noon and we write your name on the bag.',
        ),
        itemTable([
          ['Seeded rye, 1 kg', '6.80 €'],
          ['Country loaf', '5.40 €'],
          ['Cinnamon knots, four', '9.20 €'],
        ]),
      ],
    },
    {
      when: '23d 15:00',
      subject: 'We are closed on Monday (wedding!)',
      preview: 'Congratulations to Emeka and Lin.',
      blocks: [
        heading('Closed on Monday', 24),
        paragraph(
          'Emeka from the early shift marries Lin from the late shift. They met at the handover. Nobody will be at the oven on Monday, and on Tuesday nobody will be quite awake.',
        ),
      ],
    },
  ]),
  ...createIssues('cinema', cinema, [
    {
      when: '4d 17:00',
      subject: 'This week at the Lantern: trains, thieves, a whale',
      preview: 'Six films, one of them with live piano.',
      blocks: [
        picture('https://img.lanterncinema.example.com/week/still.jpg', 'A night train in the snow', 300),
        heading('This week at the Lantern'),
        itemTable([
          ['Mon  The Last Sleeper Car', '20:15'],
          ['Tue  Small Thieves (subtitled)', '18:00'],
          ['Wed  The Whale and the Postman, with live piano', '19:30'],
          ['Fri  Night of the short films', '21:00'],
        ]),
        button('Book seats', 'https://www.lanterncinema.example.com/tickets', cinema.look),
      ],
    },
    {
      when: '11d 17:00',
      subject: 'This week at the Lantern: we found the old curtain',
      preview: 'Red, heavy and full of dust. It hangs again.',
      blocks: [
        heading('Curtain up'),
        paragraph(
          'It was behind the boiler, in forty metres of brown paper. From Wednesday it opens before every film, slowly, as it should.',
        ),
        button('See the programme', 'https://www.lanterncinema.example.com/programme', cinema.look),
      ],
    },
  ]),
  ...createIssues('energy', energy, [
    {
      when: '8d 04:30',
      folder: 'Home',
      subject: 'Your electricity last month: 9% less',
      preview: 'You used 112 kWh. Homes like yours used 131 kWh.',
      blocks: [
        heading('You used 112 kWh', 26),
        chart([
          ['Four months ago', 141],
          ['Three months ago', 128],
          ['Two months ago', 123],
          ['Last month', 112],
        ]),
        paragraph('That is 9% less than the month before. Whatever you did, it worked.'),
      ],
    },
  ]),
]

/**
 * The name is the prefix of the ids and has to differ between publishers, since the numbers start
 * at 1 for each of them.
 */
function createIssues(name: string, publisher: Publisher, all: Issue[]): SampleMessage[] {
  const { sender, host, look, address, oneClick } = publisher
  // Takes out the two fields meant for the page; the rest, message, is laid over the defaults at
  // the end.
  return all.map(({ preview, blocks, ...message }, index) => {
    // Written for use in HTML, with the ampersand as an entity. The header below is not HTML and
    // needs the bare character, so it is turned back there. replace with a string changes the
    // first match only, which suffices for the single ampersand in this address.
    const unsubscribeUrl = `https://www.${host}/unsubscribe?u=4821&amp;k=c0ffee`
    // The breaks have to be spelled exactly like this, because mailPage looks for that form when
    // it makes the text version. There the link shrinks to the word "Unsubscribe", without its
    // address.
    const footer = `${address}<br />You get this mail because you asked for it at ${host}.<br /><a href="${unsubscribeUrl}" style="color:${look.quiet};">Unsubscribe</a>`
    // The order of the spreads matters: message comes last, so the fields of an issue win over the
    // defaults. An issue with its own headers would replace the whole set, including List-Id and
    // the unsubscribe headers, as the objects are not merged.
    return {
      id: `${name}-${all.length - index}`,
      from: sender,
      to: [mira],
      ...mailPage({ look, preview, host, brand: sender.name, blocks, footer }),
      headers: {
        'List-Id': `<newsletter.${host}>`,
        'List-Unsubscribe': `<${unsubscribeUrl.replace('&amp;', '&')}>, <mailto:leave@${host}?subject=unsubscribe>`,
        ...(oneClick ? { 'List-Unsubscribe-Post': 'List-Unsubscribe=One-Click' } : {}),
        Precedence: 'bulk',
      },
      ...message,
    }
  })
}

/** Creates bars from table cells, which all mail programs can display. */
function chart(bars: [label: string, value: number][]): Block {
  // A bar is two pixels wide per kWh, so 141 gives 282 pixels and 112 gives 224. Beside the 150
  // pixels of the label there are 410 left (640 less 2 × 40 of padding, less 150), which a value
  // of 205 would fill with no space for its number. The font size of zero keeps the space
  // character from stretching the bar.
  const rows = bars.map(
    ([label, value]) =>
      `<tr><td width="150" style="padding:5px 0;font-size:13px;">${label}</td><td style="padding:5px 0;"><table role="presentation" cellpadding="0" cellspacing="0" border="0"><tr><td width="${value * 2}" height="18" bgcolor="${energy.look.accent}" style="font-size:0;">&nbsp;</td><td style="padding-left:8px;font-size:13px;">${value} kWh</td></tr></table></td></tr>`,
  )
  // Plain text shows the numbers without bars. Labels are filled up to 20 characters so that the
  // values line up: "Last month" gets ten spaces more.
  return {
    html: `<td style="padding:20px 40px;"><table width="100%" cellpadding="0" cellspacing="0" border="0">${rows.join('')}</table></td>`,
    text: bars.map(([label, value]) => `${label.padEnd(20)} ${value} kWh`).join('\n'),
  }
}
