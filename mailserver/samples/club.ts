/*
 * Provides sample mail about a rowing club: one thread of four messages and one message that
 * stands alone. The thread takes its name, subject and people once, as arguments of conversation,
 * while the single message states its own id, recipient and subject.
 */
import { conversation } from './conversation.ts'
import { freya, jonas, lotte, mira, pete } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * conversation returns several messages, hence the spread into this flat list. The thread is
 * written from the oldest message to the newest, and only Mira's own message names no folder.
 */
export const club: SampleMessage[] = [
  ...conversation(
    'roof',
    'Boat house roof',
    [mira, freya, pete, jonas],
    [
      {
        from: freya,
        when: '15d 18:30',
        folder: 'Kestrel Rowing/Boat house',
        text: 'Hello all,\n\nThe roof over the fours is leaking again, exactly above the one boat we have just varnished. Who has a free Saturday and no fear of ladders?\n\nFreya',
      },
      {
        from: pete,
        when: '15d 19:02',
        folder: 'Kestrel Rowing/Boat house',
        text: 'I have a ladder and a free Saturday. The fear I will have to borrow.\n\nPete',
      },
      {
        from: mira,
        when: '14d 07:30',
        text: 'I can hold the ladder, and I know somebody with felt and a nail gun. Hello, Jonas.',
      },
      {
        from: jonas,
        when: '14d 07:44',
        folder: 'Kestrel Rowing/Boat house',
        text: 'I knew this day would come. Saturday at nine. I want a sandwich.',
      },
    ],
  ),
  {
    id: 'early-outing',
    from: lotte,
    to: [mira],
    subject: 'Tomorrow 6:15?',
    when: '3h',
    unread: true,
    text: 'The forecast says no wind and fog until seven. Double scull? I bring the tea.\n\nLotte',
  },
]
