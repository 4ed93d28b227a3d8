/*
 * Builds the mail of a mailing list: one long thread, generated from a compact table, and two
 * single posts. All of them go to the list's address and share its headers and folder. As neither
 * Jonas nor Astrid is a sender or a recipient, sampleAccounts puts these messages into Mira's
 * account alone. The thread is linked through object references, from which the reply headers and
 * the nested quotes are derived later.
 */
import { gwen, marta, mira, otto, type Person, ravi, sunniva } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

const list: Person = { name: 'Pond People', address: 'pond-people@lists.example.org' }

/**
 * One object shared by all posts. composeMessage turns each entry into a header line and folds it
 * but does not encode it, so the values have to be ASCII.
 */
const listHeaders = {
  'List-Id': 'Small garden ponds <pond-people.lists.example.org>',
  'List-Post': '<mailto:pond-people@lists.example.org>',
  'List-Archive': '<https://lists.example.org/archives/pond-people/>',
  'List-Unsubscribe':
    '<https://lists.example.org/leave/pond-people?m=mira>, <mailto:pond-people-leave@lists.example.org>',
  'List-Unsubscribe-Post': 'List-Unsubscribe=One-Click',
  Precedence: 'list',
}

/**
 * The order matters, because thread() takes the tuple apart by position.
 */
type Post = [from: Person, when: string, text: string]

/**
 * Oldest first. Each post answers the one directly above it, so a post must be younger than its
 * predecessor; a test compares the arrival times. The ids come from the position, so a post
 * inserted in the middle renumbers all that follow.
 */
const heron: Post[] = [
  [
    gwen,
    '18d 07:12',
    'There is a heron on my shed. It is looking at the pond. The pond has six goldfish in it, or had. What do people do?',
  ],
  [otto, '18d 07:40', 'Count the goldfish.'],
  [gwen, '18d 07:55', 'Five.'],
  [ravi, '18d 08:20', 'Fishing line across the pond at knee height, heron knee that is. They do not like to trip.'],
  [marta, '18d 09:01', 'Which way do heron knees bend? Serious question, I would like to get the height right.'],
  [ravi, '18d 09:14', 'What looks like the knee is the ankle. So: ankle height. About 15 cm.'],
  [sunniva, '18d 12:30', 'I have a plastic heron. They are said to keep out of each other’s way.'],
  [
    otto,
    '18d 12:44',
    'I had a plastic heron. Then I had a plastic heron and a real heron, who seemed to like it very much.',
  ],
  [gwen, '18d 17:03', 'It has moved from the shed to the bird bath. It does not fit into the bird bath.'],
  [
    mira,
    '18d 18:10',
    'At work we give the fish a place to hide: a length of clay pipe on the ground, wide as a hand. The heron gets bored after a week or so.',
  ],
  [gwen, '18d 18:15', 'Clay pipe! There is one behind the shed. If it lets me past.'],
  [marta, '17d 08:00', 'Any news?'],
  [gwen, '17d 08:31', 'Pipe is in. Fish are in the pipe. Heron is on the pipe.'],
  [otto, '17d 08:33', 'A stand-off.'],
  [sunniva, '17d 19:20', 'My grandmother sang at hers. She said it was not the singing but the third verse.'],
  [ravi, '16d 06:58', 'Line, Gwen! Two rows!'],
  [
    gwen,
    '16d 10:10',
    'Line is up. I have tripped over it twice. The heron has stepped over it, slowly, looking at me.',
  ],
  [marta, '16d 10:25', 'Did you measure the ankle?'],
  [gwen, '16d 10:26', 'I did not measure the ankle.'],
  [otto, '14d 21:15', 'I have been thinking about this heron all day and I do not even have a pond any more.'],
  [ravi, '13d 07:07', 'You are always welcome here, Otto.'],
  [gwen, '12d 07:30', 'The neighbours have named it. It is called Mr Pemberton.'],
  [sunniva, '12d 07:52', 'Then it will stay. It is the same with cats.'],
  [mira, '12d 08:15', 'How many goldfish has Mr Pemberton got through by now?'],
  [gwen, '12d 08:40', 'This is the strange thing. Still five. I think he only likes to look.'],
  [marta, '9d 18:00', 'Frogs?'],
  [gwen, '9d 18:12', 'Oh. Yes. It was quieter last night, now that you say it.'],
  [otto, '9d 18:30', 'Poor frogs.'],
  [ravi, '7d 07:21', 'Put planks over the shallow end, frogs sit under them. Herons do not lift planks. Yet.'],
  [gwen, '5d 09:14', 'Planks are down. One frog back, sounds like a door.'],
  [sunniva, '4d 20:05', 'The singing offer stands.'],
  [
    marta,
    '2d 08:18',
    'I saw a heron here this morning! Grey, tall, disappointed look. Could it be him? I live 40 km away.',
  ],
  [gwen, '2d 08:25', 'He was not on the shed this morning.'],
  [otto, '1d 07:45', 'I am on my way to buy a pond.'],
  [gwen, '40m', 'Mr Pemberton is back. He has brought somebody.'],
]

/**
 * The fields after the spread complete each post, and the last one replaces its subject:
 * "Duckweed: friend or carpet?" becomes "[pond-people] Duckweed: friend or carpet?". Without
 * "unread" both count as read.
 */
const otherPosts: SampleMessage[] = [
  {
    id: 'duckweed',
    subject: 'Duckweed: friend or carpet?',
    from: marta,
    when: '31d 19:30',
    text: 'I take out a bucket a week, and a week later there is a bucket more. Does anybody do something useful with it?',
  },
  {
    id: 'liner',
    subject: 'Offering: 6 × 4 m of liner, unused',
    from: otto,
    when: '44d 11:00',
    text: 'I bought liner for a bigger pond than my wife had in mind. Free to whoever collects it.',
  },
].map((post) => ({
  ...post,
  to: [list],
  headers: listHeaders,
  folder: 'Pond People',
  subject: `[pond-people] ${post.subject}`,
}))

/**
 * thread() runs right here, so the constants that it reads must be initialized above this line.
 * The function itself may follow, since its declaration is hoisted.
 */
export const pondList: SampleMessage[] = [...thread(), ...otherPosts]

function thread(): SampleMessage[] {
  const messages: SampleMessage[] = []
  const subject = '[pond-people] Heron on my shed'
  for (const [from, when, text] of heron) {
    const previous = messages.at(-1)
    // Mira's post marks the one before it as answered by her, which later gives that message the
    // $answered keyword. This applies to heron-9 and heron-23. A thread that she started would
    // have nothing to mark.
    if (previous && from === mira) previous.answeredBy = [mira]
    // The length is read before the push, so the first id is heron-1. Only "40m" and "1d 07:45"
    // count as unread; "18d" does not match, as its second character is not a "d". The first post
    // has no predecessor and therefore no "Re:", no reply headers and no quote.
    messages.push({
      id: `heron-${messages.length + 1}`,
      from,
      to: [list],
      subject: previous ? `Re: ${subject}` : subject,
      when,
      folder: 'Pond People',
      unread: when.endsWith('m') || when.startsWith('1d'),
      inReplyTo: previous,
      text,
      headers: listHeaders,
    })
  }
  return messages
}
