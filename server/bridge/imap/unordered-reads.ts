import type { ImapAttribute, ImapFlow, ImapResponse } from 'imapflow'
import { BridgeError } from '../bridge-error.ts'
import {
  encodeCommand,
  folderArgument,
  type ImapFlowInternals,
  isValidFolderName,
  type QueuedCommand,
  responseCodeValues,
  type UntaggedHandlers,
} from './imapflow-internals.ts'

interface PendingRead {
  path: string
  command: string
  attributes: ImapAttribute[]
  untagged: UntaggedHandlers
  settle: (hasResponse: boolean) => void
}

/** Counts all reads so far. A response can be late, and must not be taken for that to another read. */
let lastNumber = 0

/**
 * Reads in several folders at a server that responds in any order. Each response then has to say which command it
 * belongs to: a search result repeats the tag of its command, and FETCH also requests a header field named after the
 * tag, which is returned with each message (usually empty).
 */
export class UnorderedReads {
  readonly #pending: PendingRead[] = []
  #path = ''

  /** Reads that `start` adds before it waits for anything are for this folder. */
  inFolder<T>(path: string, start: () => T): T {
    this.#path = path
    return start()
  }

  /** Returns whether the server has responded. */
  add(command: string, attributes: ImapAttribute[], untagged: UntaggedHandlers): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    this.#pending.push({ path: this.#path, command, attributes, untagged, settle: resolve })
    return promise
  }

  /** Sends all reads. Returns how many folders were opened, by their UIDVALIDITY. */
  async send(client: ImapFlow & ImapFlowInternals): Promise<ReadonlyMap<number, number>> {
    const pending = new Map(this.#pending.map((each) => [`F${++lastNumber}`, each]))
    const [sentTags, answeredTags] = [new Set<string>(), new Set<string>()]
    const uidValidities = new Map<number, number>()
    const dispatch = async (tag: string, response: ImapResponse, kind: string) => {
      answeredTags.add(tag)
      await pending.get(tag)?.untagged[kind]?.(response)
    }
    const examine = (path: string): QueuedCommand => ({
      tag: 'S',
      command: 'EXAMINE',
      attributes: [folderArgument(client, path)],
    })
    const commands = [...pending].flatMap(([tag, { path, command, attributes }]) => {
      const read = { tag, command, attributes: command === 'UID FETCH' ? withTagField(attributes, tag) : attributes }
      const bytes = isValidFolderName(path) && encodeCommand(client, read)
      if (!bytes) return []
      sentTags.add(tag)
      return [encodeCommand(client, examine(path))!, bytes]
    })
    // The last folder stays open, and nobody can delete the Inbox.
    commands.push(encodeCommand(client, examine('INBOX'))!)

    const completion = Promise.withResolvers<void>()
    let remaining = commands.length
    let haveAllSucceeded = true
    const countDown = ({ response }: { response: string }) => {
      haveAllSucceeded &&= response === 'OK'
      if (--remaining === 0) completion.resolve()
    }
    const onClose = () => completion.reject(new BridgeError('unavailable'))
    const { untaggedHandlers } = client
    client.untaggedHandlers = {
      ...untaggedHandlers,
      async OK(response) {
        const uidValidity = Number(responseCodeValues(response, 'UIDVALIDITY')?.[0])
        // A hostile server can send any number of them.
        if (uidValidity && uidValidities.size < commands.length)
          uidValidities.set(uidValidity, (uidValidities.get(uidValidity) ?? 0) + 1)
      },
      ESEARCH: (response) => dispatch(tagOf(response), response, 'ESEARCH'),
      FETCH: (response) => dispatch(...withoutTagField(response), 'FETCH'),
    }
    client.on('response', countDown).once('close', onClose)
    try {
      client.write(Buffer.concat(commands.flatMap((bytes) => [Buffer.from('\r\n'), bytes]).slice(1)))
      await completion.promise
    } finally {
      client.untaggedHandlers = untaggedHandlers
      client.off('response', countDown).off('close', onClose)
      // A message without a response has been deleted, unless one of the commands failed.
      const isComplete = remaining <= 0 && haveAllSucceeded
      for (const [tag, { command, settle }] of pending)
        settle(command === 'UID FETCH' ? isComplete && sentTags.has(tag) : answeredTags.has(tag))
    }
    return uidValidities
  }
}

function tagOf({ attributes: [correlator] = [] }: ImapResponse): string {
  return Array.isArray(correlator) ? String(correlator[1]?.value) : ''
}

function withTagField([range, items]: ImapAttribute[], tag: string): ImapAttribute[] {
  const field = [{ type: 'ATOM', value: 'HEADER.FIELDS' }, [{ type: 'ATOM', value: tag }]]
  return [range!, [...(items as ImapAttribute[]), { type: 'ATOM', value: 'BODY.PEEK', section: field }]]
}

/** Returns the tag from that field, and the response without the field. */
function withoutTagField(response: ImapResponse): [string, ImapResponse] {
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
