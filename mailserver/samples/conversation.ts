import type { Person } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

type Turn = Pick<SampleMessage, 'from' | 'when'> & { text: string } & Partial<SampleMessage>

/** Creates a thread in which each message replies to the previous one and goes to everybody else. */
export function conversation(id: string, subject: string, people: Person[], turns: Turn[]): SampleMessage[] {
  const messages: SampleMessage[] = []
  for (const turn of turns) {
    const previous = messages.at(-1)
    const to = people.filter((person) => person !== turn.from)
    if (previous) previous.answeredBy = [turn.from]
    messages.push({
      id: `${id}-${messages.length + 1}`,
      subject: previous ? `Re: ${subject}` : subject,
      to,
      inReplyTo: previous,
      ...turn,
    })
  }
  return messages
}
