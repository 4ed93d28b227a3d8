/*
 * Supplies the work mail of a sample mailbox as one flat, constant array. It joins a four-message
 * exchange, which `conversation` builds from a shared id, subject and list of participants, with
 * two single messages that carry those details themselves. Times are short texts such as "2d
 * 09:12" or "25m" and never calendar dates.
 */
import { conversation } from './conversation.ts'
import { beatrix, mira, samira, tomasz } from './people.ts'
import { sampleFile } from './sample-file.ts'
import type { SampleMessage } from './sample-message.ts'

/**
 * The spread puts the messages of the conversation on the same level as the single ones. Within
 * the conversation the oldest comes first, from "2d 09:12" to "25m", and only the last is unread.
 * The top-level entries run the other way, by their latest message: "25m", "7h", "1d 08:05".
 */
export const work: SampleMessage[] = [
  ...conversation(
    'willow-park',
    'Willow Park: planting plan',
    [mira, samira, tomasz],
    [
      {
        from: samira,
        when: '2d 09:12',
        text: 'Morning,\n\nThe council likes the second version. Two wishes: more shade at the playground, and nothing with berries near the benches (the starlings, the trousers, you know).\n\nMira, can you swap the rowans? Tomasz has the new path widths.\n\nSamira',
      },
      {
        from: tomasz,
        when: '2d 10:40',
        text: 'Path widths are in the table. The main one is 2.40 m now so that the gritter fits through.\n\nTomasz',
        files: [sampleFile('path-widths.csv')],
      },
      {
        from: mira,
        when: '1d 14:22',
        text: 'Rowans are out, field maples are in: shade by the third summer, no berries, and lovely in autumn.\n\nI have moved the benches half a metre back from the main path, otherwise the gritter gets the knees instead of the trousers.',
      },
      {
        from: samira,
        when: '25m',
        unread: true,
        text: 'Field maples! Why did we not start there. The council meets at four, I will show them this version and report back.\n\nS.',
      },
    ],
  ),
  {
    id: 'plan-drawing',
    from: samira,
    to: [mira],
    subject: 'Sketch of the pond',
    when: '7h',
    text: 'Quick sketch, see attached. The round things are stones, not sheep.',
    files: [sampleFile('pond-sketch.png')],
  },
  {
    id: 'week-plan',
    from: beatrix,
    to: [mira, samira, tomasz],
    subject: 'This week at the studio',
    when: '1d 08:05',
    text: 'Good morning all,\n\n- Tuesday: the lift is being repaired, please carry nothing you would not carry down again\n- Wednesday: site visit, Willow Park, boots!\n- Friday: cake for Tomasz, who has been with us for ten years. He does not know. Tomasz, please stop reading after the second point.\n\nBeatrix',
  },
]
