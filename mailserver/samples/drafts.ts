/*
 * Unfinished messages by Mira, marked with draft so that they are filed under Drafts rather than
 * Sent Items. One of them answers the newest letter from Inês and takes its subject and its link
 * from the family messages; another still has no recipient.
 */
import { family } from './family.ts'
import { beatrix, freya, ines, mira } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * This goes by position in the array, not by the time in when, so a message from Inês added
 * further down in family becomes the one answered. Its subject already begins with "Re: ", which
 * is removed below so that the prefix doesn't appear twice.
 */
const lastFromInes = family.findLast((message) => message.from === ines)

export const drafts: SampleMessage[] = [
  {
    id: 'draft-lisbon',
    from: mira,
    to: [ines],
    subject: `Re: ${lastFromInes?.subject.replace(/^Re: /, '')}`,
    when: '15m',
    draft: true,
    inReplyTo: lastFromInes,
    text: 'The night train! I have just looked, there is a cabin with a window that',
  },
  {
    id: 'draft-holiday',
    from: mira,
    to: [beatrix],
    subject: 'A week off',
    when: '2d 17:40',
    draft: true,
    text: 'Hi Beatrix,\n\nwould it be all right if I took the week after next off? Tomasz knows the plans, and',
  },
  {
    id: 'draft-speech',
    from: mira,
    to: [],
    subject: 'Speech for Freya’s twenty years at the club',
    when: '13d 22:05',
    draft: true,
    text: `Dear ${freya.name.split(' ')[0]},\n\nwhen you taught me to row, I fell in four times. You fell in once, and that was me too.`,
  },
]
