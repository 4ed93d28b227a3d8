/*
 * Mail between Mira, her brother Jonas, her mother Astrid and her friend Inês. The same objects
 * serve several accounts: a letter appears for whoever wrote or received it, so the thread about
 * the cabin is in three accounts, the photos are in those of Mira and Jonas, and the letters from
 * Inês are in Mira's alone. Jonas's first answer about the cabin, for instance, is in his Sent
 * Items and in the Inbox of the other two. Folders count for Mira only. The drafts look up the
 * last message from Inês here, so the order of this array matters to them.
 */
import { conversation } from './conversation.ts'
import { astrid, ines, jonas, mira } from './people.ts'
import { sampleFile } from './sample-file.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * The five turns about the cabin become cabin-1 to cabin-5, each addressed to the two people who
 * didn't write it. While cabin-2 is added, cabin-1 is marked as answered by Jonas; the last
 * message of a thread stays unanswered. Senders have to be the very objects that are in the list
 * of people, because recipients are found by comparing references, and a copy of Jonas would
 * receive his own mail. A turn is spread last, so a subject or recipients given in it would win
 * over the generated ones.
 */
export const family: SampleMessage[] = [
  ...conversation(
    'cabin',
    'The cabin next month',
    [mira, jonas, astrid],
    [
      {
        from: astrid,
        when: '6d 19:42',
        text: 'Dear both,\n\nKarin next door says the cabin is free for a whole week next month. Shall I say yes before the cousins do? The stove has been swept and there are new mattresses.\n\nHugs,\nMum',
      },
      {
        from: jonas,
        when: '6d 20:15',
        text: 'Yes! Before the cousins do, please.\n\nI can take the car with the canoe rack and pick up Mira at the station.\n\nJ',
      },
      {
        from: mira,
        when: '5d 08:03',
        text: 'Yes from me too. I have to be back on the Friday, but that leaves six whole days.\n\nI will bring the good coffee this time. We all remember last year.',
      },
      {
        from: astrid,
        when: '5d 12:30',
        starred: true,
        text: 'Booked! From Saturday noon until the Saturday after.\n\nJonas, look at the canoe before you drive 200 km with it. Last year it had a wasp nest in it.',
      },
      {
        from: jonas,
        when: '2h',
        unread: true,
        text: 'Looked. No wasps. One very offended spider, who has moved to the shed.\n\nWho brings the board games? Not the one with the trains, I am still not over it.',
      },
    ],
  ),
  ...conversation(
    'photos',
    'Sunday at the lake',
    [mira, jonas],
    [
      {
        from: jonas,
        when: '3d 21:07',
        starred: true,
        text: 'Found this on my phone. I think it is the best one of the whole day, and you are not even in it, sorry.\n\nJonas',
        files: [sampleFile('lake.jpg')],
      },
      {
        from: mira,
        when: '3d 21:40',
        text: 'That one goes on the wall. Can you send me the large one for printing?',
      },
    ],
  ),
  ...conversation(
    'moms-phone',
    'My telephone is full',
    [mira, astrid],
    [
      {
        from: astrid,
        when: '12d 17:20',
        text: 'Mira, my telephone says it is full. Full of what? I have hardly taken any pictures except of the garden.\n\nMum',
      },
      {
        from: mira,
        when: '12d 18:02',
        text: 'How many of the garden?',
      },
      {
        from: astrid,
        when: '12d 18:10',
        text: 'It says 11,408.',
      },
      {
        from: mira,
        when: '12d 18:12',
        text: 'I will come by on Sunday and bring a disk.',
      },
    ],
  ),
  {
    id: 'recipe',
    from: astrid,
    to: [mira],
    subject: 'Grandmother’s cardamom buns',
    when: '34d 10:11',
    folder: 'Family/Recipes',
    starred: true,
    text: 'Here it is, as she wrote it, with my notes:\n\n  5 dl milk, finger warm\n  50 g yeast\n  150 g butter\n  1 dl sugar (she wrote 2, nobody ever took 2)\n  1 tablespoon cardamom, crushed, not ground!\n  about 900 g flour\n\nLet it rise until you have read one chapter. Bake at 225° for 8 minutes.\n\nThe secret is to take them out when you think they need one more minute.',
  },
  ...conversation(
    'ines',
    'When are you coming to Lisbon?',
    [mira, ines],
    [
      {
        from: ines,
        when: '9d 22:18',
        text: 'Mira!\n\nThe spare room finally has a bed in it and no longer fourteen boxes. So: when are you coming? There is a café downstairs that opens at six, which I have never seen with my own eyes.\n\nBeijinhos,\nInês',
      },
      {
        from: mira,
        when: '8d 07:55',
        text: 'Soon! Let me ask Beatrix about the week after next, we hand in the park plans just before.\n\nDo I get to see the famous boxes?',
      },
      {
        from: ines,
        when: '50m',
        unread: true,
        starred: true,
        text: 'The boxes live under the bed now. You will sleep on top of my whole university time.\n\nThe week after next is perfect, I have taken the Thursday and Friday off. Look at the night train to Madrid as well, it is slow but lovely.',
      },
    ],
  ),
]
