/*
 * Older mail that gives Mira's account some history and filled folders. Exchanges go through
 * conversation, which numbers the ids, adds "Re: " from the second message on and links each
 * message to the one before it; letters without an answer are written out as plain objects. Within
 * a thread the turns must therefore run from oldest to newest. The threads themselves are in no
 * order of time: one that began 96 days ago comes before one from 54 days ago and one from 118
 * days ago. Mira's own replies have no folder, because what she sends is filed under Sent Items
 * anyway.
 */
import { conversation } from './conversation.ts'
import { astrid, beatrix, freya, ines, jonas, lotte, mira, pete, ruben, samira, tomasz } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * A mailbox path with a slash between the levels. Messages from Samira, Tomasz and Beatrix share
 * it, and the constant keeps their spelling the same: a path that differs in one letter would
 * count as another folder, and the thread would be torn apart. Mailboxes beyond the built-in ones
 * are collected from the messages, so this folder needs no declaration elsewhere, and it would
 * vanish if no message used it any more.
 */
const steps = 'Fernhill Studio/Harbour Steps'

/** Messages of the last few months. */
export const earlier: SampleMessage[] = [
  ...conversation(
    'harbour-steps',
    'Harbour Steps: the ramp',
    [mira, samira, tomasz],
    [
      {
        from: samira,
        when: '96d 09:30',
        folder: steps,
        text: 'The ramp is too steep by half a degree. The inspector was very nice about it, and very sure.\n\nSamira',
      },
      {
        from: tomasz,
        when: '96d 10:05',
        folder: steps,
        text: 'Half a degree is 38 cm more length. We have 40, if the bollard moves.\n\nTomasz',
      },
      { from: mira, when: '96d 11:41', text: 'The bollard moves. Nobody has ever liked that bollard.' },
      {
        from: samira,
        when: '83d 16:20',
        folder: steps,
        starred: true,
        text: 'Approved! The first one down the ramp was a boy on a scooter, four minutes after the fence was gone.',
      },
    ],
  ),
  ...conversation(
    'bench-colour',
    'Benches: which green?',
    [mira, beatrix],
    [
      {
        from: beatrix,
        when: '54d 13:10',
        folder: steps,
        text: 'The maker has eleven greens. I have looked at them for so long that they are all grey now. Which one?',
      },
      { from: mira, when: '54d 13:25', text: 'Number seven. It looks as if it had always been there.' },
    ],
  ),
  ...conversation(
    'moving-in',
    'Keys',
    [mira, ruben],
    [
      {
        from: ruben,
        when: '118d 10:00',
        folder: 'Home/Rent',
        starred: true,
        text: 'Dear Ms Lindqvist,\n\nWelcome to Weaver’s Yard! The keys: the round one is the front door, the long one the cellar. The small one has been on the ring for thirty years and fits nothing. Please hand it on.\n\nRuben Castellanos',
      },
      { from: mira, when: '118d 12:15', text: 'Thank you! I will look after the small one.' },
    ],
  ),
  ...conversation(
    'birthday',
    'Mum’s birthday',
    [mira, jonas],
    [
      {
        from: jonas,
        when: '75d 20:02',
        folder: 'Family',
        text: 'Idea: we give her a bench for the pond. You know about benches.',
      },
      { from: mira, when: '75d 20:09', text: 'I know about benches. Number seven green?' },
      { from: jonas, when: '75d 20:11', folder: 'Family', text: 'I do not know what that means, but yes.' },
    ],
  ),
  {
    id: 'thank-you-bench',
    from: astrid,
    to: [mira, jonas],
    subject: 'The bench!!',
    when: '66d 08:30',
    folder: 'Family',
    starred: true,
    text: 'I had my coffee on it this morning, and then a second one, and then it was eleven.\n\nThank you, you two.\n\nMum',
  },
  {
    id: 'club-minutes',
    from: freya,
    to: [mira, lotte, pete],
    subject: 'Minutes of the meeting',
    when: '58d 21:45',
    folder: 'Kestrel Rowing',
    text: '1. Welcome\n2. The roof (leaks)\n3. The treasurer’s report (we have 1,204.50 €, see 2)\n4. The coffee machine: eleven for, one against, Pete drinks tea\n5. Any other business: the swan is back\n\nFreya',
  },
  {
    id: 'postcard-ines',
    from: ines,
    to: [mira],
    subject: 'I have a flat!',
    when: '89d 19:19',
    text: 'Fourth floor, no lift, a balcony as big as a tea tray, and from it you can see the river if you lean out and trust the railing.\n\nI have fourteen boxes and one chair. Come soon!\n\nInês',
  },
  {
    id: 'lost-glove',
    from: lotte,
    to: [mira],
    subject: 'Is this your glove?',
    when: '36d 12:40',
    text: 'Left hand, grey, smells of lake. It was in my bag.',
  },
]
