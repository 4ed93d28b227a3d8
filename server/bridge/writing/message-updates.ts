import { object, trueKeys } from '../../../shared/lib/json.ts'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { invalidProperties, SetError } from '../../jmap-host/errors.ts'
import { pointerPatched } from '../../jmap-host/pointer-patch.ts'
import { last } from '../../mime/headers.ts'
import { messageHeaders } from '../../mime/parse.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import { rights } from '../folders/folder-roles.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import { emailId, type Place } from '../ids.ts'
import type { FetchedMessage } from '../imap/mailbox-connection.ts'
import { flagFromKeyword, keywordsFromFlags } from '../keywords.ts'
import { mark, marksOf, noteMove, sourceOf } from '../message-memory.ts'
import { fetchByUid, type LocatedMessage } from '../reading/message-rows.ts'
import { atProvider } from '../set-outcomes.ts'
import { keptIn } from './keywords-in-folder.ts'
import { refused } from './refused.ts'
import { hold, letGo, reserve } from './reserve.ts'
import { storeFlags } from './store-flags.ts'
import { messageIdOf, oneFolder } from './store-message.ts'

/** What is to be done with a message. */
export interface Update {
  place: LocatedMessage
  add: string[]
  remove: string[]
  /** What this process is to keep of it. */
  marks: ReadonlySet<string>
  addsMarks: boolean
  /** Where it is to go. */
  target?: ListedFolder
}

/** Whether a patch takes the right to send a draft, which only one may have. */
export function isReservation(patch: unknown): boolean {
  return object(patch) && patch[`keywords/${SEND_PENDING}`] === true
}

/** Compares a message as it is with what is wanted. */
export async function plannedUpdate(
  call: Call,
  listing: Listing,
  { place, row, patch }: { place: LocatedMessage; row: FetchedMessage; patch: unknown },
): Promise<Update> {
  const marks = marksOf(call.account, place)
  const keywords = keywordsFromFlags([...(row.flags ?? []), ...marks])
  const unknown = object(patch) ? Object.keys(patch).find((key) => !/^(keywords|mailboxIds)(\/|$)/.test(key)) : ''
  if (!object(patch) || unknown !== undefined) throw invalidProperties('This cannot be changed.', unknown ?? '')
  const wanted = pointerPatched({ keywords, mailboxIds: { [place.folder.id]: true } }, patch)
  for (const [name, set] of Object.entries(wanted))
    if (!object(set) || trueKeys(set).length < Object.keys(set).length)
      throw invalidProperties('Members are set or left out.', name)

  const [before, after] = [new Set(Object.keys(keywords)), new Set(trueKeys(wanted.keywords))]
  // Whoever wants to send a draft has seen it free. Not every server compares by itself.
  if (isReservation(patch) && before.has(SEND_PENDING)) throw new SetError('stateMismatch', 'It is being sent.')
  const [added, removed] = [after.difference(before), before.difference(after)]
  if (![...added].every(flagFromKeyword)) throw invalidProperties('This is no keyword.', 'keywords')
  const kept = await keptIn(call, place.folder, [...added])
  const target = targetOf(call, listing, place, trueKeys(wanted.mailboxIds))
  // At Gmail a message without its star leaves the folder of the starred ones, and would seem deleted.
  const isUnstarred = call.account.isGmail && !target && place.folder.role === 'flagged' && removed.has('$flagged')
  const rest = isUnstarred ? listing.folders.values().find(({ role }) => role === 'all') : undefined
  if (rest) removed.delete('$flagged')
  return {
    place,
    add: kept.flags,
    // As the server writes them, which may tell capitals apart.
    remove: [...(row.flags ?? [])].filter(
      (flag) =>
        Object.keys(keywordsFromFlags([flag])).some((word) => removed.has(word)) ||
        // Else the program that has marked it would delete it for good in its new folder, too.
        (target && flag.toLowerCase() === '\\deleted'),
    ),
    marks: marks.difference(removed).union(new Set(kept.marks)),
    addsMarks: kept.marks.length > 0,
    target: target ?? rest,
  }
}

function targetOf(
  { account }: Call,
  listing: Listing,
  { folder }: LocatedMessage,
  [id, ...others]: string[],
): ListedFolder | undefined {
  if (others.length > 0) throw oneFolder()
  const target = account.folders.find(listing, id)
  if (!target?.status) throw invalidProperties('A message lies in a folder.', 'mailboxIds')
  if (target.path === folder.path) return undefined
  if (!rights(target).mayAddItems) throw new SetError('forbidden', 'Nothing can be put into this folder.')
  return target
}

/** Updates that are one command for the server. */
export function alike(updates: readonly Update[]): Update[][] {
  const key = ({ place, add, remove, target }: Update) => JSON.stringify([place.path, add, remove, target?.path])
  return [...Map.groupBy(updates, key).values()]
}

/**
 * Carries out updates that are alike, and gives the ids of messages that were left alone, as somebody else has changed
 * them since `unchangedSince`.
 */
export async function carryOut(call: Call, updates: Update[], unchangedSince?: string): Promise<Set<string>> {
  const [{ place, add, remove, target }] = updates as [Update]
  // Nothing else happens here between this look and the mark.
  const free = updates.filter(({ place, marks, addsMarks }) => !addsMarks || !isMarked(call, place, marks))
  for (const { place, marks } of free) mark(call.account, place, marks)
  const uids = free.map((update) => update.place.uid)
  const isFirst = add.includes(SEND_PENDING)
  const store = isFirst ? reserve : storeFlags
  const isHeld = free.some(({ marks, addsMarks }) => addsMarks && marks.has(SEND_PENDING))
  const taken = isHeld ? await holdMarked(call, free) : []
  const lost = new Set([...taken, ...(await store(call, place.path, uids, { add, remove, unchangedSince, isFirst }))])
  const left = free.map((update) => update.place).filter(({ uid }) => !lost.has(uid))
  const gone = target && left.length > 0 ? (await moveMessages(call, left, target)).gone : []
  if (target || free.every(({ marks }) => !marks.has(SEND_PENDING))) letGo(call.account, place.path, uids)
  const open = free.filter(({ place: { uid } }) => !lost.has(uid) && !gone.includes(uid))
  return new Set(updates.filter((update) => !open.includes(update)).map((update) => emailId(update.place)))
}

/** Other computers do not see the marks that are kept here. */
async function holdMarked(call: Call, updates: readonly Update[]): Promise<readonly number[]> {
  const [{ place }] = updates as [Update]
  try {
    return await hold(
      call,
      place.path,
      updates.map((update) => update.place.uid),
    )
  } catch (error) {
    for (const { place, marks } of updates) mark(call.account, place, marks.difference(new Set([SEND_PENDING])))
    throw error
  }
}

function isMarked({ account }: Call, place: Place, marks: ReadonlySet<string>): boolean {
  return marks.isSubsetOf(marksOf(account, place))
}

/** Header fields by which letters are known again in their new folder: some have no Message-ID, and some share one. */
const TELLING = ['Message-ID', 'Date', 'From', 'Subject']

interface Signs {
  messageId: string | undefined
  all: string
}

function signsOf(header: Buffer): Signs {
  const fields = messageHeaders(header)
  return { messageId: messageIdOf(header), all: JSON.stringify(TELLING.map((name) => last(fields, name))) }
}

/** By UID. A letter that was just saved here need not be asked for. */
async function signsAt(account: Account, places: Place[]): Promise<Map<number, Signs>> {
  const kept = await Promise.all(places.map((place) => sourceOf(account, place)))
  const others = await fetchByUid(
    account.mailbox,
    places.filter((_, index) => !kept[index]),
    { headers: TELLING },
  )
  return new Map(
    places.flatMap(({ uid }, index) => {
      const header = kept[index] ?? others.get(uid)?.headers
      return header ? [[uid, signsOf(header)]] : []
    }),
  )
}

/** The new UIDs of messages that have just come into a folder, by their old ones, where the server does not tell them. */
async function newUids(
  { mailbox }: Account,
  path: string,
  first: number,
  letters: ReadonlyMap<number, Signs>,
): Promise<Map<number, number>> {
  const rows = await mailbox.fetch(path, `${first}:*`, { headers: TELLING })
  const copies = rows
    .sort((a, b) => b.uid - a.uid)
    .flatMap(({ uid, headers }) => (headers ? [{ uid, ...signsOf(headers) }] : []))
  // Most servers keep the order, by which two copies of one letter are told apart.
  const newestFirst = [...letters].sort(([a], [b]) => b - a)
  return new Map(
    newestFirst.flatMap(([uid, { messageId, all }]) => {
      const isSame = (copy: Signs) => messageId !== undefined && copy.messageId === messageId
      // Some servers write other fields anew when they store a letter.
      const copy = copies.find((copy) => copy.all === all) ?? copies.find(isSame)
      if (!copy) return []
      copies.splice(copies.indexOf(copy), 1)
      return [[uid, copy.uid]]
    }),
  )
}

/** Whether the last answer to a move did not say where the messages lie now. Not every server keeps its promise of that. */
const silence = perSignIn<{ isKept: boolean }, Account>(() => ({ isKept: false }))

/** Moves messages of one folder, and notes where they lie then; `gone` are those that somebody else has taken away. */
export async function moveMessages(
  call: Call,
  places: Place[],
  target: ListedFolder,
): Promise<{ now: Place[]; gone: number[] }> {
  const { account } = call
  const [{ path }] = places as [Place]
  const { mailbox } = account
  const isInOrder = places.length === 1 || !mailbox.mixesPlaces
  const isTold = isInOrder && mailbox.capabilities.has('UIDPLUS') && !silence(account).isKept
  const letters = isTold ? undefined : await signsAt(account, places)
  const first = isTold ? undefined : (target.status?.uidNext ?? (await mailbox.select(target.path)).uidNext)
  const uids = places.map(({ uid }) => uid)
  const moved = await atProvider(call, (mailbox) => mailbox.move(path, uids, target.path), refused)
  silence(account).isKept = !moved.uids && moved.gone.length === 0
  for (const uid of moved.gone) letters?.delete(uid)
  const told = isInOrder ? moved.uids : undefined
  const now = told ?? (letters && (await newUids(account, target.path, first ?? 1, letters)))
  const uidValidity = moved.uidValidity ?? target.status?.uidValidity ?? (await mailbox.select(target.path)).uidValidity
  const found = places.flatMap((from) => {
    const uid = now?.get(from.uid)
    return uid === undefined ? [] : [{ from, to: { path: target.path, uidValidity, uid } }]
  })
  for (const { from, to } of found) noteMove(account, from, to)
  return { now: found.map(({ to }) => to), gone: moved.gone }
}
