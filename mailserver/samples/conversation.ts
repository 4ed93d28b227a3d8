import type { Letter } from './letter.ts'
import type { Person } from './people.ts'

type Turn = Pick<Letter, 'from' | 'when'> & { text: string } & Partial<Letter>

/** A thread in which everybody answers the message before, and everybody else reads it. */
export function conversation(id: string, subject: string, people: Person[], turns: Turn[]): Letter[] {
  const letters: Letter[] = []
  for (const turn of turns) {
    const answers = letters.at(-1)
    const to = people.filter((person) => person !== turn.from)
    if (answers) answers.answeredBy = [turn.from]
    letters.push({
      id: `${id}-${letters.length + 1}`,
      subject: answers ? `Re: ${subject}` : subject,
      to,
      answers,
      ...turn,
    })
  }
  return letters
}
