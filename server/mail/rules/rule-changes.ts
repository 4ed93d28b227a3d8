/*
 * Checks a requested change against the current list of rule sets, turns it into arguments for the
 * mail server, and can tell from the lists before and after whether it took effect. `isRuleChange`
 * has to come first and settles only the shape; `checkRuleChange` then throws if the change
 * doesn't fit the list. `ruleChangeCall` checks nothing itself and relies on both. To confirm a
 * write, the expected list is worked out from the old one and compared with the actual one.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import { isAnything, variants } from '../../../shared/lib/record.ts'
import { isUuid } from '../../../shared/lib/uuid.ts'
import type { RuleSetAction, RuleSetItem, RuleSetList } from '../../../shared/mail/mail-rules.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { isReserved, ruleGone, rulesChanged } from './rule-sets.ts'
import { isPlainLine } from './sieve-text.ts'

/** The creation id of a new script. */
const CREATION_ID = 'rules'

type Kind = RuleSetAction['kind']
type Writing = 'create' | 'update'

/** A change whose name and program haven't been validated yet. These have error messages of their own. */
export type RuleChange = { operationId: string; revision: string; confirm?: unknown; name?: unknown } & (
  | { kind: 'create' }
  | { kind: Exclude<Kind, 'create'>; id: string }
)

const commonFields = { operationId: isUuid, revision: isRevision, confirm: isAnything, name: isAnything }
const existingFields = { ...commonFields, id: isId }
export const isRuleChange = variants<RuleChange>({
  create: commonFields,
  update: existingFields,
  activate: existingFields,
  deactivate: existingFields,
  delete: existingFields,
})

export function hasProgram(change: RuleChange): change is RuleChange & { kind: Writing } {
  return change.kind === 'create' || change.kind === 'update'
}

export function isActivation(change: unknown): boolean {
  return isRuleChange(change) && (change.kind === 'activate' || change.kind === 'deactivate')
}

/** Throws if a change can't be applied to the current rule sets. */
export function checkRuleChange(change: RuleChange, list: RuleSetList): void {
  // The revision is compared first, so an unknown id further down can't be the result of an
  // outdated list.
  if (list.revision !== change.revision) throw rulesChanged()
  const item = change.kind === 'create' ? undefined : list.items.find(({ id }) => id === change.id)
  if (change.kind !== 'create' && !item) throw ruleGone()
  if (item && isReserved(item.name))
    throw new Failure(403, 'RESERVED_RULE', 'Manage the vacation rule through Automatic replies.')
  if (hasProgram(change)) checkName(change.name, item, list)
  // Null means that no limit is known. With a limit of 5 and 5 rule sets, a create fails while an
  // update still passes.
  if (change.kind === 'create' && list.maxScripts !== null && list.items.length >= list.maxScripts)
    throw new Failure(409, 'RULE_QUOTA', 'The account has reached its rule-set limit.')
  if (item) checkConfirmation(change, item, list)
}

function checkName(name: unknown, item: RuleSetItem | undefined, { items, maxNameBytes }: RuleSetList): void {
  // Names have to be in composed Unicode form, since two names that look the same could otherwise
  // both be stored. The limit below counts bytes: `Café` has 4 characters but takes 5 bytes.
  const isValid = typeof name === 'string' && name.trim() !== '' && isPlainLine(name) && name === name.normalize()
  if (!isValid || Buffer.byteLength(name) > maxNameBytes || isReserved(name))
    throw new Failure(
      400,
      'INVALID_RULE_NAME',
      'Use a nonempty rule-set name within the server limit, other than vacation.',
    )
  // `item` comes from the same list, so comparing by identity lets an update keep its own name.
  // For a create it is undefined, and every name counts.
  if (items.some((other) => other !== item && other.name === name))
    throw new Failure(409, 'RULE_EXISTS', 'A rule set with this name already exists.')
}

/** The user has to confirm changes to the active rules, and deletions. */
function checkConfirmation({ kind, confirm }: RuleChange, item: RuleSetItem, { items }: RuleSetList): void {
  // An active rule set can't be deleted even with `confirm`; it has to be deactivated in a
  // separate change.
  if (kind === 'delete' && (item.isActive || confirm !== true))
    throw confirmationRequired('Deactivate this rule set first, then confirm its deletion.')
  // Activating the first rule set, or the one that is already active, replaces nothing and needs
  // no confirmation.
  const replacesOther = kind === 'activate' && items.some((other) => other !== item && other.isActive)
  const needsConfirmation = kind === 'deactivate' || replacesOther || (kind === 'update' && item.isActive)
  if (needsConfirmation && confirm !== true)
    throw confirmationRequired('Review the change to active rules before continuing.')
  // The call for `deactivate` names no script, so without this check it would switch off a
  // different rule set than the one chosen.
  if (kind === 'deactivate' && !item.isActive) throw rulesChanged()
}

function confirmationRequired(message: string): Failure {
  return new Failure(409, 'RULE_CONFIRMATION', message)
}

/** Returns the arguments of `SieveScript/set`. The call only succeeds if the rule sets haven't changed. */
export function ruleChangeCall(change: RuleChange, { state }: RuleSetList, blobId?: string): JsonObject {
  const ifInState = state
  switch (change.kind) {
    case 'create':
      return { ifInState, create: { [CREATION_ID]: { name: change.name, blobId } } }
    case 'update':
      return { ifInState, update: { [change.id]: { name: change.name, blobId } } }
    case 'activate':
      return { ifInState, onSuccessActivateScript: change.id }
    case 'deactivate':
      return { ifInState, onSuccessDeactivateScript: true }
    case 'delete':
      return { ifInState, destroy: [change.id] }
  }
}

/** Finds the script that a change has created or updated. */
export function findWrittenScript(
  change: RuleChange,
  before: RuleSetItem[],
  after: RuleSetItem[],
): RuleSetItem | undefined {
  if (change.kind === 'update') return after.find(({ id }) => id === change.id)
  const knownIds = new Set(before.map(({ id }) => id))
  // The server assigns the id, so the new script is the first one whose id wasn't there before:
  // with `a` before and `a`, `b` after, it is `b`. Activations and deletions write no script.
  return change.kind === 'create' ? after.find(({ id }) => !knownIds.has(id)) : undefined
}

/** Whether two lists differ by exactly this change. */
export function isRuleChangeApplied(change: RuleChange, before: RuleSetItem[], after: RuleSetItem[]): boolean {
  const writtenItem = findWrittenScript(change, before, after)
  const expected = expectedItems(change, before, writtenItem)
  // Sorting makes the order in which the server lists the scripts irrelevant. Any other difference
  // in these four fields, such as somebody else's new rule set, makes the result false.
  const comparable = (items: RuleSetItem[]) =>
    JSON.stringify(items.map(({ id, name, blobId, isActive }) => [id, name, blobId, isActive]).sort())
  return comparable(expected) === comparable(after)
}

/** `writtenItem` contains the ids, which the mail server assigns. */
function expectedItems(change: RuleChange, items: RuleSetItem[], writtenItem?: RuleSetItem): RuleSetItem[] {
  const name = String(change.name)
  switch (change.kind) {
    case 'create':
      // Name and activity are set to what was requested, so a deviation on the server shows up in
      // the comparison. If there is no new script, the old list is expected, which an unchanged
      // account matches; the caller therefore also has to check that a script was found.
      return writtenItem ? [...items, { ...writtenItem, name, isActive: false }] : items
    case 'update':
      // The blob id is taken from the actual list, so this can't show whether the text is the
      // right one. `MailRules` compares the hash of the script for that.
      return items.map((item) => (item.id === writtenItem?.id ? { ...item, name, blobId: writtenItem.blobId } : item))
    case 'activate':
      return items.map((item) => ({ ...item, isActive: item.id === change.id }))
    case 'deactivate':
      return items.map((item) => ({ ...item, isActive: false }))
    case 'delete':
      return items.filter(({ id }) => id !== change.id)
  }
}
