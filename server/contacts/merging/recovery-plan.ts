import { formsOfUid } from '../../../shared/contacts/uid-forms.ts'
import { isNonEmptyLine, isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { byteLength } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { type Card, contactMergePlan, MERGE_RULES_VERSION, type MergePlan } from './merge-plan.ts'

const MAX_REFERENCES = 1000
const MAX_PLAN_BYTES = 8_388_608
const MAX_ID_LENGTH = 4096
const DATA_URI = /^data:[\w!#$&^.+-]+\/[\w!#$&^.+-]+;base64,([A-Za-z0-9+/]*={0,2})$/
const INPUT_PROPERTIES = ['cards', 'originals', 'keeperId', 'choices', 'references', 'referenceBackups', 'rules']

/** Everything that a merge depends on. Stored merges are planned again from their input whenever they are read. */
export interface MergeInput {
  /** With embedded photos and sounds. */
  cards: Card[]
  /** The same cards as they are stored on the mail server. */
  originals?: Card[]
  keeperId: string
  choices: JsonObject
  /** Other cards that refer to a contact that will be removed. */
  references: Card[]
  referenceBackups?: Card[]
  /** The version of the merge rules. Undefined means version 1. */
  rules?: number
}

export interface RecoveryPlan {
  input: MergeInput
  keeperId: string
  originals: Card[]
  references: { card: Card; patch: JsonObject }[]
  desired: JsonObject
  steps: MergeStep[]
}

/** A write. `before` is the fingerprint of the card before the merge. */
export type MergeStep =
  { kind: 'update'; id: string; before: string; patch: JsonObject } | { kind: 'destroy'; id: string; before: string }

export function isTextId(value: unknown): value is string {
  return isNonEmptyLine(value, MAX_ID_LENGTH)
}

export interface HashedRecoveryPlan {
  plan: RecoveryPlan
  planHash: string
}

export function hashedRecoveryPlan(input: MergeInput): HashedRecoveryPlan {
  const plan = mergeRecoveryPlan(input)
  return { plan, planHash: contactFingerprint(plan) }
}

/**
 * The steps of a merge: first the contact that is kept is updated, then the cards that refer to removed contacts. The
 * duplicates are removed last.
 */
export function mergeRecoveryPlan(input: MergeInput): RecoveryPlan {
  const { cards, keeperId, choices, references, referenceBackups, rules: rulesVersion = 1 } = validateInput(input)
  const plan = contactMergePlan(cards, keeperId, choices, rulesVersion)
  if (!plan.complete)
    throw new Failure(409, 'MERGE_CHOICES_REQUIRED', 'Choose how to resolve all merge conflicts first.')
  const mergedContacts = new Set(plan.originals.flatMap(({ id, uid }) => [`id ${id}`, `uid ${uid}`]))
  if (references.some(({ id, uid }) => mergedContacts.has(`id ${id}`) || mergedContacts.has(`uid ${uid}`)))
    throw invalidRecovery()
  const originals = storedOriginals(input, plan)
  if (referenceBackups && !arePortableCopies(references, referenceBackups)) throw invalidRecovery()

  const [keeper] = plan.originals
  const sourceUids = removedUids(plan.originals, rulesVersion)
  if (Object.keys(objectOf(plan.desired.relatedTo)).some((uid) => sourceUids.has(uid)))
    throw referenceConflict('Review relationships between the selected contacts before merging them.')
  const changedReferences = references
    .map((card) => ({ card, patch: referencePatch(card, sourceUids, keeper!.uid, rulesVersion) }))
    .filter(({ patch }) => Object.keys(patch).length > 0)
  const result = structuredClone({
    input,
    keeperId,
    originals,
    references: changedReferences,
    desired: plan.desired,
    steps: mergeSteps(originals, changedReferences, plan.desired),
  })
  if (byteLength(JSON.stringify(result)) > MAX_PLAN_BYTES)
    throw new Failure(
      413,
      'MERGE_RECOVERY_LIMIT',
      'This merge is too large to retain safely. Merge fewer contacts at once.',
    )
  return result
}

function validateInput(input: MergeInput): MergeInput {
  const hasKnownProperties = isObject(input) && Object.keys(input).every((name) => INPUT_PROPERTIES.includes(name))
  const { references } = hasKnownProperties ? input : {}
  const isValid =
    Array.isArray(references) &&
    references.length <= MAX_REFERENCES &&
    references.every((card) => isObject(card) && isTextId(card.id) && isTextId(card.uid)) &&
    new Set(references.map(({ id }) => id)).size === references.length
  if (!isValid) throw invalidRecovery()
  return input
}

/** The merged cards as they are stored on the mail server, in the order of the plan. */
function storedOriginals({ cards, originals }: MergeInput, plan: MergePlan): Card[] {
  if (!originals) return plan.originals
  if (!Array.isArray(originals) || !arePortableCopies(originals, cards)) throw invalidRecovery()
  return plan.originals.map(({ id }) => originals.find((card) => card.id === id)!)
}

/**
 * The uids that no longer exist after a merge. A copy in another address book may have the same uid as the contact that
 * is kept.
 */
export function removedUids([keeper, ...sources]: readonly Card[], rulesVersion = MERGE_RULES_VERSION): Set<string> {
  const removed = sources.flatMap(({ uid }) => (uid === keeper?.uid ? [] : uid))
  return new Set(rulesVersion > 3 ? removed.flatMap(formsOfUid) : removed)
}

function mergeSteps(originals: Card[], references: RecoveryPlan['references'], desired: JsonObject): MergeStep[] {
  const [keeper, ...sources] = originals
  const { id } = keeper!
  const before = contactFingerprint(keeper)
  const { addressBookIds } = desired
  const availableBooks = withoutCopyBooks(originals, addressBookIds)
  const hasOtherBooks = Object.keys(availableBooks).length < trueKeys(addressBookIds).length
  return [
    { kind: 'update', id, before, patch: hasOtherBooks ? { ...desired, addressBookIds: availableBooks } : desired },
    ...references.map(({ card, patch }) => {
      return { kind: 'update', id: card.id, before: contactFingerprint(card), patch } as const
    }),
    ...sources.map((card) => ({ kind: 'destroy', id: card.id, before: contactFingerprint(card) }) as const),
    ...(hasOtherBooks ? [{ kind: 'update', id, before, patch: { addressBookIds } } as const] : []),
  ]
}

/**
 * The address books to which the kept contact can be added immediately. An address book can't contain the same uid
 * twice, so copies with the same uid have to be removed first.
 */
function withoutCopyBooks([keeper, ...sources]: Card[], addressBookIds: unknown): JsonObject {
  const copyBooks = sources.filter(({ uid }) => uid === keeper!.uid).flatMap((card) => trueKeys(card.addressBookIds))
  const currentBooks = trueKeys(keeper!.addressBookIds)
  const available = trueKeys(addressBookIds).filter((id) => currentBooks.includes(id) || !copyBooks.includes(id))
  return Object.fromEntries(available.map((id) => [id, true]))
}

/** Replaces references to removed contacts by a single one to the contact that is kept. */
function referencePatch(card: Card, sources: ReadonlySet<string>, keeperUid: string, rulesVersion: number): JsonObject {
  const patch: JsonObject = {}
  for (const name of ['members', 'relatedTo']) {
    const links = card[name] ?? {}
    if (!isObject(links)) throw invalidRecovery()
    if (!Object.keys(links).some((uid) => sources.has(uid))) continue
    const replacementFor = (uid: string) => (rulesVersion > 3 ? replacementUid(uid, keeperUid, links) : keeperUid)
    const renamed = new Map<string, unknown>()
    for (const [uid, value] of Object.entries(links)) {
      const next = sources.has(uid) ? replacementFor(uid) : uid
      renamed.set(next, renamed.has(next) ? mergeLinks(renamed.get(next), value) : value)
    }
    patch[name] = Object.fromEntries(renamed)
  }
  return patch
}

/**
 * The form of the uid in which the card already refers to the kept contact, otherwise the form that it used for the
 * removed one.
 */
function replacementUid(removedUid: string, keeperUid: string, links: JsonObject): string {
  const forms = formsOfUid(keeperUid)
  const existingForm = forms.find((form) => Object.hasOwn(links, form))
  return existingForm ?? (removedUid.startsWith('urn:uuid:') ? forms.at(-1)! : keeperUid)
}

function mergeLinks(a: unknown, b: unknown): unknown {
  if (contactFingerprint(a) === contactFingerprint(b)) return a
  if (!isObject(a) || !isObject(b))
    throw referenceConflict('A contact relationship needs separate review before merging.')
  const names = new Set([...Object.keys(a), ...Object.keys(b)])
  return Object.fromEntries(
    [...names].map((name) => {
      const both = Object.hasOwn(a, name) && Object.hasOwn(b, name)
      return [name, both ? mergeLinks(a[name], b[name]) : Object.hasOwn(a, name) ? a[name] : b[name]]
    }),
  )
}

/** Whether the copies are equal to the cards except for embedded photos and sounds. */
function arePortableCopies(cards: Card[], copies: Card[]): boolean {
  if (!Array.isArray(copies) || copies.length !== cards.length) return false
  const byId = new Map(copies.map((copy) => [objectOf(copy).id, copy]))
  return byId.size === cards.length && cards.every((card) => isObject(card) && isPortableCopy(card, byId.get(card.id)))
}

function isPortableCopy(stored: unknown, copy: unknown): boolean {
  if (Array.isArray(stored) || Array.isArray(copy)) {
    const areSameLength = Array.isArray(stored) && Array.isArray(copy) && stored.length === copy.length
    return areSameLength && stored.every((item, index) => isPortableCopy(item, copy[index]))
  }
  if (!isObject(stored) || !isObject(copy)) return stored === copy
  if (typeof stored.blobId === 'string' && copy.blobId === undefined) {
    const { blobId: _, uri: _stored, ...medium } = stored
    const { uri, ...embedded } = copy
    return isDataUri(uri) && isPortableCopy(medium, embedded)
  }
  const names = Object.keys(stored)
  return (
    names.length === Object.keys(copy).length &&
    names.every((name) => Object.hasOwn(copy, name) && isPortableCopy(stored[name], copy[name]))
  )
}

function isDataUri(uri: unknown): boolean {
  const content = typeof uri === 'string' ? DATA_URI.exec(uri)?.[1] : undefined
  return content !== undefined && Buffer.from(content, 'base64').toString('base64') === content
}

function referenceConflict(message: string): Failure {
  return new Failure(409, 'MERGE_REFERENCE_CONFLICT', message)
}

export function invalidRecovery(): Failure {
  return new Failure(400, 'INVALID_MERGE_RECOVERY', 'Reload the merge review before continuing.')
}
