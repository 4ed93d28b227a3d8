/*
 * Lets a client read, query, check and change the Sieve scripts of an account. A script's source
 * arrives as the id of a blob, and `validate` and `set` put it through the same checks, so they
 * agree on what is valid. `set` first lets `setObjects` carry out the creates, updates and
 * destroys, and switches the active script only if none of them failed. The vacation response's
 * script is in the same list, so several steps treat it separately.
 */
import { randomUUID } from 'node:crypto'
import { invalidProperties, SetError } from '../../server/jmap-host/errors.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type Context, type DataType, requireOwnAccount } from '../protocol/context.ts'
import { resolveId } from '../protocol/creation-ids.ts'
import { type Conditions, compileFilter } from '../protocol/filter.ts'
import { getObjects } from '../protocol/get.ts'
import { queryMethod } from '../protocol/query.ts'
import { setObjects } from '../protocol/set.ts'
import { type Comparison, sortItems } from '../protocol/sort.ts'
import { parseScript } from '../sieve/parse-script.ts'
import { type Account, EMPTY_VACATION, type SieveScript } from '../store/account.ts'
import { isBlobId } from '../store/blobs.ts'
import { readBlob } from '../store/read-blob.ts'

/**
 * Both sizes count bytes, and a value that is exactly at the limit is still accepted.
 */
export const SIEVE_LIMITS = { maxSizeScriptName: 512, maxSizeScript: 102_400, maxNumberScripts: 100 }

/** The name of the vacation response's script. It can't be changed as a script. */
export const VACATION_SCRIPT = 'vacation'

const conditions: Conditions<SieveScript> = {
  // Finds a part of the name in any case, so "NEWS" matches "Old newsletters".
  name: (value: string) => (script) => script.name.toLowerCase().includes(value.toLowerCase()),
  isActive: (value: boolean) => (script) => script.isActive === value,
}
const comparisons: Record<string, Comparison<SieveScript>> = {
  name: (a, b) => a.name.localeCompare(b.name, 'en'),
  // False counts as 0 and true as 1, so inactive scripts come first in ascending order.
  isActive: (a, b) => Number(a.isActive) - Number(b.isActive),
}

function query(account: Account, args: JsonObject): string[] {
  const isMatch = compileFilter(args.filter as JsonObject | null, conditions)
  return sortItems(account.sieveScripts.all().filter(isMatch), args.sort, comparisons).map(({ id }) => id)
}

export const sieveScript: DataType = {
  name: 'SieveScript',
  methods: {
    get(args, context) {
      const account = requireOwnAccount(args, context)
      const result = getObjects(args, context, {
        find: (id) => account.sieveScripts.get(id),
        all: () => account.sieveScripts.all(),
        defaults: ['name', 'blobId', 'isActive'],
        value: (script, property) => script[property as keyof SieveScript],
      })
      return { accountId: account.id, state: account.journal.state('SieveScript'), ...result }
    },
    query: queryMethod('SieveScript', query, requireOwnAccount),
    set: setScripts,
    validate(args, context) {
      const account = requireOwnAccount(args, context)
      // A script that fails the checks is a normal answer here, with the reason in `error`. It's
      // null for a valid script.
      return { accountId: account.id, error: findScriptError(args.blobId, context) }
    },
  },
}

/**
 * Turns the exceptions of `readValidScript` into a value. Exceptions other than `SetError` say
 * nothing about the script, so they are passed on.
 */
function findScriptError(blobId: unknown, context: Context): JsonObject | null {
  try {
    readValidScript(blobId, context)
    return null
  } catch (error) {
    if (error instanceof SetError) return error.details
    throw error
  }
}

/**
 * The checks build on each other: the form of the id, then the blob, then its size, then the
 * syntax. That way the parser never gets a source above the limit. The result is the blob's bytes,
 * not the decoded text.
 */
function readValidScript(blobId: unknown, { store, user }: Context): Buffer {
  if (typeof blobId !== 'string' || !isBlobId(blobId)) throw invalidProperties('Not the id of a blob.', 'blobId')
  const source = readBlob(store, user, blobId)
  if (!source) throw new SetError('blobNotFound', 'No such blob.', { notFound: [blobId] })
  if (source.length > SIEVE_LIMITS.maxSizeScript) throw new SetError('tooLarge', 'The script is too large.')
  try {
    parseScript(source.toString())
    return source
  } catch (error) {
    if (error instanceof SyntaxError) throw new SetError('invalidScript', error.message)
    throw error
  }
}

function setScripts(args: JsonObject, context: Context): JsonObject {
  const account = requireOwnAccount(args, context)
  const { sieveScripts } = account
  const find = (id: string) => {
    const script = sieveScripts.get(id)
    if (!script) throw new SetError('notFound', 'No such script.')
    return script
  }
  // Checks a name for the script with this id. An update passes its own id, so a script doesn't
  // conflict with itself. A new script has none, so it's compared with all.
  const parseName = (name: unknown, id: string | undefined): string => {
    // A name of 512 ASCII letters fits, but only 256 letters such as "é", which take two bytes
    // each.
    const isText = typeof name === 'string' && name !== '' && Buffer.byteLength(name) <= SIEVE_LIMITS.maxSizeScriptName
    if (!isText || name.toLowerCase() === VACATION_SCRIPT) throw invalidProperties('Invalid name.', 'name')
    // Stalwart compares the name as it is with the names of the other scripts in lower case.
    const existing = sieveScripts.all().find((other) => other.id !== id && other.name.toLowerCase() === name)
    // If "News" exists, "news" is therefore taken, while a second "News" doesn't match here.
    if (existing) throw new SetError('alreadyExists', 'The name is taken.', { existingId: existing.id })
    return name
  }
  const response = setObjects(args, context, account, {
    type: 'SieveScript',
    // `isActive` is taken out and ignored, whereas other unexpected properties are rejected.
    // Activation has its own arguments, which are handled after all changes.
    create: ({ name, blobId, isActive: _, ...others }) => {
      rejectOthers(others)
      // The vacation response's script counts towards this limit too.
      if (sieveScripts.size >= SIEVE_LIMITS.maxNumberScripts) throw new SetError('overQuota', 'Too many scripts.')
      const source = readValidScript(blobId, context)
      // Without a name, the script gets a random one. The source has been checked by now, so its
      // errors are reported before those of the name.
      const script = account.saveScript({ name: parseName(name || randomUUID(), undefined), source })
      return { id: script.id, blobId: script.blobId }
    },
    update: (id, { name, blobId, isActive: _, ...others }) => {
      const script = find(id)
      if (script.name === VACATION_SCRIPT) throw new SetError('forbidden', 'This is the vacation response.')
      rejectOthers(others)
      const newName = name === undefined ? script.name : parseName(name, id)
      // Undefined means that the update leaves the source alone, which differs from an invalid
      // blob id such as null.
      const source = blobId === undefined ? undefined : readValidScript(blobId, context)
      const saved = account.saveScript({ name: newName, source }, script)
      // A mere change of name returns undefined, as the client knows all of its effects.
      return source && { blobId: saved.blobId }
    },
    destroy: (id) => {
      const script = find(id)
      // Deactivating the script in the same request doesn't help, because that happens only after
      // the destroys.
      if (script.isActive) throw new SetError('scriptIsActive', 'The script is in use.')
      sieveScripts.remove(id)
      // The texts and dates are stored apart from the script, so without this the vacation
      // response would still show them.
      if (script.name === VACATION_SCRIPT) account.vacation = EMPTY_VACATION
    },
  })
  // One failure is enough to leave the active script as it was.
  if (response.notCreated || response.notUpdated || response.notDestroyed) return response
  changeActiveScript(args, account, context)
  for (const created of Object.values((response.created ?? {}) as Record<string, JsonObject>)) {
    // The entries in `created` were made before the activation, so a script that became active
    // through it is marked afterwards.
    if (sieveScripts.get(String(created.id))?.isActive) created.isActive = true
  }
  return response
}

/**
 * Callers have already taken out the properties they handle, so whatever is left is an error. Only
 * the first one is named.
 */
function rejectOthers(others: JsonObject): void {
  const [other] = Object.keys(others)
  if (other !== undefined) throw invalidProperties('This property cannot be set.', other)
}

/** Only one script can be active. Stalwart doesn't record this as a change, and ignores unknown scripts. */
function changeActiveScript(args: JsonObject, account: Account, { createdIds }: Context): void {
  const { onSuccessActivateScript: activatedId, onSuccessDeactivateScript: deactivates } = args
  // If both arguments are given, the activation wins. Its id may refer to a script that the same
  // request creates, hence `resolveId`.
  if (typeof activatedId === 'string') {
    const script = account.sieveScripts.get(resolveId(activatedId, createdIds))
    if (script) account.activateScript(script.id)
  } else if (deactivates === true) account.activateScript(undefined)
}
