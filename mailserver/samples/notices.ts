/*
 * Holds the samples of automatic mail, such as orders, parcels, tickets and codes, and builds them
 * while the module loads. createNotice finds the look by the host in the sender's address, renders
 * the blocks with mailPage and lays the given state over the result. The last two entries, from
 * the library and the dentist, are written out as plain text and bypass it. look, looks and the
 * senders must be initialized before the notices array, which uses them at once.
 */
import {
  type Block,
  button,
  heading,
  itemTable,
  type Look,
  largeCode,
  mailPage,
  paragraph,
  productRow,
} from './mail-page.ts'
import { mira, type Person } from './people.ts'
import { sampleFile } from './sample-file.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * All pages of this kind share one plain scheme and differ only in the accent. White text lies on
 * the accent, so it has to be dark or strong enough for that.
 */
const look = (accent: string): Look => ({
  backdrop: '#f2f3f5',
  paper: '#ffffff',
  ink: '#23272f',
  quiet: '#7a828f',
  accent,
  onAccent: '#ffffff',
  font: 'Arial, Helvetica, sans-serif',
})

/**
 * The keys must equal the part after the @ in the sender's address. A sender used with
 * createNotice but missing here leaves the look undefined, and reading its quiet color then throws
 * while the module loads; the exclamation marks satisfy the type checker and check nothing at run
 * time.
 */
const looks: Record<string, Look> = {
  'lindenhof.example.com': look('#3f7d3a'),
  'swiftpaw.example.com': look('#d1481f'),
  'coastline.example.com': look('#14597a'),
  'meadowbank.example.com': look('#1f6f5c'),
  'spokeanddaughter.example.com': look('#222222'),
  'nimbusdrive.example.com': look('#2b59c3'),
}

/**
 * The two orders list their prices as typed strings, and nothing adds them up. After a change to a
 * row, correct the total by hand: 31.80 + 4.90 + 8.50 + 4.90 = 50.10.
 */
const shop = createSender('Lindenhof Garden Supply', 'orders', 'lindenhof.example.com')
/**
 * These two notices continue the order of 2d 21:34: handed over at 1d 18:12, arriving today. If
 * the times are moved, keep them in that sequence. The parcel number also recurs without its
 * spaces in the link of the button.
 */
const parcels = createSender('Swiftpaw Parcels', 'tracking', 'swiftpaw.example.com')
const railway = createSender('Coastline Railway', 'tickets', 'coastline.example.com')
/**
 * The card notice repeats the 50.10 € of the order in its subject and its heading, and is dated
 * one minute after it. Change the amounts and the times together.
 */
const bank = createSender('Meadow Savings Bank', 'no-reply', 'meadowbank.example.com')
/**
 * Needs no entry in looks, because its message is plain text and does not pass through
 * createNotice.
 */
const library = createSender('City Library', 'loans', 'library.example.org')
const bicycles = createSender('Spoke & Daughter', 'workshop', 'spokeanddaughter.example.com')
/**
 * The sign-in code stands both in the subject and in the large box, as two separate strings that
 * have to match.
 */
const cloud = createSender('Nimbus Drive', 'no-reply', 'nimbusdrive.example.com')

/** Automatic messages: orders, parcels, tickets and codes. */
export const notices: SampleMessage[] = [
  createNotice('code', cloud, '8m', 'Your sign-in code is 482 913', 'Valid for ten minutes.', { unread: true }, [
    heading('Your sign-in code', 24),
    largeCode('482 913'),
    paragraph(
      'It is valid for ten minutes. If you are not signing in right now, somebody else knows your password: change it.',
    ),
  ]),
  createNotice(
    'parcel-today',
    parcels,
    '1h',
    'Your parcel arrives today between 14:00 and 16:00',
    'From Lindenhof Garden Supply.',
    { unread: true },
    [
      heading('Arriving today', 26),
      paragraph('Your parcel from Lindenhof Garden Supply is in the van. Our driver today is Okan.'),
      itemTable([
        ['Parcel', 'SP 4471 0093 2'],
        ['Between', '14:00 – 16:00'],
      ]),
      button(
        'Leave it with a neighbour',
        'https://www.swiftpaw.example.com/p/447100932',
        looks['swiftpaw.example.com']!,
      ),
    ],
  ),
  createNotice(
    'parcel-sent',
    parcels,
    '1d 18:12',
    'Your parcel is on its way',
    'Lindenhof Garden Supply has handed it to us.',
    {},
    [
      heading('On its way', 26),
      paragraph(
        'Lindenhof Garden Supply has handed us a parcel for you, 4.2 kg. We will write again when it is in the van.',
      ),
    ],
  ),
  createNotice(
    'order',
    shop,
    '2d 21:34',
    'Order 2210-7784: thank you!',
    'Three things for your balcony.',
    { starred: true },
    [
      heading('Thank you for your order, Mira'),
      paragraph('We pack it tomorrow morning. Bulbs do not like to travel at the weekend, and neither do we.'),
      productRow('lindenhof.example.com', [
        ['Hanging pot, grey', '2 pieces'],
        ['Mountain mint', '1 plant'],
        ['Peat-free soil', '20 litres'],
      ]),
      itemTable([
        ['2 × Hanging pot, grey, 24 cm', '31.80 €'],
        ['1 × Mountain mint', '4.90 €'],
        ['1 × Peat-free soil, 20 l', '8.50 €'],
        ['Delivery', '4.90 €'],
        ['Total', '50.10 €'],
      ]),
      button('See your order', 'https://www.lindenhof.example.com/orders/22107784', looks['lindenhof.example.com']!),
    ],
  ),
  createNotice(
    'order-older',
    shop,
    '62d 13:20',
    'Order 2191-0452: thank you!',
    'Secateurs, and string.',
    { folder: 'Home/Orders' },
    [
      heading('Thank you for your order, Mira'),
      itemTable([
        ['1 × Secateurs, left-handed', '42.00 €'],
        ['3 × Garden string', '8.70 €'],
        ['Total', '50.70 €'],
      ]),
    ],
  ),
  createNotice(
    'ticket',
    railway,
    '3d 12:01',
    'Your ticket to Saltmarsh Bay',
    'Saturday 08:14, coach 5, seat 61.',
    { starred: true },
    [
      heading('Saltmarsh Bay, here you come'),
      itemTable([
        ['Saturday, 08:14', 'Central Station'],
        ['Saturday, 10:52', 'Saltmarsh Bay'],
        ['Coach 5, seat 61', 'window'],
        ['Paid by card ending 0042', '23.90 €'],
      ]),
      paragraph('Sit on the right for the sea.'),
    ],
  ),
  createNotice(
    'delay',
    railway,
    '38d 07:40',
    'Your train leaves 12 minutes later',
    'A swan near the line.',
    { folder: 'Travel' },
    [
      heading('12 minutes later', 26),
      paragraph('The 08:05 to Saltmarsh Bay leaves at 08:17. There is a swan on the line, and it is in no hurry.'),
    ],
  ),
  createNotice('statement', bank, '5d 05:00', 'Your statement is ready', 'Sign in to read it.', { folder: 'Home' }, [
    heading('Your statement is ready', 24),
    paragraph(
      'Your monthly statement lies in your post box. For your safety we never send links to it: open our page as you always do.',
    ),
  ]),
  createNotice('card', bank, '2d 21:35', 'You paid 50.10 € at Lindenhof Garden Supply', 'Card ending 0042.', {}, [
    heading('50.10 €', 34),
    paragraph('Paid at Lindenhof Garden Supply with your card ending 0042.'),
  ]),
  createNotice('password', cloud, '29d 20:16', 'Your password was changed', 'If it was you, all is well.', {}, [
    heading('Your password was changed', 24),
    paragraph(
      'This happened in Chromium on Linux. If it was you, all is well. If not, reply to this mail and a person will answer.',
    ),
  ]),
  createNotice('bicycle', bicycles, '10d 16:45', 'Your bicycle is ready', 'New chain, true wheel, one surprise.', {}, [
    heading('She rides again', 28),
    paragraph(
      'New chain, rear wheel trued, brakes set. The rattle was a hazelnut in the frame. We have kept it for you.',
    ),
    itemTable([
      ['Chain, 9-speed', '24.00 €'],
      ['Work, 45 minutes', '38.00 €'],
      ['Hazelnut', '0.00 €'],
      ['Total', '62.00 €'],
    ]),
  ]),
  {
    id: 'library',
    from: library,
    to: [mira],
    subject: 'Two books are due on Friday',
    when: '20h',
    unread: true,
    text: 'Dear Mira Lindqvist,\n\nthese books are due on Friday:\n\n  Ponds: Small Waters, Great Guests   (2nd loan)\n  The Night Train Handbook            (1st loan)\n\nRenew them at https://library.example.org/loans or by answering "renew" to this message.\n\nYour City Library',
  },
  {
    id: 'invoice',
    from: createSender('Weaver’s Yard Dentistry', 'accounts', 'weaversdental.example.org'),
    to: [mira],
    subject: 'Invoice 0318 (check-up)',
    when: '19d 11:30',
    folder: 'Home',
    text: 'Dear Ms Lindqvist,\n\nplease find the invoice for your check-up attached. No holes!\n\nKind regards,\nthe practice at Weaver’s Yard',
    files: [{ ...sampleFile('dentist-invoice.pdf'), name: 'Invoice 0318 – Lindqvist.pdf' }],
  },
]

/**
 * The host has to be given bare, without www, since createNotice recovers it from the address and
 * puts www, img or track before it. Neither part may contain another @, or the split there would
 * return the wrong piece.
 */
function createSender(name: string, box: string, host: string): Person {
  return { name, address: `${box}@${host}` }
}

/**
 * The preview goes only into the hidden line of the page, not into the message as a field. Pass an
 * empty object as state when there is nothing to set.
 */
function createNotice(
  id: string,
  from: Person,
  when: string,
  subject: string,
  preview: string,
  state: Partial<SampleMessage>,
  blocks: Block[],
): SampleMessage {
  const host = from.address.split('@')[1]!
  // Hides the function of the same name for the rest of this body, so a new look cannot be created
  // below this line.
  const look = looks[host]!
  // The link takes its color inline, as mailPage would otherwise show it in the accent. In the
  // text version only the name and the word "Help" remain, on two lines.
  const footer = `${from.name}<br /><a href="https://www.${host}/help" style="color:${look.quiet};">Help</a>`
  const page = mailPage({ look, preview, host, brand: from.name, blocks, footer })
  // state is spread last and so can set unread, starred or folder, or replace a default. Headers
  // given there would take the place of Auto-Submitted instead of joining it; that header tells
  // other programs, such as vacation responders, that no person wrote the mail.
  return { id, from, to: [mira], subject, when, ...page, headers: { 'Auto-Submitted': 'auto-generated' }, ...state }
}
