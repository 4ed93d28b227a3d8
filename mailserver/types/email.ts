/*
 * Defines the methods of the Email type and builds the Email objects that clients read. For a
 * stored message, each property is first looked up among the stored values and, if it isn't one of
 * them, taken from the parsed message. Blobs that aren't stored messages go through the same
 * parsed properties in "parse". Writing and querying are left to the imported functions.
 */
import { MethodError } from '../../server/jmap-host/errors.ts'
import { messageHeaders } from '../../server/mime/parse.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesMethod } from '../protocol/changes.ts'
import { type DataType, requireAccount } from '../protocol/context.ts'
import { resolveId } from '../protocol/creation-ids.ts'
import { getObjects } from '../protocol/get.ts'
import { queryChangesMethod, queryMethod } from '../protocol/query.ts'
import { unlessEmpty } from '../protocol/set.ts'
import { canReadMessage } from '../store/mailbox-access.ts'
import { type Message, threadIdIn } from '../store/messages.ts'
import { parseMessage } from '../store/parsed-message.ts'
import { readBlob } from '../store/read-blob.ts'
import { DEFAULT_PARSED_PROPERTIES, getParsedValue } from './email-properties.ts'
import { queryEmails } from './email-query.ts'
import { copyEmails, importEmails, setEmails } from './email-set.ts'

/**
 * parseEmail also uses this list to tell stored properties from parsed ones. "id" isn't in it and
 * is tested separately there.
 */
const DEFAULT_STORED_PROPERTIES = ['blobId', 'threadId', 'mailboxIds', 'keywords', 'size', 'receivedAt']
const DEFAULT_PROPERTIES = [...DEFAULT_STORED_PROPERTIES, ...DEFAULT_PARSED_PROPERTIES]
const MAX_PARSED_BLOBS = 10
const toBooleanMap = (names: Iterable<string>) => Object.fromEntries([...names].map((name) => [name, true]))

/** With an id from before threads were merged, a message still has its former thread id. */
function getStoredValue(message: Message, property: string, id: string): unknown {
  switch (property) {
    case 'id':
      // The id that the client asked for is returned, not the one of the message, so that a client
      // with an older id recognizes the answer.
      return id
    case 'threadId':
      return threadIdIn(id)
    case 'blobId':
    case 'size':
      return message[property]
    case 'mailboxIds':
    case 'keywords':
      return toBooleanMap(message[property])
    case 'receivedAt':
      // Removes the fraction of a second: 2024-05-01T10:00:00.000Z becomes 2024-05-01T10:00:00Z.
      // The first alternative strips the plus sign and zeros that toISOString puts before years
      // after 9999.
      return new Date(message.receivedAt).toISOString().replace(/^\+0*|\.\d+(?=Z$)/g, '')
    default:
      // With undefined, the ?? in "get" goes on to getParsedValue.
      return undefined
  }
}

/** Returns a blob as an Email object. The properties that only stored messages have are null. */
function parseEmail(blobId: string, source: Buffer, args: JsonObject): JsonObject {
  const properties = (args.properties as string[] | null | undefined) ?? DEFAULT_PARSED_PROPERTIES
  const message = { parsed: parseMessage(source), blobId }
  // Only these two stored properties are known for a blob. Others, such as threadId, have no entry
  // and become null below.
  const storedValues: JsonObject = { blobId, size: source.length }
  const values = properties.map((property) => {
    const isStored = property === 'id' || DEFAULT_STORED_PROPERTIES.includes(property)
    return [property, isStored ? (storedValues[property] ?? null) : getParsedValue(message, property, args)]
  })
  return Object.fromEntries(values)
}

export const email: DataType = {
  name: 'Email',
  methods: {
    get(args, context) {
      const account = requireAccount(args, context)
      const canRead = (message: Message) => canReadMessage(account, message, context.user)
      const result = getObjects(args, context, {
        // The array serves to apply the test to a single message: an unreadable message gives
        // undefined, just like a missing one.
        find: (id) => [account.messages.get(id)].find((message) => message && canRead(message)),
        all: () => account.messages.inOrder().filter(canRead),
        defaults: DEFAULT_PROPERTIES,
        value: (message, property, id) =>
          getStoredValue(message, property, id) ?? getParsedValue(message, property, args),
      })
      return { accountId: account.id, state: account.journal.state('Email'), ...result }
    },
    changes: changesMethod('Email'),
    set: setEmails,
    import: importEmails,
    copy: copyEmails,
    parse(args, context) {
      const account = requireAccount(args, context)
      const blobIds = args.blobIds as string[] | undefined
      if (!blobIds) throw new MethodError('invalidArguments', 'Missing blobIds.')
      // Checked before the first blob is read, so a call with eleven blobs is refused without any
      // parsing.
      if (blobIds.length > MAX_PARSED_BLOBS) throw new MethodError('requestTooLarge', 'Too many blobs.')
      const parsed = new Map<string, JsonObject>()
      const notFound: string[] = []
      const notParsable: string[] = []
      for (const id of blobIds) {
        // The answer uses the resolved blob id, even if the client sent a reference to something
        // it created.
        const blobId = resolveId(id, context.createdIds)
        const source = readBlob(context.store, context.user, blobId)
        // Each blob ends up in one of three groups. One without any header field counts as not
        // parsable, and one that readBlob doesn't return as not found.
        if (!source) notFound.push(blobId)
        else if (messageHeaders(source).length === 0) notParsable.push(blobId)
        else parsed.set(blobId, parseEmail(blobId, source, args))
      }
      return {
        accountId: account.id,
        ...unlessEmpty('parsed', parsed),
        ...(notFound.length > 0 ? { notFound } : {}),
        ...(notParsable.length > 0 ? { notParsable } : {}),
      }
    },
    query: queryMethod('Email', queryEmails),
    queryChanges: queryChangesMethod('Email', queryEmails),
  },
}
