/*
 * Mira's letters to and from her landlord Ruben: a thread about a cold radiator and a separate
 * receipt with a PDF. The thread has two people, so each message goes to the other one. Its last
 * message is unread and waits in the Inbox.
 */
import { conversation } from './conversation.ts'
import { mira, ruben } from './people.ts'
import { sampleFile } from './sample-file.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * The receipt is four days old, like the copy of the same PDF under Home/Rent in her files; change
 * both ages together. The thread must stay in order of time, because each message is made a reply
 * to the one above it.
 */
export const home: SampleMessage[] = [
  ...conversation(
    'heating',
    'Radiator in the small room',
    [mira, ruben],
    [
      {
        from: mira,
        when: '11d 08:20',
        text: 'Dear Mr Castellanos,\n\nThe radiator in the small room stays cold, even with the valve fully open. The others are fine. Could you send somebody to have a look?\n\nKind regards,\nMira Lindqvist\nWeaver’s Yard 14, second floor',
      },
      {
        from: ruben,
        when: '11d 11:46',
        text: 'Dear Ms Lindqvist,\n\nThank you for telling me. The plumber can come on Thursday between 8 and 10. Will you be at home, or may I let him in with the spare key?\n\nRuben Castellanos',
      },
      {
        from: mira,
        when: '11d 12:05',
        text: 'Thursday is fine, I will work from home that morning.',
      },
      {
        from: ruben,
        when: '1d 16:30',
        unread: true,
        text: 'Dear Ms Lindqvist,\n\nThe plumber tells me it was only air, and that you gave him a cardamom bun. He asks if any other radiators need looking at.\n\nRuben Castellanos',
      },
    ],
  ),
  {
    id: 'rent-receipt',
    from: ruben,
    to: [mira],
    subject: 'Receipt for the rent',
    when: '4d 09:00',
    folder: 'Home/Rent',
    text: 'Dear Ms Lindqvist,\n\nPlease find attached the receipt for this month.\n\nRuben Castellanos',
    files: [sampleFile('rent-receipt.pdf')],
  },
]
