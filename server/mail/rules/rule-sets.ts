/*
 * Lists an account's Sieve scripts over JMAP, reads one with its source, and checks new programs
 * before they are saved. The constructor binds an instance to one account and fails if that
 * account has no Sieve support. The state from `inspect` ties the reads together: `read` compares
 * it again after the download, and a mismatch ends in the 409 of `rulesChanged`. `validate` goes
 * from cheap to costly checks: write access, then `program`, then the upload and the server's own
 * verdict.
 */
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { visibleLine } from '../../../shared/lib/plain-text.ts'
import { isBoolean, listOf, record } from '../../../shared/lib/record.ts'
import type { RuleModel, RuleSetDetail, RuleSetItem, RuleSetList } from '../../../shared/mail/mail-rules.ts'
import type { ServerEntry } from '../../config-types.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { SIEVE } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { isId } from '../../jmap/ids.ts'
import { readWholeList } from '../../jmap/paged-read.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { uploadBlob } from '../../jmap/upload-blob.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { compileRules, destinations, managedRules } from './rule-model.ts'
import { requiredExtensions } from './sieve-text.ts'

/**
 * Serves both as the page size and as the limit for the whole list.
 */
const MAX_SCRIPTS = 1000
/**
 * Text within this many UTF-8 bytes never has more UTF-16 units, so it also stays within the
 * length limit of `managedRules`, which has the same number.
 */
const MAX_SCRIPT_BYTES = 1_048_576
const MAX_NAME_BYTES = 4096
const DEFAULT_NAME_BYTES = 512
const MAX_ERROR_LENGTH = 1200
const SIEVE_TYPE = 'application/sieve'
/** The name of the script for automatic replies, in any case. */
const RESERVED_NAME = 'vacation'

const ITEM_PROPERTIES = ['id', 'name', 'blobId', 'isActive']
const isItem = record<RuleSetItem>({
  id: isId,
  name: (value): value is string => typeof value === 'string',
  blobId: isId,
  isActive: isBoolean,
})
export const isRuleSetItems = listOf(isItem)
const isIdList = listOf(isId)

interface Program {
  source: string
  /** Null if the script wasn't created by the visual editor. */
  model: RuleModel | null
}

/**
 * A function, so that the replaced script is only read if a folder turns out to be invalid.
 */
type ReadModel = () => Promise<RuleModel | null>

/**
 * The tuples hold the arguments of `Failure`: status, code and message. `as const` keeps their
 * fixed length, which spreading them into the constructor needs.
 */
const PERMISSION = [403, 'RULE_PERMISSION', 'This account does not permit this rule change.'] as const
const CHANGED = [409, 'RULES_CHANGED', 'Mail rules changed. Reload them before making another change.'] as const
const readRules: ReadRules = {
  methods: { 'SieveScript/query': [SIEVE], 'SieveScript/get': [SIEVE], 'SieveScript/validate': [SIEVE] },
  readOnly: [405, 'READ_ONLY', 'This operation only reads mail rules.'],
  errors: { stateMismatch: CHANGED, forbidden: PERMISSION, accountReadOnly: PERMISSION },
  failed: [502, 'RULES_UNAVAILABLE', 'The server could not return mail rules.'],
}

/** Reads the Sieve scripts of an account, and validates new ones without saving them. */
export class RuleSets {
  readonly mail: ReadOnlyJmap
  readonly #call: ReadCall

  constructor(connection: JmapConnection, accountId: unknown) {
    this.mail = new ReadOnlyJmap(connection, accountId)
    // Checked here, so that no method has to handle an account without Sieve.
    if (!this.mail.supports(SIEVE))
      throw new Failure(403, 'RULES_UNAVAILABLE', 'This account does not provide mail rules.')
    this.#call = readCall(connection, this.mail.account.id, readRules)
  }

  async inspect(): Promise<RuleSetList> {
    const { server } = this.mail.connection
    // Read before the list, so that the state differs if a script is saved while the list is read.
    const stateRequest = this.#call('SieveScript/get', { ids: [], properties: ['id'] })
    // Both calls are made before the first `await`, because a JMAP result reference can only point
    // to a call in the same request. Waiting for the query first would separate them.
    const readPage = async (position: number) => {
      const query = this.#call('SieveScript/query', {
        position,
        limit: MAX_SCRIPTS,
        calculateTotal: true,
        sort: [{ property: 'name', isAscending: true }],
      })
      const scripts = this.#call('SieveScript/get', {
        ids: resultReference(query, '/ids'),
        properties: ITEM_PROPERTIES,
      })
      const { ids, queryState, total } = await query
      // A total of 1000 is still accepted, 1001 is not.
      if (isWholeNumber(total, MAX_SCRIPTS + 1)) throw tooManyScripts()
      if (!isIdList(ids)) throw rulesChanged()
      return { ids, state: queryState, total, scripts: await scripts }
    }
    const pages = await readWholeList(readPage, {
      maxLength: MAX_SCRIPTS,
      changed: rulesChanged,
      tooLong: tooManyScripts,
    })
    const { state } = await stateRequest
    // Without this check, a server that returns no state would pass the comparison in
    // `parseItems`, as undefined equals undefined.
    if (typeof state !== 'string') throw rulesChanged()
    const items = pages.flatMap(({ ids, scripts }) => parseItems(scripts, ids, state))
    // If scripts are added or removed between two pages, positions shift and a script can appear
    // twice. Sieve allows one active script at most, so two of them also mean that the pages don't
    // belong together.
    const areIdsUnique = new Set(items.map(({ id }) => id)).size === items.length
    if (!areIdsUnique || items.filter(({ isActive }) => isActive).length > 1) throw rulesChanged()

    // Sorted by id only for the revision, so that it doesn't depend on the order in which the
    // server lists the scripts. `items` keeps the received order. Ids are unique at this point, so
    // the comparison needs no case for equal ones.
    const sorted = items.toSorted((a, b) => (a.id < b.id ? -1 : 1))
    const writable = this.#isWritable
    return {
      items,
      state,
      revision: revisionOf([state, sorted]),
      writable,
      advanced: writable && canSendToAnyone(server),
      ...this.#limits(),
    }
  }

  /** Returns a rule set with its source, as it is in the list. */
  async read(id: unknown, list?: RuleSetList): Promise<RuleSetDetail> {
    if (!isId(id)) throw new Failure(400, 'INVALID_RULE', 'Choose a rule set.')
    // A caller that already has a list can pass it. The script is then checked against the state
    // of that list instead of a new one.
    const { items, state, revision, maxBytes } = list ?? (await this.inspect())
    const item = items.find((each) => each.id === id)
    if (!item) throw ruleGone()
    const { connection, account } = this.mail
    if (!connection.session.downloadUrl)
      throw new Failure(409, 'RULE_DOWNLOAD_UNAVAILABLE', 'This server does not provide script downloads.')
    const blob = { accountId: account.id, blobId: item.blobId, name: 'rules.sieve', type: SIEVE_TYPE }
    const source = decode(await downloadBlob(connection, blob, { limit: maxBytes }))
    // The download says nothing about the script's current state, so the script is read again
    // afterwards. `parseItems` throws if the state has moved on since the list.
    const [current] = parseItems(
      await this.#call('SieveScript/get', { ids: [id], properties: ITEM_PROPERTIES }),
      [id],
      state,
    )
    // Catches a change that the server's state doesn't reveal. Comparing JSON works because
    // `parseItems` builds items with the same order of properties.
    if (JSON.stringify(current) !== JSON.stringify(item)) throw rulesChanged()
    // The model is null for a script that was written or edited by hand, even if its first line
    // still contains one.
    return { ...item, source, model: managedRules(source)?.model ?? null, revision, reserved: isReserved(item.name) }
  }

  /**
   * Lets the mail server validate a program, and returns the id of the uploaded script. `readReplaced` reads the rules
   * that it will replace.
   */
  async validate(input: unknown, readReplaced?: ReadModel): Promise<Program & { blobId: string }> {
    // Comes first, so that nothing is uploaded for an account that can't be changed.
    this.checkWritable()
    const program = await this.program(input, readReplaced)
    const { connection, account } = this.mail
    const accountId = account.id
    if (!connection.session.uploadUrl)
      throw new Failure(409, 'RULE_UPLOAD_UNAVAILABLE', 'This server does not accept script uploads.')
    const uploaded = await uploadBlob(connection, {
      accountId,
      type: SIEVE_TYPE,
      bytes: Buffer.from(program.source),
      urlErrorMessage: 'Unknown upload placeholder.',
    })
    if (!uploaded) throw new Failure(502, 'RULE_UPLOAD_INCOMPLETE', 'The complete script upload could not be verified.')
    const { error } = await this.#call('SieveScript/validate', { blobId: uploaded.blobId })
    // Only an explicit null means that the script is valid. A response without `error` counts as a
    // rejection.
    if (error !== null) throw new Failure(400, 'RULE_VALIDATION', validationMessage(error))
    // With this id, a caller can save exactly the bytes that were validated.
    return { ...program, blobId: uploaded.blobId }
  }

  /** Returns the Sieve script of a program. Throws if this connection can't use it. */
  async program(input: unknown, readReplaced?: ReadModel): Promise<Program> {
    const program = objectOf(input)
    // A model takes precedence: if both are given, `source` is ignored. `compileRules` throws for
    // an invalid model.
    const source = program.model ? compileRules(program.model).source : removeByteOrderMark(program.source)
    const { maxBytes, extensions } = this.#limits()
    // A lone surrogate can't be encoded as UTF-8. `Buffer.from` would replace it, and the uploaded
    // script would differ from the checked text.
    const isValid = isNonEmptyString(source) && source.trim() !== '' && source.isWellFormed() && !source.includes('\0')
    if (!isValid || Buffer.byteLength(source) > maxBytes)
      throw new Failure(400, 'INVALID_RULE_SOURCE', 'Use valid UTF-8 Sieve within the server script size limit.')
    // Source text goes through the same recognition as a compiled model. A client may therefore
    // send a visual rule set as text, and it still counts as one.
    const managed = managedRules(source)
    const model = managed?.model ?? null
    // Scripts in the old format whose texts could be read as commands need the same permission as
    // handwritten ones. Other old formats are accepted.
    if ((!managed || managed.isUnsafe) && !canSendToAnyone(this.mail.connection.server))
      throw new Failure(
        403,
        'ADVANCED_RULES_DISABLED',
        'Advanced rules can send mail. This connection permits only the visual rule builder.',
      )
    // Mail servers accept scripts with unknown extensions, but then ignore all rules in them.
    if (!requiredExtensions(source).every((name) => extensions.includes(name)))
      throw new Failure(
        400,
        'RULE_EXTENSION_UNAVAILABLE',
        'This server does not support an action used by these rules.',
      )
    // Handwritten scripts have no model, so their folders aren't checked.
    if (model) await this.#checkDestinations(model, readReplaced)
    return { source, model }
  }

  checkWritable(): void {
    if (!this.#isWritable) throw new Failure(403, 'RULES_DISABLED', 'Rule changes are not enabled for this connection.')
  }

  /**
   * Requires exactly `true`, so a connection without this setting is read-only.
   */
  get #isWritable(): boolean {
    const { connection, account } = this.mail
    return connection.server.mailActions === true && !account.readOnly
  }

  /**
   * Combines the limits that the server advertises with the ones above. A `maxSizeScript` of
   * 65,536 is used as it is, 5,000,000 becomes 1,048,576, and so does a missing value or 0.
   * `maxScripts` is null if the server gives no usable number. Without a list of extensions,
   * `program` rejects every script that requires one.
   */
  #limits(): Pick<RuleSetList, 'maxBytes' | 'maxNameBytes' | 'maxScripts' | 'extensions'> {
    const { connection, account } = this.mail
    const capability = connection.session.accountCapabilities[account.id]?.[SIEVE]
    const { maxSizeScript, maxSizeScriptName, maxNumberScripts, sieveExtensions } = objectOf(capability)
    return {
      maxBytes: isWholeNumber(maxSizeScript, 1) ? Math.min(maxSizeScript, MAX_SCRIPT_BYTES) : MAX_SCRIPT_BYTES,
      maxNameBytes: isWholeNumber(maxSizeScriptName, 1)
        ? Math.min(maxSizeScriptName, MAX_NAME_BYTES)
        : DEFAULT_NAME_BYTES,
      maxScripts: Number.isSafeInteger(maxNumberScripts) ? (maxNumberScripts as number) : null,
      extensions: Array.isArray(sieveExtensions) ? sieveExtensions.filter((name) => typeof name === 'string') : [],
    }
  }

  async #checkDestinations(model: RuleModel, readReplaced?: ReadModel): Promise<void> {
    // Saves reading the folders if no rule moves or copies mail.
    if (destinations(model.rules).size === 0) return
    const { items } = await this.mail.mailboxes()
    // A folder without `myRights` counts as not writable.
    const writableIds = new Set(items.flatMap(({ id, myRights }) => (myRights?.mayAddItems === true ? [id] : [])))
    // Disabled rules are checked too, since `destinations` doesn't look at `enabled`.
    const invalidRules = model.rules.filter((rule) => !destinations([rule]).isSubsetOf(writableIds))
    if (invalidRules.length === 0) return
    // Existing rules with a missing folder just leave messages in the Inbox, so they are no reason to reject other
    // changes.
    const existingRules = new Set((await readReplaced?.())?.rules.map((rule) => JSON.stringify(rule)))
    // A rule is only exempt while its whole JSON text is unchanged, so even renaming it requires a
    // valid folder. The comparison relies on the fixed order of properties in compiled models.
    // Without `readReplaced` the set is empty, and one invalid rule is enough to throw.
    if (!invalidRules.every((rule) => existingRules.has(JSON.stringify(rule))))
      throw new Failure(
        403,
        'RULE_DESTINATION',
        'A destination folder is missing or no longer accepts mail. Choose another folder.',
      )
  }
}

/** Returns the scripts with these ids. Throws if anything has changed since a state. */
function parseItems({ list, state }: JsonObject, ids: string[], since: string): RuleSetItem[] {
  if (state !== since || !isRuleSetItems(list) || list.length !== ids.length) throw rulesChanged()
  // Drops additional properties and fixes their order, which the revision and the comparison in
  // `read` depend on.
  const items = list.map(({ id, name, blobId, isActive }) => ({ id, name, blobId, isActive }))
  // Equal lengths aren't enough: for the ids a and b, a list with a twice has the right length but
  // lacks b.
  if (!ids.every((id) => items.some((item) => item.id === id))) throw rulesChanged()
  return items
}

/** Whether this connection may send mail to anyone, which scripts written by hand and automatic replies can do. */
export function canSendToAnyone({ sending, sendRecipientAllowlist }: ServerEntry): boolean {
  // An empty allowlist is the same as none. A single entry already makes this false.
  return sending === true && !sendRecipientAllowlist?.length
}

export function isReserved(name: string): boolean {
  return name.toLowerCase() === RESERVED_NAME
}

export function rulesChanged(): Failure {
  return new Failure(...CHANGED)
}

export function ruleGone(): Failure {
  return new Failure(404, 'RULE_GONE', 'This rule set no longer exists.')
}

/**
 * Returns undefined for other error types, which leaves them to the caller.
 */
export function permissionFailure(type: string): Failure | undefined {
  return type === 'forbidden' || type === 'accountReadOnly' ? new Failure(...PERMISSION) : undefined
}

function tooManyScripts(): Failure {
  return new Failure(409, 'RULE_LIMIT', 'This account exceeds the 1,000-script management limit.')
}

function decode(bytes: Buffer): string {
  try {
    // `fatal` makes invalid bytes throw. Otherwise they would become replacement characters, and
    // saving the edited text would lose the original ones. The decoder also drops a byte order
    // mark at the start.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw new Failure(409, 'RULE_ENCODING', 'This script is not valid UTF-8 and cannot be edited here.')
  }
}

/** Some editors add a byte order mark, which is invalid in Sieve and missing when the script is read again. */
function removeByteOrderMark(source: unknown): unknown {
  return typeof source === 'string' ? source.replace(/^\ufeff/, '') : source
}

/** Returns the mail server's error message for a script. */
function validationMessage(error: unknown): string {
  const description = isObject(error) && error.description
  if (typeof description !== 'string') return 'The server rejected the script.'
  // The text comes from the mail server, so its length is limited before it goes into an error
  // message.
  return visibleLine(description).slice(0, MAX_ERROR_LENGTH)
}
