import { MethodError } from '../../server/jmap-host/errors.ts'
import { messageHeaders } from '../../server/mime/parse.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { changesOf } from '../protocol/changes.ts'
import { accountOf, type DataType } from '../protocol/context.ts'
import { knownId } from '../protocol/creation-ids.ts'
import { getObjects } from '../protocol/get.ts'
import { page, queryChanges } from '../protocol/query.ts'
import { filled } from '../protocol/set.ts'
import { mayReadMessage } from '../store/access.ts'
import { type Message, threadOf } from '../store/messages.ts'
import { parseMessage } from '../store/parsed-message.ts'
import { readBlob } from '../store/read-blob.ts'
import { PRESENTED_DEFAULTS, presentedValue } from './email-properties.ts'
import { queryEmails } from './email-query.ts'
import { copyEmails, importEmails, setEmails } from './email-set.ts'

const STORED_DEFAULTS = ['blobId', 'threadId', 'mailboxIds', 'keywords', 'size', 'receivedAt']
const DEFAULTS = [...STORED_DEFAULTS, ...PRESENTED_DEFAULTS]
const MOST_PARSED = 10
const truths = (names: Iterable<string>) => Object.fromEntries([...names].map((name) => [name, true]))

/** Under an id from before threads joined, a message still names the thread that is gone. */
function storedValue(message: Message, property: string, id: string): unknown {
  switch (property) {
    case 'id':
      return id
    case 'threadId':
      return threadOf(id)
    case 'blobId':
    case 'size':
      return message[property]
    case 'mailboxIds':
    case 'keywords':
      return truths(message[property])
    case 'receivedAt':
      return new Date(message.receivedAt).toISOString().replace(/^\+0*|\.\d+(?=Z$)/g, '')
    default:
      return undefined
  }
}

/** What a blob says as a message. What only stored messages have is null. */
function parsedEmail(blobId: string, source: Buffer, args: JsonObject): JsonObject {
  const properties = (args.properties as string[] | null | undefined) ?? PRESENTED_DEFAULTS
  const message = { parsed: parseMessage(source), blobId }
  const known: JsonObject = { blobId, size: source.length }
  const values = properties.map((property) => {
    const ofStore = property === 'id' || STORED_DEFAULTS.includes(property)
    return [property, ofStore ? (known[property] ?? null) : presentedValue(message, property, args)]
  })
  return Object.fromEntries(values)
}

export const email: DataType = {
  name: 'Email',
  methods: {
    get(args, context) {
      const account = accountOf(args, context)
      const isOpen = (message: Message) => mayReadMessage(account, message, context.user)
      const answer = getObjects(args, context, {
        find: (id) => [account.messages.get(id)].find((message) => message && isOpen(message)),
        all: () => account.messages.inOrder().filter(isOpen),
        defaults: DEFAULTS,
        value: (message, property, id) => storedValue(message, property, id) ?? presentedValue(message, property, args),
      })
      return { accountId: account.id, state: account.journal.state('Email'), ...answer }
    },
    changes: changesOf('Email'),
    set: setEmails,
    import: importEmails,
    copy: copyEmails,
    parse(args, context) {
      const account = accountOf(args, context)
      const blobIds = args.blobIds as string[] | undefined
      if (!blobIds) throw new MethodError('invalidArguments', 'Missing blobIds.')
      if (blobIds.length > MOST_PARSED) throw new MethodError('requestTooLarge', 'Too many blobs.')
      const parsed = new Map<string, JsonObject>()
      const notFound: string[] = []
      const notParsable: string[] = []
      for (const id of blobIds) {
        const blobId = knownId(id, context.createdIds)
        const source = readBlob(context.store, context.user, blobId)
        if (!source) notFound.push(blobId)
        else if (messageHeaders(source).length === 0) notParsable.push(blobId)
        else parsed.set(blobId, parsedEmail(blobId, source, args))
      }
      return {
        accountId: account.id,
        ...filled('parsed', parsed),
        ...(notFound.length > 0 ? { notFound } : {}),
        ...(notParsable.length > 0 ? { notParsable } : {}),
      }
    },
    query(args, context) {
      const account = accountOf(args, context)
      const ids = queryEmails(account, context, args)
      const queryState = account.journal.state('Email')
      return { accountId: account.id, queryState, canCalculateChanges: true, ...page(args, ids) }
    },
    queryChanges(args, context) {
      const account = accountOf(args, context)
      const ids = queryEmails(account, context, args)
      return queryChanges(account, 'Email', args, ids)
    },
  },
}
