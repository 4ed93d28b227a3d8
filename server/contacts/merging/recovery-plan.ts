import { formsOfUid } from '../../../shared/contacts/uid-forms.ts'
import { asObject, isNonEmptyLine, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { byteLength } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { type Card, contactMergePlan, MERGE_RULES, type MergePlan } from './merge-plan.ts'

const MAX_REFERENCES = 1000
const MAX_PLAN_BYTES = 8_388_608
const MAX_ID_LENGTH = 4096
const DATA_URI = /^data:[\w!#$&^.+-]+\/[\w!#$&^.+-]+;base64,([A-Za-z0-9+/]*={0,2})$/
const INPUT_PROPERTIES = ['cards', 'originals', 'keeperId', 'choices', 'references', 'referenceBackups', 'rules']

/** All that a merge follows from. What is stored is planned anew from it whenever it is read. */
export interface MergeInput {
  /** With their media in them. */
  cards: Card[]
  /** The same as the mail server has them. */
  originals?: Card[]
  keeperId: string
  choices: JsonObject
  /** Other cards that point at one that goes. */
  references: Card[]
  referenceBackups?: Card[]
  /** Those of the plan; left out, the first ones. */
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

/** One write. `before` names the card as it has to be until then. */
export type MergeStep =
  { kind: 'update'; id: string; before: string; patch: JsonObject } | { kind: 'destroy'; id: string; before: string }

export function isTextId(value: unknown): value is string {
  return isNonEmptyLine(value, MAX_ID_LENGTH)
}

/** A plan with the fingerprint that names it. */
export interface HashedRecoveryPlan {
  plan: RecoveryPlan
  planHash: string
}

export function hashedRecoveryPlan(input: MergeInput): HashedRecoveryPlan {
  const plan = mergeRecoveryPlan(input)
  return { plan, planHash: contactFingerprint(plan) }
}

/** The writes of a merge in their order: the kept contact, whoever points at those that go, and at last the removals. */
export function mergeRecoveryPlan(input: MergeInput): RecoveryPlan {
  const { cards, keeperId, choices, references, referenceBackups, rules = 1 } = validateInput(input)
  const plan = contactMergePlan(cards, keeperId, choices, rules)
  if (!plan.complete)
    throw new Failure(409, 'MERGE_CHOICES_REQUIRED', 'Choose how to resolve all merge conflicts first.')
  const mergedContacts = new Set(plan.originals.flatMap(({ id, uid }) => [`id ${id}`, `uid ${uid}`]))
  if (references.some(({ id, uid }) => mergedContacts.has(`id ${id}`) || mergedContacts.has(`uid ${uid}`)))
    throw invalidRecovery()
  const originals = storedOriginals(input, plan)
  if (referenceBackups && !arePortableCopies(references, referenceBackups)) throw invalidRecovery()

  const [keeper] = plan.originals
  const sourceUids = removedUids(plan.originals, rules)
  if (Object.keys(asObject(plan.desired.relatedTo)).some((uid) => sourceUids.has(uid)))
    throw referenceConflict('Review relationships between the selected contacts before merging them.')
  const changedReferences = references
    .map((card) => ({ card, patch: referencePatch(card, sourceUids, keeper!.uid, rules) }))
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

/** The merged cards as the mail server has them, in the order of the plan. */
function storedOriginals({ cards, originals }: MergeInput, plan: MergePlan): Card[] {
  if (!originals) return plan.originals
  if (!Array.isArray(originals) || !arePortableCopies(originals, cards)) throw invalidRecovery()
  return plan.originals.map(({ id }) => originals.find((card) => card.id === id)!)
}

/** The uids that nobody has after a merge; a copy from another address book can have that of the kept contact. */
export function removedUids([keeper, ...sources]: readonly Card[], rules = MERGE_RULES): Set<string> {
  const removed = sources.flatMap(({ uid }) => (uid === keeper?.uid ? [] : uid))
  return new Set(rules > 3 ? removed.flatMap(formsOfUid) : removed)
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

/** The address books that the kept contact can enter at once: none takes a uid twice, so its copies have to go first. */
function withoutCopyBooks([keeper, ...sources]: Card[], wanted: unknown): JsonObject {
  const copyBooks = sources.filter(({ uid }) => uid === keeper!.uid).flatMap((card) => trueKeys(card.addressBookIds))
  const currentBooks = trueKeys(keeper!.addressBookIds)
  const available = trueKeys(wanted).filter((id) => currentBooks.includes(id) || !copyBooks.includes(id))
  return Object.fromEntries(available.map((id) => [id, true]))
}

/** What a card has to say in place of the contacts that go: the kept one, once. */
function referencePatch(card: Card, sources: ReadonlySet<string>, keeperUid: string, rules: number): JsonObject {
  const patch: JsonObject = {}
  for (const name of ['members', 'relatedTo']) {
    const links = card[name] ?? {}
    if (!isObject(links)) throw invalidRecovery()
    if (!Object.keys(links).some((uid) => sources.has(uid))) continue
    const replacementFor = (uid: string) => (rules > 3 ? replacementUid(uid, keeperUid, links) : keeperUid)
    const renamed = new Map<string, unknown>()
    for (const [uid, value] of Object.entries(links)) {
      const next = sources.has(uid) ? replacementFor(uid) : uid
      renamed.set(next, renamed.has(next) ? mergeLinks(renamed.get(next), value) : value)
    }
    patch[name] = Object.fromEntries(renamed)
  }
  return patch
}

/** The kept contact as the card names it already, or else in the form in which it has named the one that goes. */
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

/** Whether each card has a copy that differs only in that its media are in it. */
function arePortableCopies(cards: Card[], copies: Card[]): boolean {
  if (!Array.isArray(copies) || copies.length !== cards.length) return false
  const byId = new Map(copies.map((copy) => [asObject(copy).id, copy]))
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
