import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import { BridgeError } from '../bridge-error.ts'
import { codeValues, folderName, inOnePiece, isNameable, type Queued, type Untagged, type Wire } from './wire.ts'

interface Question {
  path: string
  command: string
  attributes: ImapAttribute[]
  untagged: Untagged
  settle: (isAnswered: boolean) => void
}

/** So many until now: an answer can come late, and must not be taken for that to another question. */
let asked = 0

/**
 * Questions about several folders for a server that answers in any order. Each answer then says what it belongs to: a
 * search names its command, and with each message comes a header field, mostly empty, that is called after the question.
 */
export class AnyOrder {
  readonly #questions: Question[] = []
  #path = ''

  /** What `ask` asks at once is about this folder. */
  about<T>(path: string, ask: () => T): T {
    this.#path = path
    return ask()
  }

  /** Tells whether there was an answer. */
  add(command: string, attributes: ImapAttribute[], untagged: Untagged): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    this.#questions.push({ path: this.#path, command, attributes, untagged, settle: resolve })
    return promise
  }

  /** Asks all of them, and gives the UIDVALIDITY of each folder that could be opened, and how often that was. */
  async send(client: ImapFlow & Wire): Promise<ReadonlyMap<number, number>> {
    const open = new Map(this.#questions.map((each) => [`F${++asked}`, each]))
    const [sent, answered] = [new Set<string>(), new Set<string>()]
    const uidValidities = new Map<number, number>()
    const hand = async (name: string, response: ImapResponse, kind: string) => {
      answered.add(name)
      await open.get(name)?.untagged[kind]?.(response)
    }
    const examine = (path: string): Queued => ({ tag: 'S', command: 'EXAMINE', attributes: [folderName(client, path)] })
    const lines = [...open].flatMap(([tag, { path, command, attributes }]) => {
      const question = { tag, command, attributes: command === 'UID FETCH' ? withField(attributes, tag) : attributes }
      const line = isNameable(path) && inOnePiece(client, question)
      if (!line) return []
      sent.add(tag)
      return [inOnePiece(client, examine(path))!, line]
    })
    // Nobody can delete the Inbox while it is open.
    lines.push(inOnePiece(client, examine('INBOX'))!)

    const ended = Promise.withResolvers<void>()
    let left = lines.length
    let areAllDone = true
    const countDown = ({ response }: { response: string }) => {
      areAllDone &&= response === 'OK'
      if (--left === 0) ended.resolve()
    }
    const lost = () => ended.reject(new BridgeError('unavailable'))
    const { untaggedHandlers } = client
    client.untaggedHandlers = {
      ...untaggedHandlers,
      async OK(response) {
        const uidValidity = Number(codeValues(response, 'UIDVALIDITY')?.[0])
        // One for each folder, however many a server tells.
        if (uidValidity && uidValidities.size < lines.length)
          uidValidities.set(uidValidity, (uidValidities.get(uidValidity) ?? 0) + 1)
      },
      ESEARCH: (response) => hand(tagOf(response), response, 'ESEARCH'),
      FETCH: (response) => hand(...withoutField(response), 'FETCH'),
    }
    client.on('response', countDown).once('close', lost)
    try {
      client.write(Buffer.concat(lines.flatMap((line) => [Buffer.from('\r\n'), line]).slice(1)))
      await ended.promise
    } finally {
      client.untaggedHandlers = untaggedHandlers
      client.off('response', countDown).off('close', lost)
      // Messages of which nothing is told are gone, unless one of the commands has failed.
      const areRead = left <= 0 && areAllDone
      for (const [name, { command, settle }] of open)
        settle(command === 'UID FETCH' ? areRead && sent.has(name) : answered.has(name))
    }
    return uidValidities
  }
}

function tagOf({ attributes: [correlator] = [] }: ImapResponse): string {
  return Array.isArray(correlator) ? String(correlator[1]?.value) : ''
}

function withField([range, items]: ImapAttribute[], name: string): ImapAttribute[] {
  const field = [{ type: 'ATOM', value: 'HEADER.FIELDS' }, [{ type: 'ATOM', value: name }]]
  return [range!, [...(items as ImapAttribute[]), { type: 'ATOM', value: 'BODY.PEEK', section: field }]]
}

/** The name of that field, and the answer without it. */
function withoutField(response: ImapResponse): [string, ImapResponse] {
  const [kind, items] = response.attributes ?? []
  const list = Array.isArray(items) ? items : []
  const names = list.map((item) => {
    const fields = item && !Array.isArray(item) ? item.section?.[1] : undefined
    return Array.isArray(fields) && fields.length === 1 ? String(fields[0]?.value) : ''
  })
  const at = names.findLastIndex((name) => /^F\d+$/i.test(name))
  const rest = list.filter((_, index) => at < 0 || index < at || index > at + 1)
  return [names[at]?.toUpperCase() ?? '', { ...response, attributes: [kind!, rest as ImapAttribute] }]
}
