import { dateHeader } from '../server/mime/write-headers.ts'
import type { SeedMessage, Threading } from './seed.ts'

const GIVEN_NAMES =
  'Ada Ben Cleo Dario Emma Femi Greta Hugo Ines Jonas Kim Lena Malik Nora Omar Petra Quinn Rosa Sami Tilda'
const FAMILY_NAMES = 'Abel Brandt Costa Dahl Evers Fischer Garcia Haas Ivanov Jensen Kaya Lund Moreau Novak Olsen Park'
const NOUNS = 'budget boat report offer garden meeting invoice ticket house train photo recipe contract concert bicycle'
const WORDS = `the a we you they it will can has was with for about before after ${NOUNS} sent read paid moved fixed`
const wordLists = new Map<string, string[]>()
const MINUTE = 60_000

interface BulkOptions {
  count: number
  /** When the newest message arrived. */
  until: Date
  mailbox?: string
  minutesBetween?: number
}

/**
 * Creates messages for a large mailbox, oldest first and always the same. The source of a message is created only when
 * it is read.
 */
export function* bulkMessages({
  count,
  until,
  mailbox = 'Inbox',
  minutesBetween = 7,
}: BulkOptions): Generator<SeedMessage> {
  const start = until.getTime() - (count - 1) * minutesBetween * MINUTE
  const mailboxes = [mailbox]
  for (let index = 0; index < count; index++) {
    yield new BulkMessage(index, new Date(start + index * minutesBetween * MINUTE), mailboxes)
  }
}

/** Every eight messages belong to three interleaved conversations of one, two and five messages. */
const CONVERSATIONS = [0, 1, 2, 2, 1, 2, 2, 2]

class BulkMessage implements SeedMessage {
  readonly mailboxes: string[]
  readonly receivedAt: Date
  readonly #index: number

  constructor(index: number, receivedAt: Date, mailboxes: string[]) {
    this.#index = index
    this.receivedAt = receivedAt
    this.mailboxes = mailboxes
  }

  get keywords(): string[] {
    if (this.#index % 10 === 3) return []
    return this.#index % 50 === 7 ? ['$seen', '$flagged'] : ['$seen']
  }

  get #firstIndex(): number {
    const position = this.#index % 8
    return this.#index - position + CONVERSATIONS.indexOf(CONVERSATIONS[position]!)
  }

  get #subject(): string {
    return `${pick(NOUNS, this.#firstIndex)} and ${pick(NOUNS, this.#firstIndex + 1)} ${this.#firstIndex}`
  }

  get threading(): Threading {
    return { subject: this.#subject, messageIds: [...new Set([idOf(this.#index), idOf(this.#firstIndex)])] }
  }

  get source(): Buffer {
    const firstIndex = this.#firstIndex
    const isReply = firstIndex !== this.#index
    const name = `${pick(GIVEN_NAMES, this.#index)} ${pick(FAMILY_NAMES, this.#index)}`
    const lines = [
      `From: ${name} <${name.toLowerCase().replace(' ', '.')}@example.org>`,
      'To: me@example.org',
      `Subject: ${isReply ? 'Re: ' : ''}${this.#subject}`,
      `Date: ${dateHeader(this.receivedAt.toISOString())}`,
      `Message-ID: <${idOf(this.#index)}>`,
      ...(isReply ? [`In-Reply-To: <${idOf(firstIndex)}>`, `References: <${idOf(firstIndex)}>`] : []),
      'Content-Type: text/plain; charset=utf-8',
      '',
      bodies[this.#index % bodies.length],
      '',
    ]
    return Buffer.from(lines.join('\r\n'))
  }
}

/** A few bodies for all messages. Writing one for each would take longer than reading it. */
const bodies = Array.from({ length: 61 }, (_, length) =>
  Array.from({ length: 12 + length }, (_, at) => pick(WORDS, length + at * at))
    .join(' ')
    .replace(/(.{60,70}) /g, '$1\r\n'),
)

const idOf = (index: number) => `${index}@bulk.example.org`

/** Returns a word of a list. Consecutive seeds result in words that are far apart. */
function pick(list: string, seed: number): string {
  const words = wordLists.get(list) ?? list.split(' ')
  wordLists.set(list, words)
  return words[(Math.imul(seed + 1, 2_654_435_761) >>> 8) % words.length]!
}
